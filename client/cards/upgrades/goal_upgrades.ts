/*
 * Two upgrade steps carry old daily values and settings over to one knowledge base. The first
 * reads the deprecated dictionaries into maps from day to number, tops up the counters, merges the
 * goals and credits the days of the streak. The second copies the streak and score history, then
 * single settings, and computes today's target last, once those are written. Counters get only
 * what they lack and credited days are skipped, so repeating these parts adds nothing.
 */
import { addDays } from "#client/model/todos/calendar_days.ts";
import type { UpgradeAction } from "#client/model/upgrades/upgrade_step.ts";
import {
  type NestedSettingDefinition,
  NOT_FOR_UNDO,
  type SettingDefinition,
} from "#client/settings/setting_definition.ts";
import { INCLUDE_IN_GLOBAL_CAP } from "#client/settings/settings_table.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { type DailyGoalRecord, sumCounterByDateBucket } from "../goals/daily_goal_record.ts";
import { makeNestedCounterKey } from "../goals/day_keys.ts";
import { goalSettings } from "../goals/goal_settings.ts";
import { clearAndComputeAndSaveTodaysTargetNumberOfItems } from "../todays_goal/todays_goal.ts";

/**
 * Goals, counters and streaks once had one value a day for the whole account. Now each knowledge base has its own, and each
 * device its entry in it. What is taken over stands under a device of its own, and the old values stay.
 */

const LEGACY_DEVICE = "legacy";
/**
 * Bounds the number of days credited, and with it the writes: a stored streak of 50,000 days
 * yields 10,000.
 */
const LONGEST_STREAK = 10_000;

type Options = { owner: KnowledgeBaseId };
/**
 * Keys are day texts as `toDateString` gives them, such as "Wed Jan 01 2020".
 */
type ByDay = Map<string, number>;

export const migrateDailyGoalAndCountersToCRDT: UpgradeAction = async ({ knowledgeBaseId }) => {
  const options = { owner: knowledgeBaseId };
  const actions = legacyByDay(options, UserDataStore.numberOfActionsInQueueOverTimeNested__DEPRECATED__);
  await raiseCounts(goalSettings.numberOfActionsInQueueByDevice, actions, options);
  const times = legacyByDay(options, UserDataStore.timeInQueueOverTimeNested__DEPRECATED__);
  await raiseCounts(goalSettings.timeInQueueByDevice, times, options);
  await takeOverGoals(options);
  await creditDays(legacyStreak(), options);
};

/** The larger value counts where several name a day. */
function legacyByDay(options: Options, ...settings: NestedSettingDefinition<number>[]): ByDay {
  const byDay: ByDay = new Map();
  for (const entries of settings.map((setting) => setting.getNestedDict(options) ?? {})) {
    for (const [key, entry] of Object.entries(entries)) {
      // An entry is either a bare number or an object with the number in `v`. Anything else is
      // passed over.
      const value: unknown = typeof entry === "number" ? entry : entry?.v;
      if (typeof value !== "number") continue;
      // A key of digits alone is a time in milliseconds. Several such keys can fall on one day:
      // values 5 and 8 then give 8, not 13.
      const day = /^\d+$/.test(key) ? new Date(Number(key)).toDateString() : key;
      byDay.set(day, Math.max(value, byDay.get(day) ?? 0));
    }
  }
  return byDay;
}

/**
 * Adds the difference rather than the old count. With 30 in the old data and 12 known over all
 * devices, the legacy entry grows by 18. The next run finds 30 known and writes nothing.
 */
async function raiseCounts(setting: NestedSettingDefinition<number>, legacy: ByDay, options: Options): Promise<void> {
  const known = sumCounterByDateBucket(setting.getNestedDict(options));
  for (const [day, count] of legacy) {
    const missing = count - (known.get(day) ?? 0);
    if (missing <= 0) continue;
    const key = makeNestedCounterKey(day, LEGACY_DEVICE);
    await setting.setNested(key, (before) => (before ?? 0) + missing, { ...options, ...NOT_FOR_UNDO });
  }
}

async function takeOverGoals(options: Options): Promise<void> {
  const ofAccount = UserDataStore.historicalTargetForCardsNestedLegacyUserLevel__DEPRECATED__;
  const ofKnowledgeBase = UserDataStore.historicalTargetForCardsNested__DEPRECATED__;
  const total = legacyByDay(options, ofAccount.amount, ofKnowledgeBase.amount);
  const streak = legacyByDay(
    options,
    ofAccount.todaysTargetWithoutExamScheduler,
    ofKnowledgeBase.todaysTargetWithoutExamScheduler,
  );
  for (const day of new Set([...total.keys(), ...streak.keys()])) {
    // Each day comes from at least one of the two maps, which is what makes the `!` hold. Where
    // only one goal is known it serves as both: a total of 40 without a streak goal gives 40 and
    // 40.
    const legacy = { totalGoal: total.get(day) ?? streak.get(day)!, streakGoal: streak.get(day) ?? total.get(day)! };
    await goalSettings.dailyGoalNested.setNested(
      makeNestedCounterKey(day, LEGACY_DEVICE),
      (existing: DailyGoalRecord | undefined) => mergeGoals(existing, legacy),
      { ...options, ...NOT_FOR_UNDO },
    );
  }
}

/**
 * A record with any of these fields is kept as it is, whatever the old values say.
 */
