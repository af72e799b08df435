/*
 * Walks through the items of a list card, with `step` as the item being asked and `subCardReps` as
 * the grades given so far. A grade on any item but the last is stored and moves the step on; on
 * the last one the base class takes over and `answerWith` folds all grades into one answer.
 * Everything before the step must have an entry in `subCardReps`, since `stateOf` and `answerWith`
 * read it unchecked. Going back lowers the step but keeps the later grades, which are then
 * proposed again.
 */
import type { SubCardScore } from "#client/records/card_fields.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { LookbackModeInfo } from "../../queue_items.ts";
import type { AnswerLine } from "./answer_lines.ts";
import { plainLine, type ReadText, textForAi } from "./card_text.ts";
import { type LineState, OutlineQueueCard } from "./outline_queue_card.ts";
import type { CardAnswer, CardInQueue } from "./spaced_repetition_base.ts";

const { AGAIN, GOOD, HARD } = RepetitionScore;

/** The items of a list are asked one by one, each with what stands below it. */
export class ListCard extends OutlineQueueCard {
  /** Which of the asked items it is at. */
  private readonly step: ReactiveVar<number>;
  /** By step. Those from the present step on are answers that the user has gone back over. */
  private readonly subCardReps: ({ score: Grade; responseTime?: number } | undefined)[];
  private lastScoreTime = this.startTime;
  private hasChangedScores = false;

  constructor(inQueue: CardInQueue, before?: ListCard) {
    super(inQueue, (lines) => lines);
    // Scores beyond the present number of items are cut off. The card opens at the last scored
    // item: three scores give step 2, none gives step 0.
    const scores = this.backData?.lookbackModeInfo?.scores?.slice(0, this.askedLines.length) ?? [];
    this.subCardReps = scores.map((score) => ({ score }));
    this.step = new ReactiveVar<number>(Math.max(0, scores.length - 1), Object.is, "currentListItem");
    if (before) this.goOnFrom(before);
  }

  /** Lines have come or gone. What was answered keeps its grades, and the first that has none yet is asked. */
  private goOnFrom(before: ListCard): void {
    // Example: a, b and c were asked, a and b are graded, so the old step is 2. Now the list is a,
    // x, b, c, which gives places 0, -1, 1, 2. The first that is new or not yet passed is x, so
    // step 1 is next, and b keeps its grade for when it is reached.
    const places = this.askedSubIds.map((id) => before.askedSubIds.indexOf(id));
    const next = places.findIndex((place) => place < 0 || place >= before.step.getNonReactive());
    // For a new item the place is -1, which reads as undefined and so leaves it without a grade.
    for (const [i, place] of places.entries()) this.subCardReps[i] = before.subCardReps[place];
    this.hasChangedScores = before.hasChangedScores;
    // Nothing is left to ask if just the open items were deleted. Then the last remaining item is
    // shown again, with its grade.
    this.step.set(next < 0 ? places.length - 1 : next);
    this.showSide(this.subCardReps[this.step.getNonReactive()] ? "back" : "front");
  }

  override get partKey(): string {
    return `${this.item.cardId} ${this.currentLine?.zib._id}`;
  }

  get currentLine(): AnswerLine | undefined {
    return this.askedLines[this.step.get()];
  }

  /**
   * Items after the step stay covered even if they have a grade from before the user went back.
   */
  stateOf(line: AnswerLine): LineState {
    const place = this.askedLines.indexOf(line);
    const step = this.step.get();
    if (place < 0) return "shown";
    if (place > step) return "covered";
    if (place === step) return this.revealedAnswer ? "answered" : "asked";
    const { score } = this.subCardReps[place]!;
    return score === AGAIN ? "forgotten" : score === HARD ? "hard" : "shown";
  }

  override get proposedGrade(): Grade {
    if (this.inForgotModeScreen || this.typedAnswer) return super.proposedGrade;
    return this.subCardReps[this.step.get()]?.score ?? GOOD;
  }

  /**
   * Holds only if the whole walk changed nothing: the user is at the last item, its grade is as
   * before, and no earlier item got a different one.
   */
  override get keepsEarlierAnswer(): boolean {
    const isAsBefore = this.proposedGrade === this.subCardReps[this.step.get()]?.score && !this.hasChangedScores;
    return this.earlierGrade !== undefined && this.isAtLastItem && isAsBefore;
  }

