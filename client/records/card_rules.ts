import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { type CardFields, MasteryLevelKind, type RepetitionInteraction } from "./card_fields.ts";
import { isGradeScore, isPassingScore, RepetitionScore } from "./repetition_scores.ts";

/** How long a card that was never answered waits until it counts as stale. */
const NEW_CARD_STALE_AFTER_MS = 30 * ONE_DAY_MS;
const SHORTEST_STALE_DELAY_MS = 2 * ONE_DAY_MS;
const LONGEST_STALE_DELAY_MS = 60 * ONE_DAY_MS;

type History = readonly RepetitionInteraction[];

/** The newest part of a history that holds none of the scores, oldest entry first. */
export function trailingRunWithoutScores(
  history: History,
  scores: readonly RepetitionScore[],
): RepetitionInteraction[] {
  return history.slice(history.findLastIndex((entry) => scores.includes(entry.score)) + 1);
}

export function historySinceLastReset(history: History): RepetitionInteraction[] {
  return trailingRunWithoutScores(history, [RepetitionScore.RESET]);
}

export function historySinceLastForget(history: History): RepetitionInteraction[] {
  return trailingRunWithoutScores(history, [RepetitionScore.AGAIN]);
}

/**
 * For an answer that is given now. Entries of later times were made before the clock was set back: in order of their dates,
 * the new answer would stand before them and count for nothing.
 */
export function historyBefore(answerTime: number, history: History): RepetitionInteraction[] {
  return history.map((entry) => (entry.date > answerTime ? { ...entry, date: answerTime - 1 } : entry));
}

/** A card is new until it was answered successfully once, and again after a reset. */
export function isNewHistory(history: History): boolean {
  return !historySinceLastReset(history).some((entry) => isPassingScore(entry.score));
}

/** Forgotten this often since the last reset, or since the user was shown that the card is a trouble. */
export function isStrugglingHistory(history: History, threshold: number): boolean {
  const run = trailingRunWithoutScores(history, [RepetitionScore.RESET, RepetitionScore.VIEWED_AS_LEECH]);
  return run.filter((entry) => entry.score === RepetitionScore.AGAIN).length >= threshold;
}

/** The user was shown that the card is a trouble, and hasn't known it twice since. One right answer often ends a bad evening. */
export function isShownAsStruggling(history: History): boolean {
  const run = historySinceLastReset(history);
  const shownAt = run.findLastIndex(({ score }) => score === RepetitionScore.VIEWED_AS_LEECH);
  return shownAt >= 0 && run.slice(shownAt).filter(({ score }) => isPassingScore(score)).length < 2;
}

/** Wrong answers in a row at the end. Skips and the like between them don't count. */
export function countWrongInRow(history: History): number {
  let count = 0;
  for (const { score } of historySinceLastReset(history).reverse()) {
    if (score === RepetitionScore.AGAIN) count++;
    else if (isGradeScore(score)) break;
  }
  return count;
}

/** The grades of the answers since the card was last forgotten, added up. */
export function consecutiveCorrectScoreSum(run: History): number {
  const known = trailingRunWithoutScores(run, [RepetitionScore.AGAIN, RepetitionScore.VIEWED_AS_LEECH]);
  return known.reduce((sum, { score }) => sum + (isGradeScore(score) ? score : 0), 0);
}

export function countGradedRepetitions(card: Pick<CardFields, "h">): { filtered: number; total: number } {
  const history = card.h ?? [];
  const graded = historySinceLastReset(history).filter((entry) => isGradeScore(entry.score));
  return { filtered: graded.length, total: history.length };
}

/** Nothing when the history is empty or was just reset. */
export function lastRepetitionTimeOf(history: History): number | undefined {
  const newest = history.at(-1);
  return newest && newest.score !== RepetitionScore.RESET ? newest.date : undefined;
}

/** From when on a card has waited so long after it was due that it is probably forgotten. */
export function computeStaleTime(nextTime: number, lastRepetitionTime: number | null | undefined): number {
  if (!lastRepetitionTime) return nextTime + NEW_CARD_STALE_AFTER_MS;
  const delay = (nextTime - lastRepetitionTime) / 2;
  return nextTime + Math.min(LONGEST_STALE_DELAY_MS, Math.max(SHORTEST_STALE_DELAY_MS, delay));
}

export function isStaleCard(card: Pick<CardFields, "h" | "staleTime">, now: number): boolean {
  return !!card.staleTime && card.staleTime < now && !isNewHistory(card.h ?? []);
}

/** How well a card is known, apart from whether it is stale by now. */
export function masteryLevelOfCard(
  history: History,
  nextTime: number,
  lastRepetitionTime: number | null | undefined,
  notYetLearned: boolean | undefined,
): MasteryLevelKind {
  if (notYetLearned) return MasteryLevelKind.NotYetLearned;
  if (isNewHistory(history)) return MasteryLevelKind.New;
  const days = (nextTime - (lastRepetitionTime ?? nextTime)) / ONE_DAY_MS;
  if (days < 7) return MasteryLevelKind.Acquiring;
  if (days < 21) return MasteryLevelKind.Growing;
  return days < 90 ? MasteryLevelKind.Solidifying : MasteryLevelKind.Retaining;
}