const laterFields = [
  "totalGoalWithDueCount",
  "activeGoal",
  "nonActiveGoal",
  "examGoalsByExamId",
  "calculationDetails",
] as const;

/**
 * Without a record, or with a total goal of 0, the old goals are taken whole. Otherwise the
 * smaller of each pair wins, so merging the same values again changes nothing.
 */
function mergeGoals(
  existing: DailyGoalRecord | null | undefined,
  legacy: { totalGoal: number; streakGoal: number },
): DailyGoalRecord {
  if (!existing?.totalGoal) return legacy;
  if (laterFields.some((field) => existing[field] !== undefined)) return existing;
  // Zero means that there is no goal, not the smallest one: 30 and 20 give 20, but 0 and 20 give
  // 20 as well.
  const smaller = (one = 0, other: number) => (one && other ? Math.min(one, other) : one || other);
  return {
    ...existing,
    totalGoal: smaller(existing.totalGoal, legacy.totalGoal),
    streakGoal: smaller(existing.streakGoal, legacy.streakGoal),
  };
}

/**
 * Rebuilds the days from the last date and the length. A length of 3 ending on Jan 03 2020 gives
 * Jan 03, Jan 02 and Jan 01.
 */
function legacyStreak(): string[] {
  const chain = UserDataStore.dailyDontBreakTheChain__DEPRECATED__.getNonReactive();
  const last = new Date(chain?.queueDontBreakTheChainLastDate ?? Number.NaN);
  const length = Math.min(LONGEST_STREAK, chain?.queueDontBreakTheChainRunningDays ?? 0);
  // A missing date has become an invalid one through `NaN`. The negated comparison also catches a
  // length that is `NaN`, which `length <= 0` would let through.
  if (Number.isNaN(last.getTime()) || !(length > 0)) return [];
  return Array.from({ length }, (_, daysBefore) => addDays(last, -daysBefore).toDateString());
}

async function creditDays(days: readonly string[], options: Options): Promise<void> {
  const credited = goalSettings.dailyDontBreakTheChainNested;
  const known = credited.getNestedDict(options) ?? {};
  for (const day of days) if (!known[day]) await credited.setNested(day, true, { ...options, ...NOT_FOR_UNDO });
}

export const perKbStreakAndGoals: UpgradeAction = async ({ knowledgeBaseId }) => {
  const options = { owner: knowledgeBaseId };
  await copyLegacyStreakHistory(options);
  // Copies a value of the account over that of the knowledge base. Only null and undefined count
  // as unset, so 0 and false are copied too. The old value is returned so that the caller can tell
  // whether there was one.
  const take = async <T>(target: SettingDefinition<T>, legacy: SettingDefinition<T | null>) => {
    const value = legacy.getNonReactive();
    if (value !== null && value !== undefined) await target.set(value, { ...options, ...NOT_FOR_UNDO });
    return value;
  };
  await take(UserDataStore.maxDailyTarget, UserDataStore.maxDailyTargetLegacyUserLevel);
  await take(UserDataStore.streakGoalMode, UserDataStore.streakGoalModeLegacyUserLevel);
  await take(UserDataStore.nextDayStartsAt, UserDataStore.nextDayStartsAtLegacyUserLevel);
  await take(UserDataStore.newCardsPerDay, UserDataStore.newCardsPerDayLegacyUserLevel);

  const { activeDailyTargetMode, activeDailyTargetModeLegacyUserLevel } = UserDataStore;
  const mode = await take(activeDailyTargetMode, activeDailyTargetModeLegacyUserLevel);
  const counts = sumCounterByDateBucket(goalSettings.numberOfActionsInQueueByDevice.getNestedDict(options));
  const hasPractised = [...counts.values()].some((count) => count > 0);
  // The default is for knowledge bases already in use: neither place names a mode, and some day
  // has a count above 0. The counts include those that `migrateDailyGoalAndCountersToCRDT` has
  // taken over, if it ran before.
  if (!mode && !activeDailyTargetMode.getNonReactive(options) && hasPractised) {
    await activeDailyTargetMode.set(INCLUDE_IN_GLOBAL_CAP, { ...options, ...NOT_FOR_UNDO });
  }
  await clearAndComputeAndSaveTodaysTargetNumberOfItems(knowledgeBaseId);
};

async function copyLegacyStreakHistory(options: Options): Promise<void> {
  const credited = UserDataStore.dailyDontBreakTheChainNestedLegacyUserLevel.getNestedDict() ?? {};
  await creditDays(
    Object.keys(credited).filter((day) => credited[day]?.v === true),
    options,
  );
  const scores = UserDataStore.scoreCountsPerDayLegacyUserLevel.getNestedDict() ?? {};
  for (const [day, { v: legacy }] of Object.entries(scores)) {
    if (!legacy) continue;
    // Compares score by score. Old counts of 4 and 3 against a present 6 and none give 6 and 3, so
    // no count ever shrinks.
    const withLarger = (counts: Record<string, number> = {}) => {
      const larger = Object.entries(legacy).filter(([score, count]) => count > (counts[score] ?? 0));
      return { ...counts, ...Object.fromEntries(larger) };
    };
    await goalSettings.scoreCountsPerDay.setNested(day, withLarger, { ...options, ...NOT_FOR_UNDO });
  }
}
