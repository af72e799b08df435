/*
 * Computes the next date of a card from its current run of successful answers alone, with no model
 * of memory. The history is first cut to what follows the newest reset or failure, then thinned of
 * answers that an early repetition replaces. One answer or none gives a step in minutes; from the
 * second on, the delay is counted in days.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { consecutiveCorrectScoreSum, trailingRunWithoutScores } from "#client/records/card_rules.ts";
import { gradeOf } from "#client/records/grades.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ONE_DAY_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { fuzzDays } from "./fuzz.ts";
import { removeResponsesBeforeEarlyResponses } from "./graded_history.ts";
import type { NextDate } from "./schedule_request.ts";

const LONGEST_DAYS = 1825;

const { AGAIN, RESET, VIEWED_AS_LEECH } = RepetitionScore;

/** Each good answer doubles the interval. The history holds at least one entry. */
export function exponentialNextDate(history: readonly RepetitionInteraction[], fuzz: boolean): NextDate {
  const run = removeResponsesBeforeEarlyResponses(trailingRunWithoutScores(history, [RESET, AGAIN]));
  // A skip is no answer: the one after it is still the first.
  const answers = run.filter(({ score }) => isGradeScore(score) || score === VIEWED_AS_LEECH);
  // The run is empty when the newest entry is itself a reset or a failure; the delay then counts
  // from that entry.
  let base = (run.at(-1) ?? history.at(-1)!).date;
  if (!Number.isFinite(base)) {
    reportErrorToSentry("Invalid nextDate", { extra: { base, history, run } });
    base = currentTimeMs();
  }
  if (answers.length <= 1) {
    const minutes = gradeOf(answers[0]?.score ?? AGAIN)?.firstStepMinutes ?? 0;
    return { nextDate: base + minutes * ONE_MINUTE_MS, explanation: explain("Initial spacing.") };
  }
  const count = consecutiveCorrectScoreSum(answers);
  // A count of 3 gives 2 ** 3 - 1 = 7 days and one of 0 gives none; 11 would give 2047 and is held
  // at 1825.
  const days = Math.max(0, Math.min(Math.floor(2 ** count) - 1, LONGEST_DAYS));
  return {
    nextDate: base + (fuzz ? fuzzDays(days) : days) * ONE_DAY_MS,
    explanation: explain(`\nDays delay: ${days}\nConsecutive correct: ${count}`),
  };
}

function explain(text: string) {
  return {
    type: NextTimeExplanationType.NormalRepetition,
    text: `Exponential Scheduler.${text.startsWith("\n") ? "" : " "}${text}`,
  };
}
