import {
  hasMultiLineRepetitions,
  isLineAskedAgain,
  MAIN_CANDIDATE,
  multiLineHistories,
} from "#client/cards/scheduling/multi_line.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SubCardScore } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { CardItem } from "../queue_items.ts";
import { answerLinesAmong } from "./answer_lines.ts";
import { type CardAnswer, QueueCard, type QueueOfCard } from "./queue_card.ts";

const { AGAIN } = RepetitionScore;

/**
 * A card whose answer is several lines. All are asked together, and the user marks those that were forgotten; the items of
 * a list are asked one by one. Lines that were forgotten lately may be asked alone.
 */
export class OutlineQueueCard extends QueueCard {
  /** In the order of the note. */
  readonly lines: readonly ZibObject[];
  readonly askedLines: readonly ZibObject[];
  private readonly wrongIds: ReactiveVar<ReadonlySet<string>>;
  private readonly step = new ReactiveVar<number>(0, Object.is, "currentLine");
  /** Of the items of a list that have been answered. */
  private readonly stepScores: Grade[] = [];
  private readonly asksOneByOne: boolean;

  constructor(item: CardItem, queue: QueueOfCard) {
    super(item, queue);
    this.lines = answerLinesAmong(item.q.childrenZibLazy({ reactive: false }));
    this.askedLines = linesToAsk(this.lines, item);
    const { score, wrongLineIds } = (item.inLookbackMode && item.extraBackData) || {};
    this.wrongIds = new ReactiveVar<ReadonlySet<string>>(new Set(score === AGAIN ? [] : wrongLineIds));
    // An answer that is given anew is one to all items.
    this.asksOneByOne = !item.inLookbackMode && this.lines.some((line) => line.getIsListItem());
  }

  isLineShown(line: ZibObject): boolean {
    const place = this.askedLines.indexOf(line);
    if (place < 0) return true;
    if (!this.asksOneByOne) return this.isRevealed;
    return place < this.step.get() || (place === this.step.get() && this.isRevealed);
  }

  isLineAsked(line: ZibObject): boolean {
    const place = this.askedLines.indexOf(line);
    return place >= 0 && (!this.asksOneByOne || place === this.step.get());
  }

  isLineWrong(line: ZibObject): boolean {
    return this.wrongIds.get().has(line._id);
  }

  get canMarkLines(): boolean {
    return this.isRevealed && !this.asksOneByOne && this.askedLines.length > 1;
  }

  toggleWrongLine(line: ZibObject): void {
    const ids = new Set(this.wrongIds.getNonReactive());
    if (!ids.delete(line._id)) ids.add(line._id);
    this.wrongIds.set(ids);
  }

  override answerFor(score: Grade): CardAnswer | undefined {
    if (!this.asksOneByOne) {
      const wrongIds = this.wrongIds.get();
      const scoreOf = ({ _id }: ZibObject) => (wrongIds.has(_id) ? AGAIN : score);
      return this.answerWith(
        score,
        this.askedLines.map((line) => ({ zibId: line._id, score: scoreOf(line) })),
      );
    }
    const step = this.step.get();
    if (step < this.askedLines.length - 1) return undefined;
    const scores = [...this.stepScores, score];
    return this.answerWith(
      combinedGrade(scores),
      scores.map((each, i) => ({ zibId: this.askedLines[i]!._id, score: each })),
    );
  }

  override grade(score: Grade): void {
    if (!this.revealed.getNonReactive() || this.answerFor(score)) {
      super.grade(score);
      return;
    }
    this.stepScores.push(score);
    this.step.set(this.step.getNonReactive() + 1);
    this.revealed.set(false);
  }

  /** While the items of a list are asked: those that are left are forgotten too, and so is the card. */
  get canForgetAll(): boolean {
    return this.asksOneByOne && this.isRevealed && this.askedLines.length > 1;
  }

  forgetAll(): void {
    const scores = this.askedLines.map((line, i) => ({ zibId: line._id, score: this.stepScores[i] ?? AGAIN }));
    this.finish(this.answerWith(AGAIN, scores));
  }

  override back(): boolean {
    if (this.stepScores.length === 0) return false;
    this.stepScores.pop();
    this.step.set(this.step.getNonReactive() - 1);
    this.revealed.set(true);
    return true;
  }

  private answerWith(score: Grade, subCardScores: SubCardScore[]): CardAnswer {
    return { score, subCardScores, isFullMultiLineRep: this.askedLines.length === this.lines.length };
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
  if (!drivenBy || !hasMultiLineRepetitions(run) || drivenBy === MAIN_CANDIDATE) return lines;
  const askedAgain = new Set(
    multiLineHistories(run)
      .filter(({ history, zibId }) => zibId !== MAIN_CANDIDATE && isLineAskedAgain(history))
      .map(({ zibId }) => zibId),
  );
  const asked = lines.filter((line) => askedAgain.has(line._id));
  return asked.length > 0 ? asked : lines;
}
