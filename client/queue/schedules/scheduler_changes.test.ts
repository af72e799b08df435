/*
 * Checks the rules for changing a scheduler without any screen: when growing intervals count as
 * too large, how typed weights and steps are read, and what schedule a new card gets. The schedule
 * tests fix the present moment and pass it to both the schedule and its intervals, so the results
 * don't depend on the clock.
 */
import { expect, test } from "vitest";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { areTooLarge, intervalsOf, parseSteps, parseWeights, upcomingSchedule } from "./scheduler_changes.ts";

const days = (...intervals: number[]) => intervals.map((interval) => interval * ONE_DAY_MS);

test("intervals are too large when one is long and more than ten times the one before", () => {
  // The first case grows twentyfold and passes 180 days, so both limits are broken. The others
  // break at most one: 30 to 200 is less than sevenfold, 150 is under 180 days, and 401 hardly
  // grows.
  const cases: [number[], boolean][] = [
    [days(10, 200), true],
    [days(30, 200), false],
    [days(1, 150), false],
    [days(400, 401), false],
  ];
  for (const [intervals, expected] of cases) expect(areTooLarge(intervals), String(intervals)).toBe(expected);
});

test("weights are a list of 21 numbers, cut to three decimals, or nothing", () => {
  const list = (weights: number[]) => `[${weights.join(", ")}]`;
  const weights = Array.from({ length: 21 }, (_, index) => index);
  // The decimals are cut, not rounded up: 0.40729 becomes 407.29, then 407, then 0.407.
  expect(parseWeights(` ${list([0.40729, ...weights.slice(1)])} `)).toEqual({ weights: [0.407, ...weights.slice(1)] });
  expect(parseWeights("  ")).toEqual({ weights: null });
  const errors: [string, string][] = [
    ["1, 2", "[square brackets]"],
    ["[ ]", "only comma-separated"],
    ["[1,,2]", "only comma-separated"],
    ["[1, 2]", "exactly 21 numbers (got 2)"],
  ];
  for (const [text, error] of errors) expect(parseWeights(text)).toEqual({ error: expect.stringContaining(error) });
  expect([parseSteps("0.01, 1"), parseSteps(" "), parseSteps("1, x"), parseSteps("0")]).toEqual([
    [0.01, 1],
    [],
    undefined,
    undefined,
  ]);
});

test("the preview follows a card that is always known, and refuses parameters that give no schedule", () => {
  const now = Date.UTC(2026, 0, 5, 12);
  const intervals = intervalsOf(upcomingSchedule({ schedulerType: "sm2" }, now), now);
  expect(intervals.length).toBe(11);
  // In minutes: ten minutes, one day, then two and a half days.
  expect(intervals.slice(0, 3).map((interval) => Math.round(interval / 60_000))).toEqual([10, 1440, 3600]);
  const [forgotten] = upcomingSchedule({ schedulerType: "sm2" }, now, RepetitionScore.AGAIN);
  expect(forgotten! - now).toBe(60_000);
  expect(() => upcomingSchedule({ schedulerType: "fsrs", targetRetention: 1.5 }, now)).toThrow("between 0 and 1");
  expect(() => upcomingSchedule({ schedulerType: "fsrs", maxDays: 0 }, now)).toThrow();
});
