/*
 * Checks when `estimateTodaysGoal` reports an exam as out of range although no card is due, so
 * that only the cards without an answer matter.
 */
import { expect, test } from "vitest";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { estimateTodaysGoal } from "./todays_exam_goal.ts";

// `reviewStartDay` leaves 12, 1 and 1 days for first answers. If all of those are study days, that
// is 7.5, 90 and 30 cards a day against a maximum of 50, so only the second case is behind.
test.each([
  ["at first", { daysLeft: 14, unanswered: 90 }, false],
  ["when all were put off", { daysLeft: 3, unanswered: 90 }, true],
  ["when most of them are known", { daysLeft: 3, unanswered: 30 }, false],
])("an exam with new cards is behind: %s", (_, { daysLeft, unanswered }, isBehind) => {
  const now = Date.now();
  const examDate = new Date(now + daysLeft * ONE_DAY_MS);
  const config = normalizeExamConfig({ dailyGoalRangeMin: 34, dailyGoalRangeMax: 50 }, examDate);
  // One zero for each time asked about, because the estimate reads `due` by position.
  const forecast = (dueBy: readonly number[]) => ({ due: dueBy.map(() => 0), stale: [0], unanswered });
  const goal = estimateTodaysGoal({
    config,
    now,
    dayStartsAt: 4,
    reviewStartDay: daysLeft - 2,
    practiced: 0,
    forecast,
  });
  expect(goal.isOutOfRange).toBe(isBehind);
  // Holds for the exam that is behind as well: the need may exceed the range, but the goal shown
  // for today may not.
  expect(goal.smoothedTodaysGoal).toBeLessThanOrEqual(50);
});
