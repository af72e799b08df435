import type { PluginScheduler } from "#client/cards/needs.ts";
import { nextSpacingDateForSchedulerSync } from "#client/cards/scheduling/next_date.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import {
  otherSchedulerDefaults,
  phaseSchedulerDefaults,
  type SchedulerConfig,
  SchedulerType,
} from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

/** The rules for changing how cards are scheduled, without a screen. */

const REPETITIONS = 11;
const LARGEST_GROWTH = 10;
const LONG_INTERVAL_MS = 180 * ONE_DAY_MS;
const WEIGHTS = 21;

/**
 * When a new card would come back, if it is always practised on its day and always known. The first answer may be another
 * one. Throws where the parameters give no schedule.
 */
export function upcomingSchedule(
  scheduler: SchedulerConfig,
  now = currentTimeMs(),
  firstScore: Grade = RepetitionScore.GOOD,
  count = REPETITIONS,
): number[] {
  const history: RepetitionInteraction[] = [];
  const dates: number[] = [];
  for (let date = now; dates.length < count; ) {
    history.push({ date, score: dates.length === 0 ? firstScore : RepetitionScore.GOOD, scheduled: date });
    const { nextDate } = nextSpacingDateForSchedulerSync({ scheduler, history, fallbackTime: now });
    if (!(nextDate > date)) throw new Error(translate("A card would come back at once, again and again."));
    dates.push(nextDate);
    date = nextDate;
  }
  return dates;
}

/** From one practice to the next, in milliseconds. */
export const intervalsOf = (dates: readonly number[], now: number): number[] =>
  dates.map((date, index) => date - (dates[index - 1] ?? now));

/** A card that comes back after a month must not then stay away for years. */
export function areTooLarge(intervals: readonly number[]): boolean {
  return intervals.some((interval, index) => {
    const before = intervals[index - 1];
    return before !== undefined && interval > LARGEST_GROWTH * before && interval > LONG_INTERVAL_MS;
  });
}

/** Null for the built-in weights. */
export function parseWeights(text: string): { weights: number[] | null } | { error: string } {
  const trimmed = text.trim();
  if (trimmed === "") return { weights: null };
  if (!trimmed.startsWith("[") || !trimmed.endsWith("]")) {
    return { error: translate("Weights list must be enclosed in [square brackets].") };
  }
  const weights = trimmed
    .slice(1, -1)
    .split(",")
    .map((piece) => (piece.trim() === "" ? Number.NaN : Math.floor(Number(piece) * 1000) / 1000));
  if (!weights.every(Number.isFinite)) {
    return { error: translate("Weights must contain only comma-separated numbers.") };
  }
  if (weights.length !== WEIGHTS) {
    const text =
      "FSRSv6 weights list should contain exactly {{expectedCount,number}} numbers (got {{actualCount,number}}).";
    return { error: translate(text, { expectedCount: WEIGHTS, actualCount: weights.length }) };
  }
  return { weights };
}

/** Days, separated by commas. Nothing for what is no such list. */
export function parseSteps(text: string): number[] | undefined {
  if (text.trim() === "") return [];
  const steps = text.split(",").map((piece) => (piece.trim() === "" ? Number.NaN : Number(piece)));
  return steps.every((step) => step > 0 && Number.isFinite(step)) ? steps : undefined;
}

export function changeOfType(schedulerType: SchedulerType): SchedulerConfig {
  return { schedulerType, pluginId: null, pluginName: null, pluginSchedulerParams: null };
}

/** With every parameter at its default. */
export function changeToPlugin({ name, parameters, pluginId }: PluginScheduler): SchedulerConfig {
  const withValues = Object.entries(parameters).map(([key, parameter]) => {
    return [key, { ...parameter, value: parameter.defaultValue }] as const;
  });
  return {
    schedulerType: SchedulerType.PLUGIN,
    pluginSchedulerParams: Object.fromEntries(withValues),
    pluginId,
    pluginName: name,
  };
}

/** The kind of scheduler stays. */
export const schedulerDefaults: SchedulerConfig = {
  ...phaseSchedulerDefaults,
  ...otherSchedulerDefaults,
  forgotIntervalMinutes: null,
  targetRetention: null,
  w: null,
  fsrsLearningSteps: null,
};

export const schedulerTypeNames = (): Partial<Record<SchedulerType, string>> => ({
  [SchedulerType.FSRS]: translate("FSRS: follows your memory"),
  [SchedulerType.SM2]: translate("Steps, then growing by ease"),
  [SchedulerType.DEFAULT]: translate("Each interval twice the last"),
});
