import type { Answer } from "#client/cards/answer_cards.ts";
import type { CardType } from "#client/records/card_fields.ts";
import { type Grade, isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { BackData, CardItem, LookbackModeInfo } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { QueueProps } from "../controller/queue_props.ts";
import { askedFaceOf } from "./asked_face.ts";
import { typeInAnswer } from "./card_features.ts";
import { type CardFace, type ReadText, textForAi, wholeText, withPlainRaisedText, withReadings } from "./card_text.ts";
import { isRight, type TypedAnswer } from "./typed_answer.ts";
import { type ListItemsAround, TypedAnswerGrading } from "./typed_answer_grading.ts";

const { AGAIN, GOOD, TOO_EARLY } = RepetitionScore;

/** An answer to a whole card, apart from its times. */
export type CardAnswer = Pick<Answer, "isFullMultiLineRep" | "score" | "selectedMultiChoiceAnswers" | "subCardScores">;

/** By card and part: who looks elsewhere finds them again. */
const textsBeingTyped = new Map<string, readonly string[]>();

export interface CardInQueue {
  item: CardItem;
  queue: Pick<
    QueueController,
    "answers" | "currentCard" | "moveCurrentCardToBackOfQueue" | "removeCurrentCardFromQueue"
  >;
  props: Pick<QueueProps, "subQueueAllMode">;
}

/**
 * A card on screen, from the question to its grade: all that the user does with it becomes one answer. Each way of asking
 * extends it. What views read of it is reactive.
 */
export abstract class SpacedRepetitionBase {
  readonly item: CardItem;
  protected readonly startTime = currentTimeMs();
  private readonly revealed: ReactiveVar<boolean>;
  private readonly isForgotten = new ReactiveVar<boolean>(false, Object.is, "inForgotModeScreen");
  readonly typedGrading: TypedAnswerGrading;
  private revealTime: number | undefined;

  constructor(private readonly inQueue: CardInQueue) {
    this.item = inQueue.item;
    const isRevealed = this.earlierGrade !== undefined || !!this.item.isAnswerShown;
    this.typedGrading = new TypedAnswerGrading({
      item: this.item,
      answersForAi: () => this.answersAsTyped(textForAi),
      listItemsAround: () => this.listItemsAround,
      onJudged: () => this.onAnswerJudged(),
    });
    this.revealed = new ReactiveVar<boolean>(isRevealed, Object.is, "revealedAnswer");
  }

  /** What that grade would be written as. Nothing while there is more to ask. */
  abstract finalRepetitionData(score: Grade): CardAnswer | undefined;

  /** As plain texts, for what is asked now. None where the answer cannot be typed. */
  protected abstract readAnswers(read: ReadText): readonly string[];

  // The question

  /** What is asked now: the card itself, or one part of a picture whose parts are asked in turn. */
  get testedType(): CardType {
    return this.item.cardType;
  }

  /** Names it among the parts that are asked in turn. */
  get partKey(): string {
    return `${this.item.cardId} ${this.testedType}`;
  }

  /** As the side that is shown. */
  get face(): CardFace {
    return askedFaceOf(this.item, { isRevealed: this.revealedAnswer, step: this.testedType });
  }

  get revealedAnswer(): boolean {
    return this.revealed.get();
  }

  /** The user gave up before looking, and only has to go on. */
  get inForgotModeScreen(): boolean {
    return this.isForgotten.get();
  }

  /** Whether words can be compared with it. */
  get hasComparableAnswer(): boolean {
    return this.correctAnswers.length > 0 && this.correctAnswers.every((text) => text !== "");
  }

  /** How many fields there are to type in: 0 when the user only thinks of the answer. */
  get numTypedAnswers(): number {
    const answers = this.takesTypedAnswers ? this.correctAnswers : [];
    return answers.every((text) => text !== "") ? answers.length : 0;
  }

  private get correctAnswers(): readonly string[] {
    return this.answersAsTyped(wholeText);
  }

  private answersAsTyped(read: ReadText): readonly string[] {
    const question = withPlainRaisedText(this.face.question.flatMap(({ kind, text }) => (kind === "text" ? text : [])));
    return this.readAnswers((zib, text) => {
      const answer = read(zib, withPlainRaisedText(text));
      // Then the card asks how its words are read.
      const isReading = answer === read(this.item.q, question);
      return isReading ? read(zib, withPlainRaisedText(withReadings(text))) : answer;
    });
  }

  /** What stands in the fields for the answer, until it is shown. */
  get textsBeingTyped(): readonly string[] {
    return textsBeingTyped.get(this.partKey) ?? [];
  }

  set textsBeingTyped(texts: readonly string[]) {
    if (texts.length > 0) textsBeingTyped.set(this.partKey, texts);
    else textsBeingTyped.delete(this.partKey);
  }

  protected get takesTypedAnswers(): boolean {
    return typeInAnswer.isOnFor(this.item.q);
  }

  /** Once it was checked. */
  get typedAnswer(): TypedAnswer | undefined {
    return this.typedGrading.answer;
  }

  /** What the user asks for: whatever is typed by then is checked, also after its field was left. There may be no field any more. */
  showAnswer(): void {
    if (this.numTypedAnswers > 0 && this.textsBeingTyped.some((text) => text.trim()))
      this.checkTypedAnswer(this.textsBeingTyped);
    else this.handleRevealAnswer();
  }

  handleRevealAnswer(): void {
    this.textsBeingTyped = [];
    this.revealTime ??= currentTimeMs() - this.startTime;
    this.revealed.set(true);
  }

  /** Offline only the texts are compared. */
  checkTypedAnswer(texts: readonly string[], { isOffline = false } = {}): void {
    this.typedGrading.check(texts, this.correctAnswers);
    this.handleRevealAnswer();
    if (!isOffline) this.typedGrading.askAi();
  }

  /** For another try. */
  unrevealAnswer(): void {
    this.showSide("front");
  }

  // The grade

  /** What the user answered before going back. */
  get earlierGrade(): Grade | undefined {
    const score = this.backData?.score;
    return isGradeScore(score) ? score : undefined;
  }

  /** What most answers would be now. */
  get proposedGrade(): Grade {
    if (this.inForgotModeScreen) return AGAIN;
    const lines = this.typedAnswer?.lines;
    if (lines) return lines.filter(isRight).length * 2 > lines.length ? GOOD : AGAIN;
    return this.earlierGrade ?? GOOD;
  }

  isAnswerButtonDisabled(_score: Grade): boolean {
    return false;
  }

  /** Before the answer is shown, a grade shows it: nobody grades what they have not seen. */
  answerCard(score: Grade): void {
    if (!this.isOnScreen) return;
    if (!this.revealedAnswer) {
      this.isForgotten.set(score === AGAIN);
      this.handleRevealAnswer();
    } else if (!this.isAnswerButtonDisabled(score)) this.updateRepetitionStatus(score);
  }

  /** What Space does: reveals the answer, then takes the grade that stands out. */
  goOn(): void {
    if (!this.revealedAnswer) this.showAnswer();
    else if (this.typedGrading.isSettling) return;
    else if (this.keepsEarlierAnswer) this.skip();
    else this.answerCard(this.proposedGrade);
  }

  /** The user has gone back to the card and changed nothing. */
  get keepsEarlierAnswer(): boolean {
    return this.proposedGrade === this.earlierGrade;
  }

  /** For now. A card that the user has gone back to keeps its answer. */
  skip(): void {
    if (!this.isOnScreen) return;
    const { backData } = this;
    if (backData) this.leave(backData, { countAsPracticedCard: false });
    else this.saveRepetitionStatusData({ score: TOO_EARLY });
    if (!isGradeScore(backData?.score)) void recordUsage(Trackables.SkippedFlashcard);
  }

  get canGoBackWithin(): boolean {
    return false;
  }

  /** Goes back within the card. Answers false where it begins. */
  overrideDefaultBackAction(): boolean {
    return false;
  }

  // For the ways of asking

  protected get listItemsAround(): ListItemsAround {
    return { previousListItemResponses: "", followingListItemResponses: "" };
  }

  /** An AI has said something about the typed answer. */
  protected onAnswerJudged(): void {}

  protected get backData(): BackData | undefined {
    return this.item.inLookbackMode ? this.item.extraBackData : undefined;
  }

  /** Of the step that is asked now. */
  protected showSide(side: "front" | "back"): void {
    this.isForgotten.set(false);
    this.typedGrading.clear();
    this.revealed.set(side === "back");
  }

  protected updateRepetitionStatus(score: Grade): void {
    const answer = this.finalRepetitionData(score);
    if (answer) this.saveRepetitionStatusData(answer);
  }

  protected saveRepetitionStatusData(answer: CardAnswer): void {
    if (!this.isOnScreen) return;
    const times = { responseTime: currentTimeMs() - this.startTime, revealTime: this.revealTime };
    // Of several lines the grade is not for the one that was typed last.
    const aiGradeOverride =
      isGradeScore(answer.score) && !answer.subCardScores ? this.typedGrading.overrideFor(answer.score) : undefined;
    const written = this.inQueue.queue.answers.submit(this.item, {
      ...times,
      ...answer,
      ...(aiGradeOverride && { aiGradeOverride }),
    });
    const forgottenSubIds = answer.subCardScores?.filter(({ score }) => score === AGAIN).map(({ zibId }) => zibId);
    const lookbackModeInfo = this.lookbackModeInfoFor(answer);
    this.leave({ score: answer.score, answer: written, forgottenSubIds, lookbackModeInfo });
  }

  protected lookbackModeInfoFor(_answer: CardAnswer): LookbackModeInfo | undefined {
    return undefined;
  }

  /** A second press of a key or button must not answer the next card. */
  private get isOnScreen(): boolean {
    return this.inQueue.queue.currentCard === this.item;
  }

  private leave(backData: BackData, options?: { countAsPracticedCard: boolean }): void {
    this.textsBeingTyped = [];
    const { props, queue } = this.inQueue;
    const { forgottenSubIds, score } = backData;
    const comesBack = score === TOO_EARLY ? props.subQueueAllMode : score === AGAIN || forgottenSubIds?.length;
    if (comesBack) queue.moveCurrentCardToBackOfQueue(backData, options);
    else queue.removeCurrentCardFromQueue(backData, options);
  }
}
