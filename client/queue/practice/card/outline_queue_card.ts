import { isLineAskedAgain, MAIN_CANDIDATE, multiLineHistories } from "#client/cards/scheduling/multi_line.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import type { CardItem } from "../../queue_items.ts";
import { type AnswerLine, answerLinesOf, idsOf } from "./answer_lines.ts";
import { type CardInQueue, SpacedRepetitionBase } from "./spaced_repetition_base.ts";

/** How a line of the answer stands there. One that is "covered" will be asked later. */
export type LineState = "asked" | "covered" | "shown" | "answered" | "hard" | "forgotten";

/**
 * A card whose answer is several lines, each with a grade of its own. Those that were forgotten lately may be asked alone,
 * among the others.
 */
export abstract class OutlineQueueCard extends SpacedRepetitionBase {
  /** Those right below the question, in the order of the note. */
  readonly lines: readonly AnswerLine[];
  /** Those that get a grade this time. */
  readonly askedLines: readonly AnswerLine[];
  protected readonly isFullMultiLineRep: boolean;

  constructor(inQueue: CardInQueue, gradedAmong: (lines: readonly AnswerLine[]) => readonly AnswerLine[]) {
    super(inQueue);
    this.lines = answerLinesOf(this.item.q);
    const graded = gradedAmong(this.lines);
    // Who practises everything wants all lines, whichever of them are due.
    const hard = inQueue.props.subQueueAllMode ? (this.item.forgottenSubIds ?? []) : hardLineIdsOf(this.item);
    // An answer that the user goes back to has changed the card: it is given anew to what was asked before.
    const wanted = this.backData?.lookbackModeInfo?.askedSubIds ?? hard;
    const asked = graded.filter(({ zib }) => wanted.includes(zib._id));
    this.askedLines = asked.length > 0 ? asked : graded;
    this.isFullMultiLineRep = this.askedLines.length === graded.length;
  }

  abstract stateOf(line: AnswerLine): LineState;

  protected get askedSubIds(): string[] {
    return idsOf(this.askedLines);
  }
}

/** The lines that the card has come back for. None when it is for itself as a whole. */
function hardLineIdsOf({ card }: CardItem): string[] {
  const drivenBy = card.nextTimeExplanation?.multiLineDrivenBy;
  if (!drivenBy || drivenBy === MAIN_CANDIDATE) return [];
  return multiLineHistories(historySinceLastReset(card.history))
    .filter(({ history, zibId }) => zibId !== MAIN_CANDIDATE && isLineAskedAgain(history))
    .map(({ zibId }) => zibId);
}
