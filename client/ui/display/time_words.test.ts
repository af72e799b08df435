/*
 * Checks the wording of relative times and durations, with a fixed "now" so that the machine's
 * clock plays no part.
 */
import { expect, test } from "vitest";
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { durationWords, relativeWords } from "./time_words.ts";

// A Wednesday.
const now = new Date(2027, 2, 3, 7).getTime();

// The first case lies 35 hours back: one full day by the clock, but two dates on the calendar.
test.each([
  [new Date(2027, 2, 1, 20), "2 days ago"],
  [new Date(2027, 2, 2, 6), "yesterday"],
  [new Date(2027, 2, 4, 22), "tomorrow"],
  [new Date(2027, 2, 3, 6), "1 hour ago"],
  [new Date(2027, 2, 3, 7), "now"],
  [new Date(2026, 2, 1), "1 year ago"],
])("%s is %s", (time, words) => {
  expect(relativeWords(time.getTime(), now)).toBe(words);
});

test.each([
  [60, "1 hour"],
  [89, "1.5 hours"],
  [59.4, "59 minutes"],
  [2.4 * 24 * 60, "2 days"],
])("%s minutes are %s", (minutes, words) => {
  expect(durationWords(minutes * ONE_MINUTE_MS)).toBe(words);
});
