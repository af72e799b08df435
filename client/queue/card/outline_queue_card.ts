import { hasMultiLineRepetitions, isLineAskedAgain, multiLineHistories } from "#client/cards/scheduling/multi_line.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SubCardScore } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { CardItem } from "../queue_items.ts";
import { type AnswerDetails, QueueCard } from "./queue_card.ts";

const { AGAIN } = RepetitionScore;

/**
 * A card whose answer is several lines. All are asked together, and the user marks those that were forgotten; the items of
 * a list are asked one by one. Lines that were forgotten lately may be asked alone.
 */
export class OutlineQueueCard extends QueueCard {
  /** In the order of the note. */
  readonly lines: readonly ZibObject[];
  readonly askedLines: readonly ZibObject[];
  readonly isListCard: boolean;
  private readonly wrongIds: ReactiveVar<ReadonlySet<string>>;
  private readonly step = new ReactiveVar<number>(0, Object.is, "currentLine");
  /** Of the items of a list that have been answered. */
  private stepScores: SubCardScore[] = [];

  constructor(item: CardItem, queue: ConstructorParameters<typeof QueueCard>[1]) {
    super(item, queue);
    this.lines = item.q.childrenZibLazy({ reactive: false }).filter((child) => child.getIsCardItem());
    this.askedLines = linesToAsk(this.lines, item);
    this.isListCard = this.lines.some((line) => line.getIsListItem());
    this.wrongIds = new ReactiveVar<ReadonlySet<string>>(new Set(item.inLookbackMode ? item.extraBackData?.wrongLineIds : []));
    if (item.inLookbackMode) this.step.set(this.askedLines.length - 1);
  }

  /** The items of a list come one by one. */
  isLineShown(line: ZibObject): boolean {
    const place = this.askedLines.indexOf(line);
    if (place < 0) return true;
    return this.isListCard ? place < this.step.get() || (place === this.step.get() && this.isRevealed) : this.isRevealed;
  }

  /** The one that is asked now. Those of an unordered answer are all asked. */
  isLineAsked(line: ZibObject): boolean {
    const place = this.askedLines.indexOf(line);
    return place >= 0 && (!this.isListCard || place === this.step.get());
  }

  isLineWrong(line: ZibObject): boolean {
    return this.wrongIds.get().has(line._id);
  }

  get canMarkLines(): boolean {
    return this.isRevealed && !this.isListCard && this.askedLines.length > 1;
  }

  toggleWrongLine(line: ZibObject): void {
    const ids = new Set(this.wrongIds.getNonReactive());
    if (!ids.delete(line._id)) ids.add(line._id);
    this.wrongIds.set(ids);
  }

  override grade(score: Grade): void {
    if (!this.revealed.getNonReactive()) return;
    if (!this.isListCard || this.item.inLookbackMode) {
      const wrongLineIds = score === AGAIN ? [] : [...this.wrongIds.getNonReactive()];
      this.finish(score, this.answerDetails(score), { wrongLineIds });
      return;
    }
    const step = this.step.getNonReactive();
    this.stepScores.push({ zibId: this.askedLines[step]!._id, score });
    if (step < this.askedLines.length - 1) {
      this.step.set(step + 1);
      this.revealed.set(false);
      return;
    }
    const scores = this.stepScores.map((each) => each.score as Grade);
    const wrongLineIds = this.stepScores.filter((each) => each.score === AGAIN).map(({ zibId }) => zibId);
    this.finish(combinedGrade(scores), this.details(this.stepScores), { wrongLineIds });
  }

  override answerDetails(score: Grade): AnswerDetails {
    const wrongIds = this.wrongIds.getNonReactive();
    const scoreOf = ({ _id }: ZibObject) => (wrongIds.has(_id) ? AGAIN : score);
    return this.details(this.askedLines.map((line) => ({ zibId: line._id, score: scoreOf(line) })));
  }

  private details(subCardScores: SubCardScore[]): AnswerDetails {
    return { subCardScores, isFullMultiLineRep: this.askedLines.length === this.lines.length };
  }
}

/** What most of the items deserve: those that were forgotten come back by themselves. */
export function combinedGrade(scores: readonly Grade[]): Grade {
  const sorted = scores.toSorted((a, b) => a - b);
  return sorted[Math.floor((sorted.length - 1) / 2)]!;
}

/** Only the forgotten ones, when it is for them that the card has come back. */
function linesToAsk(lines: readonly ZibObject[], { card }: CardItem): readonly ZibObject[] {
  const run = historySinceLastReset(card.history);
  const drivenBy = card.nextTimeExplanation?.multiLineDrivenBy;
  if (!drivenBy || !hasMultiLineRepetitions(run) || card.nextTimeExplanation?.multiLineDrivenBy === "main") return lines;
  const askedAgain = new Set(
    multiLineHistories(run)
      .filter(({ history, zibId }) => zibId !== "main" && isLineAskedAgain(history))
      .map(({ zibId }) => zibId),
  );
  const asked = lines.filter((line) => askedAgain.has(line._id));
  return asked.length > 0 ? asked : lines;
}
