import type { Answer } from "#client/cards/practice.ts";
import { type Grade, isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { comesBackAfter, type QueueController } from "../controller/queue_controller.ts";
import type { BackData, CardItem } from "../queue_items.ts";

const { GOOD, TOO_EARLY } = RepetitionScore;

/** What an answer consists of besides its grade and its times. */
export type AnswerDetails = Pick<Answer, "isFullMultiLineRep" | "selectedMultiChoiceAnswers" | "subCardScores">;

/** A card on screen, from the question to the answer. Families of cards that ask in steps or by options extend it. */
export class QueueCard {
  /** Reactive, as all that views show of a card. */
  protected readonly revealed: ReactiveVar<boolean>;
  protected startTime = currentTimeMs();
  private revealTime: number | undefined;

  constructor(
    readonly item: CardItem,
    protected readonly queue: Pick<QueueController, "answers" | "leaveCard">,
  ) {
    this.revealed = new ReactiveVar<boolean>(!!item.inLookbackMode, Object.is, "revealedAnswer");
  }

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
    if (this.revealed.getNonReactive()) return;
    this.revealTime ??= currentTimeMs() - this.startTime;
    this.revealed.set(true);
  }

  grade(score: Grade): void {
    if (this.revealed.getNonReactive()) this.finish(score, this.answerDetails(score));
  }

  /** For now. A card that the user has gone back to keeps its answer. */
  skip(): void {
    const { extraBackData, inLookbackMode } = this.item;
    if (inLookbackMode && extraBackData) this.leave(extraBackData);
    else this.finish(TOO_EARLY, {});
  }

  /** For the times on the grading buttons. */
  answerDetails(_score: Grade): AnswerDetails {
    return {};
  }

  protected finish(score: RepetitionScore, details: AnswerDetails, backData: Partial<BackData> = {}): void {
    const responseTime = currentTimeMs() - this.startTime;
    const answer = this.queue.answers.submit(this.item, { score, responseTime, revealTime: this.revealTime, ...details });
    this.leave({ score, answer, ...backData });
  }

  private leave(backData: BackData): void {
    const isAskedAgain = comesBackAfter(backData.score) || !!backData.wrongLineIds?.length;
    this.queue.leaveCard(this.item, backData, { comesBack: isAskedAgain });
  }
}
