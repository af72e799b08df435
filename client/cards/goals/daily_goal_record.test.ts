/*
 * Checks the pure goal arithmetic on plain records, with no settings or clock involved. One shared
 * record, whose three parts add up to its total of 20, runs through the progress and left-exam
 * cases, while the device cases build stored entries with real day keys.
 */
import { expect, test } from "vitest";
import {
  computeDailyGoalProgress,
  type DailyGoalRecord,
  goalWithoutExams,
  pickDailyGoalRecordsByDateBucket,
} from "./daily_goal_record.ts";
import { makeNestedCounterKey } from "./day_keys.ts";

const record: DailyGoalRecord = { totalGoal: 20, examGoalsByExamId: { X: 10 }, activeGoal: 5, nonActiveGoal: 5 };

// In the first row the exam takes 10 of 12 answers and the remaining 2 go to active. In the
// second, 3 were practised and 7 are credited.
test.each([
  [
    "more than the exam's part goes to the other parts",
    record,
    { X: 12 },
    12,
    [],
    { X: 10, active: 2, other: 0 },
    12,
    0,
  ],
  ["an exam that is done counts in full", record, { X: 3 }, 3, ["X"], { X: 10, active: 0, other: 0 }, 10, 7],
  ["a record without parts", { totalGoal: 30 }, {}, 45, [], {}, 30, 0],
] as [string, DailyGoalRecord, Record<string, number>, number, string[], object, number, number][])(
  "%s",
  (_, goal, scopes, practiced, satisfied, perScope, progress, satisfiedExamCredit) => {
    const result = computeDailyGoalProgress(goal, scopes, practiced, new Set(satisfied));
    expect(result).toEqual({ perScope, progress, totalGoal: goal.totalGoal, satisfiedExamCredit });
  },
);

// Zero never beats a positive goal, whichever device comes first.
test.each([
  [[40, 25], 25],
  [[0, 25], 25],
  [[25, 0], 25],
  [[0, 0], 0],
])("devices with the goals %j agree on %d", (goals, chosen) => {
  const day = "Mon Jan 05 2026";
  const entries = Object.fromEntries(
    goals.map((totalGoal, device) => [makeNestedCounterKey(day, `${device}`), { v: { totalGoal } }]),
  );
  // Its goal of 1 would win if days were mixed; "junk" has no separator and is skipped.
  const ofOtherDay = { [makeNestedCounterKey("Sun Jan 04 2026", "0")]: { v: { totalGoal: 1 } } };
  const records = pickDailyGoalRecordsByDateBucket({ ...ofOtherDay, ...entries, junk: { v: record } });
  expect(records.get(day)?.totalGoal).toBe(chosen);
});

test("an exam that is left for the day takes its part of the goal along, and what was answered for it fills the others", () => {
  const goal = goalWithoutExams({ ...record, streakGoal: 12 }, new Set(["X"]));
  expect([goal.totalGoal, goal.streakGoal]).toEqual([10, 10]);
  // X has no part any more, so all 6 answers fill active with 5 and other with 1.
  expect(computeDailyGoalProgress(goal, { X: 2, active: 4 }, 6)).toMatchObject({ progress: 6, totalGoal: 10 });
});
