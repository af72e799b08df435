import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getLearnAheadLimitMs } from "#client/settings/learning_day_settings.ts";
import { pluginSchedulers } from "../needs.ts";
import { adjustNextDateForExams } from "./exam_adjustment.ts";
import { exponentialNextDate } from "./exponential_scheduler.ts";
import { fsrsNextDate } from "./fsrs_scheduler.ts";
import { orderHistoryByDate } from "./graded_history.ts";
import {
  extractMultiLineReturnCandidates,
  hasMultiLineRepetitions,
  type MultiLineCandidate,
  multiLineHistories,
} from "./multi_line.ts";
import { phaseSchedulerNextDate } from "./phase_scheduler.ts";
import type { NextDate, ScheduleRequest } from "./schedule_request.ts";

const SNOOZE_MS = 3_600_000;

/**
 * When a card comes back after what its history says, and why. Every writer of a card's next time asks here. Rejects when
 * no date can be found: then the card must stay as it is.
 */
export async function nextSpacingDateForScheduler(
  request: ScheduleRequest & { cardId: string; zibId: string },
): Promise<NextDate> {
  const { scheduler, fallbackTime, args } = request;
  const run = historySinceLastReset(request.history);
  const newest = run.at(-1);
  if (newest?.forceNextRevealDate) return { nextDate: newest.forceNextRevealDate };
  if (!newest) return { nextDate: fallbackTime ?? currentTimeMs() };
  if (newest.score === RepetitionScore.TOO_EARLY) return { nextDate: nextDateAfterSkip(newest) };
  if (scheduler.schedulerType === SchedulerType.PLUGIN && !hasMultiLineRepetitions(run)) {
    const result = await pluginSchedulers().getNextSpacingInfo({
      ...request,
      scheduler: { ...scheduler },
      history: run,
    });
    if (result) return valid(adjustNextDateForExams(result, run, args), "Main card");
  }
  return nextSpacingDateForSchedulerSync(request);
}

/** The same without plugins, for simulations and previews that must not wait. */
export function nextSpacingDateForSchedulerSync(request: ScheduleRequest): NextDate {
  const run = historySinceLastReset(request.history);
  const isAnswerOrDate = ({ score }: RepetitionInteraction) =>
    isGradeScore(score) || score === RepetitionScore.MANUAL_DATE;
  const newest = run.findLast(isAnswerOrDate);
  if (newest?.score === RepetitionScore.MANUAL_DATE && newest.forceNextRevealDate) {
    return { nextDate: newest.forceNextRevealDate };
  }
  return hasMultiLineRepetitions(run)
    ? extractMultiLineReturnCandidates(multiLineCandidates(request))
    : nextDateOfRun(request, run);
}

/** A card of several lines: when the whole card comes back, and when each line would that has a schedule of its own. */
export function multiLineCandidates(request: ScheduleRequest): MultiLineCandidate[] {
  return multiLineHistories(historySinceLastReset(request.history)).map((line) => {
    return { ...line, result: nextDateOfRun(request, line.history) };
  });
}

/**
 * For simulations, which keep histories that are in order and hold no resets, and the state of the scheduler after them.
 */
export function nextSpacingDateForPreparedHistory(request: ScheduleRequest, precomputed?: NextDate): NextDate {
  const { history, fallbackTime, args } = request;
  if (history.length === 0) return { nextDate: fallbackTime ?? currentTimeMs() };
  const result = nextSpacingDateForSchedulerSyncInner(request, { isOrdered: true, precomputed });
  return valid(adjustNextDateForExams(result, history, args), "Prepared card");
}

/** Before exams are taken into account. */
function nextSpacingDateForSchedulerSyncInner(
  request: ScheduleRequest,
  { isOrdered = false, precomputed }: { isOrdered?: boolean; precomputed?: NextDate } = {},
): NextDate {
  const { scheduler, fallbackTime, fuzz = false } = request;
  const history = isOrdered ? request.history : orderHistoryByDate(request.history);
  const newest = history.at(-1);
  if (!newest) return { nextDate: fallbackTime ?? currentTimeMs() };
  if (newest.score === RepetitionScore.TOO_EARLY) return { nextDate: nextDateAfterSkip(newest) };
  if (newest.score === RepetitionScore.AGAIN && scheduler.schedulerType !== SchedulerType.FSRS) {
    const minutes = scheduler.forgotIntervalMinutes || 1;
    return {
      nextDate: newest.date + minutes * ONE_MINUTE_MS,
      explanation: { type: NextTimeExplanationType.NormalRepetition, text: "From forgot interval" },
    };
  }
  if (precomputed) return precomputed;
  if (scheduler.schedulerType === SchedulerType.FSRS) return fsrsNextDate(fallbackTime, history, fuzz, scheduler);
  if (scheduler.schedulerType === SchedulerType.SM2) {
    const { date, explanationText } = phaseSchedulerNextDate(fallbackTime, history, fuzz, scheduler);
    return {
      nextDate: date,
      explanation: { type: NextTimeExplanationType.NormalRepetition, text: explanationText },
    };
  }
  return exponentialNextDate(history, fuzz);
}

function nextDateOfRun(request: ScheduleRequest, run: readonly RepetitionInteraction[]): NextDate {
  if (run.length === 0) return { nextDate: request.fallbackTime ?? currentTimeMs() };
  const result = nextSpacingDateForSchedulerSyncInner({ ...request, history: run });
  return valid(adjustNextDateForExams(result, run, request.args), "Main card");
}

const snoozeOneHour = (time: number): number => time + SNOOZE_MS;

/** A card that was skipped early keeps its date; one that was due comes back in an hour. */
function nextDateAfterSkip(skip: RepetitionInteraction): number {
  const isEarly = skip.scheduled !== undefined && skip.date < skip.scheduled - getLearnAheadLimitMs();
  return isEarly ? skip.scheduled! : snoozeOneHour(skip.date);
}

function valid(result: NextDate, subject: string): NextDate {
  if (Number.isFinite(result.nextDate) && result.nextDate) return result;
  reportErrorToSentry(`${subject} next date is malformed`, { extra: { result } });
  throw new Error(`${subject} next date is ${result.nextDate}`);
}
