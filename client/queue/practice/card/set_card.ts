/*
 * Holds which lines of a multi-line answer went wrong, and turns these marks and the pressed
 * button into one answer with a score for each asked line. The marks come from toggling lines,
 * from comparing typed texts, or from the earlier answer when the user has gone back. They share
 * one reactive value with the flag that makes them count as hard, so views follow both. Lines can
 * be marked only once the answer is revealed, so the order of revealing and marking matters
 * throughout.
 */
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { LookbackModeInfo } from "../../queue_items.ts";
import { type AnswerLine, idsOf, withAllBelow } from "./answer_lines.ts";
import { plainLine, type ReadText } from "./card_text.ts";
import { type LineState, OutlineQueueCard } from "./outline_queue_card.ts";
import type { CardAnswer, CardInQueue } from "./spaced_repetition_base.ts";
import { isRight } from "./typed_answer.ts";

const { AGAIN, GOOD, HARD } = RepetitionScore;

/** All lines are asked together. The user marks those that were forgotten, and the grade is for the others. */
export class SetCard extends OutlineQueueCard {
  private readonly marks: ReactiveVar<{ wrongSubIds: readonly string[]; pressedHardOnce: boolean }>;
  /**
   * Stays false while marks are merely restored from an earlier answer, so going on without a
   * change keeps that answer.
   */
  private hasChangedMarks = false;
  /** Not only the comparison of a typed answer has set marks. */
  private hasUserMarked = false;

  constructor(inQueue: CardInQueue) {
    super(inQueue, withAllBelow);
    const { pressedHardOnce = false, wrongSubIds = [] } = this.backData?.lookbackModeInfo ?? {};
    this.marks = new ReactiveVar({ wrongSubIds, pressedHardOnce });
  }

  stateOf(line: AnswerLine): LineState {
    if (!this.askedLines.includes(line)) return "shown";
    if (!this.revealedAnswer) return "asked";
    const { pressedHardOnce, wrongSubIds } = this.marks.get();
    if (!wrongSubIds.includes(line.zib._id)) return "answered";
    return pressedHardOnce ? "hard" : "forgotten";
  }

  get canMarkLines(): boolean {
    return this.revealedAnswer && this.askedLines.length > 1;
  }

  get numMarkedLines(): number {
    return this.marks.get().wrongSubIds.length;
  }

  /** The marked lines count as hard, not as forgotten. */
  get pressedHardOnce(): boolean {
    return this.marks.get().pressedHardOnce;
  }

  /** With the lines below it. */
  toggleWrongSubId(zibId: string): void {
    const line = this.askedLines.find(({ zib }) => zib._id === zibId);
    if (!line || !this.canMarkLines) return;
    // Who marks single lines has not forgotten all of them after all.
    if (this.inForgotModeScreen) this.showSide("back");
    // The toggled line decides for all below it. With B below A and only B marked, toggling A
    // marks both, and toggling A again clears both.
    const toggled = idsOf(withAllBelow([line]));
    const { wrongSubIds } = this.marks.get();
    this.hasUserMarked = true;
    const isWrong = (id: string) => (toggled.includes(id) ? !wrongSubIds.includes(zibId) : wrongSubIds.includes(id));
    this.mark(this.askedSubIds.filter(isWrong));
  }

  override checkTypedAnswer(texts: readonly string[], options?: { isOffline: boolean }): void {
    // This has to come first: it reveals the answer, without which canMarkLines refuses the marks.
    super.checkTypedAnswer(texts, options);
    this.markMissedLines();
  }

  protected override onAnswerJudged(): void {
    if (!this.hasUserMarked && !this.pressedHardOnce) this.markMissedLines();
  }

  private markMissedLines(): void {
    // Lines and typed results are paired by position. readAnswers goes through typedLines too, so
    // both must keep the same order.
    const missed = this.typedLines.filter((_, i) => !isRight(this.typedAnswer!.lines[i]!));
    if (this.canMarkLines) this.mark(idsOf(withAllBelow(missed)).filter((id) => this.askedSubIds.includes(id)));
  }

