import type { Answer } from "#client/cards/practice.ts";
import { type Grade, isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { comesBackAfter, type QueueController } from "../controller/queue_controller.ts";
import type { BackData, CardItem } from "../queue_items.ts";

const { AGAIN, GOOD, TOO_EARLY } = RepetitionScore;

/** An answer to a whole card, apart from its times. */
export type CardAnswer = Pick<Answer, "isFullMultiLineRep" | "score" | "selectedMultiChoiceAnswers" | "subCardScores">;

export type QueueOfCard = Pick<QueueController, "answers" | "leaveCard">;

/** A card on screen, from the question to the answer. Kinds of cards that ask in steps or by options extend it. */
export class QueueCard {
  protected readonly revealed: ReactiveVar<boolean>;
  private readonly startTime = currentTimeMs();
  private revealTime: number | undefined;
  /** A second press of a key or button must not answer it again. */
  private isLeft = false;

  constructor(
    readonly item: CardItem,
    private readonly queue: QueueOfCard,
  ) {
    this.revealed = new ReactiveVar<boolean>(!!item.inLookbackMode, Object.is, "revealedAnswer");
  }

  /** Reactive, as all that views ask of a card. */
  get isRevealed(): boolean {
    return this.revealed.get();
  }

  /** What the user answered before going back. */
  get earlierGrade(): Grade | undefined {
    const score = this.item.inLookbackMode ? this.item.extraBackData?.score : undefined;
    return isGradeScore(score) ? score : undefined;
  }

  /** What most answers would be now. */
  get proposedGrade(): Grade {
    return this.earlierGrade ?? GOOD;
  }

  reveal(): void {
    this.revealTime ??= currentTimeMs() - this.startTime;
    this.revealed.set(true);
  }

  /** What that grade would be written as. Nothing while there is more to ask. */
  answerFor(score: Grade): CardAnswer | undefined {
    return { score };
  }

  grade(score: Grade): void {
    const answer = this.revealed.getNonReactive() ? this.answerFor(score) : undefined;
    if (answer) this.finish(answer);
  }

  /** What Space does: reveals the answer, then takes the grade that stands out. */
  goOn(): void {
    if (!this.revealed.getNonReactive()) this.reveal();
    else if (this.earlierGrade !== undefined) this.skip();
    else this.grade(this.proposedGrade);
  }

  /** Goes back within the card. Answers false where it begins. */
  back(): boolean {
    return false;
  }

  /** For now. A card that the user has gone back to keeps its answer. */
  skip(): void {
    const { extraBackData, inLookbackMode } = this.item;
    if (inLookbackMode && extraBackData) this.leave(extraBackData);
    else this.finish({ score: TOO_EARLY });
  }

  protected finish(answer: CardAnswer): void {
    if (this.isLeft) return;
    const { revealTime } = this;
    const responseTime = currentTimeMs() - this.startTime;
    const wrongLines = answer.subCardScores?.filter(({ score }) => score === AGAIN) ?? [];
    this.leave({
      score: answer.score,
      answer: this.queue.answers.submit(this.item, { responseTime, revealTime, ...answer }),
      wrongLineIds: wrongLines.map(({ zibId }) => zibId),
    });
  }

  private leave(backData: BackData): void {
    this.isLeft = true;
    const comesBack = comesBackAfter(backData.score) || !!backData.wrongLineIds?.length;
    this.queue.leaveCard(this.item, backData, { comesBack });
  }
}
