/*
 * Checks the streak rules on fixed dates, so that the results don't depend on the day of the run.
 * Some cases give StreakDays credited days alone; one adds answers and goals, and compares its
 * verdict on a day with that of the history. Milestones and rewards are tested as plain functions
 * of their arguments.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { makeNestedCounterKey } from "../goals/day_keys.ts";
import { buildLearningHistoryDays } from "./learning_history.ts";
import { advanceRunStreak, nextStreakRewardMilestone, streakRewardOf } from "./milestones.ts";
import { StreakDays } from "./streak_state.ts";

/** Days before 31 January 2026. */
const day = (daysAgo: number) => {
  const date = new Date(2026, 0, 31);
  date.setDate(date.getDate() - daysAgo);
  return date.toDateString();
};
const today = day(0);

/** A character for each day up to today: "x" counts for the streak. */
function streakOf(days: string) {
  const credited = [...days].flatMap((mark, index) => (mark === "x" ? [day(days.length - 1 - index)] : []));
  const creditedDays = Object.fromEntries(credited.map((each) => [each, { v: true }]));
  // Nothing was answered on these days, so the goal of 30 is never reached and only the credits
  // count.
  return new StreakDays({ creditedDays }, 30).streakUntil(today);
}

// Each row ends with the run's length and the freezes left. In "xxxxxx-x" the sixth day earns a
// freeze, the gap spends it without adding a day, and today makes 7. A second gap finds none left,
// and the run starts again at 1.
test.each([
  ["today breaks nothing while it is open", "xxx-", 3, 0],
  ["yesterday does", "xxx-x", 1, 0],
  ["six days earn a freeze, which saves one missed day", "xxxxxx-x", 7, 0],
  ["but not two", "xxxxxx--x", 1, 0],
  ["no more than two are held", "x".repeat(30), 30, 2],
  ["a day that nobody began", "-", 0, 0],
])("%s", (_, days, streakDays, remaining) => {
  expect(streakOf(days)).toMatchObject({ streakDays, remaining });
});

test("the next day counts already, and today is still open: nothing is broken", () => {
  // -1 is tomorrow: its credit extends the walk by a day, and today, though not credited, is
  // passed over, so 2 + 1 = 3.
  const creditedDays = Object.fromEntries([2, 1, -1].map((daysAgo) => [day(daysAgo), { v: true }]));
  expect(new StreakDays({ creditedDays }, 30).streakUntil(today)).toMatchObject({
    streakDays: 3,
    longestStreakDays: 3,
  });
});

test("where the clocks go forward at midnight, the days after it still count up to today", () => {
  // Here 6 September has no midnight, so the walk goes on at 01:00. An end at midnight of the 7th
  // would miss that day and give 2.
  vi.stubEnv("TZ", "America/Santiago");
  onTestFinished(() => void vi.unstubAllEnvs());
  const days = ["Sat Sep 05 2026", "Sun Sep 06 2026", "Mon Sep 07 2026"];
  const creditedDays = Object.fromEntries(days.map((each) => [each, { v: true }]));
  expect(new StreakDays({ creditedDays }, 30).streakUntil(days[2]!).streakDays).toBe(3);
});

test("a day counts when enough was practised, by its own goal or the usual one", () => {
  const counts = { 0: 10, 1: 8, 2: 30, 3: 29 };
  const entries = Object.entries(counts).map(([ago, v]) => [makeNestedCounterKey(day(Number(ago)), "device"), { v }]);
  const goals = { [makeNestedCounterKey(day(1), "legacy")]: { v: { totalGoal: 8, streakGoal: 8 } } };
  const chainInfo = {
    actions: Object.fromEntries(entries),
    goals,
    needToLearnCardsLearned: { [makeNestedCounterKey(day(1), "device")]: { v: 4 } },
  };
  const days = new StreakDays(chainInfo, 30);
  expect([0, 1, 2, 3].map((ago) => days.isStreakDay(day(ago)))).toEqual([false, true, true, false]);
  // Cards that were learnt for the first time don't count for the goal, only in the history.
  expect(days.isDailyGoalMet(day(1))).toBe(false);
  // The history takes all 8 answers of yesterday, whereas isDailyGoalMet sees 8 - 4 = 4.
  const history = buildLearningHistoryDays({ endDateString: today, days: 3, chainInfo, today });
  expect(history.map(({ count, metDailyGoal }) => [count, metDailyGoal])).toEqual([
    [30, true],
    [8, true],
    [10, false],
  ]);
});

// A milestone just reached gives the one after it. Beyond 1000, 1001 / 365 rounds up to 3, and 3 *
// 365 = 1095.
test.each([
  [0, 7],
  [7, 30],
  [999, 1000],
  [1000, 1095],
])("after %d days the next celebration is at %d", (days, next) => {
  expect(nextStreakRewardMilestone(days)).toBe(next);
});

// With a step of 3 the run jumps from 49 to 52 and still reports the 50 it passed.
test.each([
  [3, true, 1, { streak: 4 }],
  [14, true, 1, { streak: 15, milestone: 15 }],
  [15, true, 1, { streak: 16 }],
  [49, true, 3, { streak: 52, milestone: 50 }],
  [14, false, 1, { streak: 0 }],
])("a run of %i right answers, then %s", (previous, isSuccess, step, run) => {
  expect(advanceRunStreak(previous, isSuccess, step)).toEqual(run);
});

test.for([
  [{ streakDays: 1 }, "first_day"],
  [{ streakDays: 6 }, "continued"],
  [{ streakDays: 6, isDailyGoalMet: true }, "daily_goal"],
  [{ streakDays: 6, isDailyGoalMet: true, wasSavedYesterday: true }, "saved_by_freeze"],
  [{ streakDays: 7, isDailyGoalMet: true, wasSavedYesterday: true }, "milestone"],
] as const)("of %o the rarest is rewarded: %s", ([today, reward]) => {
  // The row is spread last, so that its own flags replace the false ones.
  expect(streakRewardOf({ isDailyGoalMet: false, wasSavedYesterday: false, ...today })).toBe(reward);
});