  /** The user need not go through the items that are left. */
  get canForgetAll(): boolean {
    return this.revealedAnswer && !this.isAtLastItem;
  }

  /** Those that were answered keep their grades. The card as a whole is forgotten. */
  forgetAll(): void {
    // The overall score is set once more because the combined one may be better: with three of
    // five items known, the middle grade is that of a known item.
    this.saveRepetitionStatusData({ ...this.answerWith(AGAIN), score: AGAIN });
  }

  /**
   * Undefined before the last item, as the card has no complete answer until then.
   */
  finalRepetitionData(score: Grade): CardAnswer | undefined {
    return this.isAtLastItem ? this.answerWith(score) : undefined;
  }

  override get canGoBackWithin(): boolean {
    return this.step.get() > 0;
  }

  override overrideDefaultBackAction(): boolean {
    if (!this.canGoBackWithin) return false;
    this.step.set(this.step.get() - 1);
    this.showSide("back");
    return true;
  }

  protected override updateRepetitionStatus(score: Grade): void {
    if (this.isAtLastItem) {
      super.updateRepetitionStatus(score);
      return;
    }
    const step = this.step.get();
    // Once true it stays true. An item graded for the first time counts as changed too, because it
    // had no score.
    this.hasChangedScores ||= score !== this.subCardReps[step]?.score;
    this.subCardReps[step] = { score, responseTime: currentTimeMs() - this.lastScoreTime };
    this.lastScoreTime = currentTimeMs();
    this.step.set(step + 1);
    // An item that already has a grade opens with its answer showing, one without opens as a
    // question.
    this.showSide(this.subCardReps[step + 1] ? "back" : "front");
  }

  protected readAnswers(read: ReadText): readonly string[] {
    const { currentLine } = this;
    return currentLine ? [read(currentLine.zib, plainLine(currentLine.zib.key))] : [];
  }

  protected override get listItemsAround() {
    const place = this.lines.indexOf(this.currentLine!);
    // Lines for which there is no text for the AI are left out instead of leaving blank rows.
    const textsOf = (lines: readonly AnswerLine[]) =>
      lines.flatMap(({ zib }) => textForAi(zib, plainLine(zib.key)) || []).join("\n");
    return {
      previousListItemResponses: textsOf(this.lines.slice(0, place)),
      followingListItemResponses: textsOf(this.lines.slice(place + 1)),
    };
  }

  protected override lookbackModeInfoFor({ subCardScores = [] }: CardAnswer): LookbackModeInfo {
    return { askedSubIds: this.askedSubIds, scores: subCardScores.map(({ score }) => score as Grade) };
  }

  private get isAtLastItem(): boolean {
    return this.step.get() >= this.askedLines.length - 1;
  }

  /** With that grade for this item and all after it. */
  private answerWith(score: Grade): CardAnswer {
    const step = this.step.get();
    const now = { score, responseTime: currentTimeMs() - this.lastScoreTime };
    // At step 1 of four items, with AGAIN: the first keeps its grade and time, the second gets
    // AGAIN with the time since the last grade, and the other two get AGAIN without a time.
    const reps = this.askedLines.map((_, i) => (i < step ? this.subCardReps[i]! : i === step ? now : { score }));
    return {
      score: combinedGrade(reps.map((rep) => rep.score)) ?? score,
      subCardScores: this.askedSubIds.map((zibId, i): SubCardScore => ({ zibId, ...reps[i]! })),
      isFullMultiLineRep: this.isFullMultiLineRep,
    };
  }
}

/** What most of the items deserve: those that were forgotten come back by themselves. */
function combinedGrade(scores: readonly Grade[]): Grade | undefined {
  // Takes the middle of the sorted grades, and the lower of the two middle ones for an even count:
  // index 1 of four, index 2 of five. An empty list gives undefined, for which `answerWith` falls
  // back to the given score. `toSorted` leaves the caller's array in its order.
  return scores.toSorted((a, b) => a - b)[Math.floor((scores.length - 1) / 2)];
}
