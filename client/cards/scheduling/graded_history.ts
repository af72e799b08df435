import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { isGradeScore, isPassingScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { getLearnAheadLimitMs } from "#client/settings/learning_day_settings.ts";

type History = readonly RepetitionInteraction[];

let hasReportedOrder = false;

/** Two devices, or an import, can leave entries behind newer ones. */
export function orderHistoryByDate(history: History): History {
  if (history.every((entry, index) => index === 0 || entry.date >= history[index - 1]!.date)) return history;
  if (!hasReportedOrder) {
    hasReportedOrder = true;
    reportErrorToSentry("[Tracking Collection] Repetition history is not in date order", {
      level: "warning",
      tags: { sentryDisposition: "tracking" },
      extra: {
        dates: history.map(({ date }) => new Date(date).toJSON()),
        scores: history.map(({ score }) => score),
      },
    });
  }
  return history.toSorted((one, other) => one.date - other.date);
}

/**
 * The answers alone. What the user has set by hand between two of them acts on the later one. The entries are copies where
 * they differ from the stored ones.
 */
export function prepareGradedHistory(
  history: History,
  options: { leaveMetadataEditScores?: boolean } = {},
): RepetitionInteraction[] {
  const newestFirst: RepetitionInteraction[] = [];
  const changeLater = (changes: Partial<RepetitionInteraction>) => {
    const later = newestFirst.pop();
    if (later) newestFirst.push({ ...later, ...changes });
    return !!later;
  };
  for (const entry of history.toReversed()) {
    const { score, forceNextRevealDate, forceEase } = entry;
    if (isGradeScore(score)) {
      if (forceNextRevealDate) changeLater({ scheduled: forceNextRevealDate });
      newestFirst.push(entry);
      continue;
    }
    if (score !== RepetitionScore.MANUAL_EASE && score !== RepetitionScore.MANUAL_DATE) continue;
    const changes = score === RepetitionScore.MANUAL_EASE ? { forceEase } : { forceNextRevealDate };
    if (!changeLater(changes) && options.leaveMetadataEditScores) newestFirst.push(entry);
  }
  return newestFirst.reverse();
}

/**
 * An answer that was given well before its time takes the place of the one before it, and counts as given on time:
 * practising a card twice a day must not make its interval grow twice.
 */
export function removeResponsesBeforeEarlyResponses(history: History): RepetitionInteraction[] {
  const learnAheadLimit = getLearnAheadLimitMs();
  const kept: RepetitionInteraction[] = [];
  let hasDropped = false;
  for (const [index, entry] of history.entries()) {
    const next = history[index + 1];
    const isNextEarly = next?.scheduled !== undefined && next.date < next.scheduled - learnAheadLimit;
    if (isNextEarly && (entry.score === RepetitionScore.TOO_EARLY || isPassingScore(entry.score))) {
      hasDropped = true;
      continue;
    }
    kept.push(hasDropped ? { ...entry, scheduled: entry.date } : entry);
    hasDropped = false;
  }
  return kept;
}
