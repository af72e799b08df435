import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import type { NextDate } from "./schedule_request.ts";

/**
 * A card whose answer is several lines is graded line by line. Lines that were forgotten come back alone, on a schedule of
 * their own, until they are known again; the card as a whole keeps its own.
 */

export const MAIN_CANDIDATE = "main";

export interface MultiLineHistory {
  /** `MAIN_CANDIDATE`, or the Zib of a line. */
  zibId: string;
  history: RepetitionInteraction[];
}

export interface MultiLineCandidate extends MultiLineHistory {
  result: NextDate;
}

type History = readonly RepetitionInteraction[];

export function hasMultiLineRepetitions(history: History): boolean {
  return history.some((entry) => entry.subCardScores?.length);
}

/** The card's own history and that of each line, out of a history without resets. */
export function multiLineHistories(run: History): MultiLineHistory[] {
  const ofWholeCard = run.filter(isOfWholeCard);
  const lines = new Map<string, RepetitionInteraction[]>();
  for (const { subCardScores = [], ...entry } of run) {
    // A forgotten line that is no part of the answer any more is never asked again, and would be due for ever.
    const isOfAllLines = isGradeScore(entry.score) && (entry.isFullMultiLineRep ?? subCardScores.length === 0);
    if (isOfAllLines) {
      for (const known of lines.keys()) if (!subCardScores.some(({ zibId }) => zibId === known)) lines.delete(known);
    }
    for (const { zibId, score } of subCardScores) {
      const history = lines.get(zibId);
      const asked = { ...entry, score };
      if (history) history.push(asked);
      else lines.set(zibId, [asked]);
    }
  }
  const main = { zibId: MAIN_CANDIDATE, history: ofWholeCard.length > 0 ? ofWholeCard : [...run] };
  return [main, ...[...lines].map(([zibId, history]) => ({ zibId, history }))];
}

/** Forgotten or only partly recalled in one of its last two answers. */
export function isLineAskedAgain(history: History): boolean {
  return history.slice(-2).some(({ score }) => score === RepetitionScore.AGAIN || score === RepetitionScore.HARD);
}

/** The earliest date decides; the whole card goes before a single line. */
export function extractMultiLineReturnCandidates(candidates: readonly MultiLineCandidate[]): NextDate {
  const kept = candidates.filter(({ zibId, history }) => zibId === MAIN_CANDIDATE || isLineAskedAgain(history));
  if (kept.length === 0) {
    reportErrorToSentry("No scheduling candidates found");
    throw new Error("No scheduling candidates found");
  }
  const earliest = Math.min(...kept.map(({ result }) => result.nextDate));
  const due = kept.filter(({ result }) => result.nextDate === earliest);
  const { zibId, result } = due.find((each) => each.zibId === MAIN_CANDIDATE) ?? due[0]!;
  const isMain = zibId === MAIN_CANDIDATE;
  const source = isMain
    ? translate("From the main card's schedule.")
    : translate("From sub-item {{subItemId}}, which is re-tested on a faster schedule after being forgotten.", {
        subItemId: zibId,
      });
  return {
    ...result,
    explanation: {
      type: NextTimeExplanationType.NormalRepetition,
      ...result.explanation,
      multiLineDrivenBy: zibId,
      ...(isMain && { multiLineTriggeredSubCardsRemain: kept.length > 1 }),
      text: `${source} ${result.explanation?.text ?? ""}`,
    },
  };
}

/** Older answers don't say it. Lines that are asked again alone must not move the card's own schedule. */
function isOfWholeCard({ isFullMultiLineRep, subCardScores = [] }: RepetitionInteraction): boolean {
  return isFullMultiLineRep ?? subCardScores.every(({ score }) => score === subCardScores[0]!.score);
}