  override unrevealAnswer(): void {
    // Hides the answer before the marks are cleared, so that mark() does not count the clearing as
    // a change.
    super.unrevealAnswer();
    this.hasUserMarked = false;
    this.mark([]);
  }

  override get proposedGrade(): Grade {
    if (this.areAllMarked) return this.pressedHardOnce ? HARD : AGAIN;
    if (this.numMarkedLines === 0 && !this.hasChangedMarks) return super.proposedGrade;
    // Marks carry their own score, so the proposal is for the unmarked lines: GOOD after a change,
    // else what was given before.
    return this.hasChangedMarks ? GOOD : (this.earlierGrade ?? GOOD);
  }

  override get keepsEarlierAnswer(): boolean {
    // The same grade with other marks gives other line scores, so it has to be written again.
    return super.keepsEarlierAnswer && !this.hasChangedMarks;
  }

  /** No line is left that could have gone well. */
  override isAnswerButtonDisabled(score: Grade): boolean {
    return this.areAllMarked && score > HARD;
  }

  finalRepetitionData(score: Grade): CardAnswer {
    const { pressedHardOnce, wrongSubIds } = this.marks.get();
    // With B marked among A, B and C, GOOD gives B AGAIN and the others GOOD. After a first
    // "Hard", B gets HARD instead. A line scored AGAIN brings the card back, even when the card's
    // own score is GOOD.
    const ofMarked = pressedHardOnce && score !== AGAIN ? HARD : AGAIN;
    const subCardScores = this.askedSubIds.map((zibId) => ({
      zibId,
      score: wrongSubIds.includes(zibId) ? ofMarked : score,
      responseTime: currentTimeMs() - this.startTime,
    }));
    return { score, subCardScores, isFullMultiLineRep: this.isFullMultiLineRep };
  }

  /** The first "Hard" after lines were marked is for these lines. */
  protected override updateRepetitionStatus(score: Grade): void {
    const isForMarkedLines = score === HARD && this.numMarkedLines > 0 && !this.pressedHardOnce;
    if (isForMarkedLines) this.mark(this.marks.get().wrongSubIds, true);
    // While unmarked lines remain, the first "Hard" writes nothing and the card waits for their
    // grade. With all lines marked there is nothing left to grade, so it is submitted at once.
    if (!isForMarkedLines || this.areAllMarked) super.updateRepetitionStatus(score);
  }

  protected readAnswers(read: ReadText): readonly string[] {
    return this.typedLines.map(({ zib }) => read(zib, plainLine(zib.key)));
  }

  protected override lookbackModeInfoFor(): LookbackModeInfo {
    return { ...this.marks.get(), askedSubIds: this.askedSubIds };
  }

  /** Those that leave a blank: what stands below a hidden line is not seen at all. */
  private get typedLines(): AnswerLine[] {
    const blanksAmong = (lines: readonly AnswerLine[]): AnswerLine[] =>
      lines.flatMap((line) => (this.askedLines.includes(line) ? [line] : blanksAmong(line.below)));
    return blanksAmong(this.lines);
  }

  private get areAllMarked(): boolean {
    // Without the first check, a card with no asked lines would count as all marked, as 0 >= 0.
    return this.numMarkedLines > 0 && this.numMarkedLines >= this.askedLines.length;
  }

  /**
   * By default "hard" lasts while marks are left. Once the last is removed, the next one starts as
   * forgotten.
   */
  private mark(wrongSubIds: readonly string[], pressedHardOnce = this.pressedHardOnce && wrongSubIds.length > 0): void {
    // A plain field, so it is set before the reactive marks: what reruns because of them finds it
    // up to date.
    this.hasChangedMarks = this.revealedAnswer;
    this.marks.set({ wrongSubIds, pressedHardOnce });
  }
}
