/*
 * Checks the rounding and capping of the proposed GPA goal, which clock a locale gets, and the
 * conversion of hours in both directions.
 */
import { expect, test } from "vitest";
import { fromClock, is24HourClock, proposedGoal, toClock } from "./slide_rules.ts";

test.each([
  [3, 3.5],
  [3.3, 3.8],
  [4.8, 5],
  [5, 5],
])("after a GPA of %d the goal begins at %d", (current, goal) => expect(proposedGoal(current)).toBe(goal));

test.each([
  ["en-US", false],
  ["en-CA", false],
  ["es-MX", false],
  ["el-GR", false],
  ["zh-TW", false],
  ["de-DE", true],
  ["fr-FR", true],
  ["ja-JP", true],
])("in %s a clock has 24 hours: %s", (locale, is24Hour) => expect(is24HourClock(locale)).toBe(is24Hour));

// Twelve is the edge case: hour 0 shows as 12 AM and comes back as 12 % 12 + 0 = 0, while noon
// comes back as 0 + 12.
test.each([
  [0, 12, "AM"],
  [9, 9, "AM"],
  [12, 12, "PM"],
  [15, 3, "PM"],
] as const)("hour %i is %i %s, and the other way round", (hour, shown, period) => {
  expect(toClock(hour, false)).toEqual({ shown, period });
  expect(fromClock(shown, period)).toBe(hour);
  expect(fromClock(toClock(hour, true).shown)).toBe(hour);
});
