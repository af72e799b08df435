/*
 * Checks when a person may be asked for notifications, with the present passed in as a fixed
 * number so that no clock is involved.
 */
import { expect, test } from "vitest";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { mayAskForNotifications } from "./significant_events.ts";

const now = 1000 * ONE_DAY_MS;
/**
 * Give the oldest first, since the last entry is taken as the latest request.
 */
const daysAgo = (...days: number[]) => days.map((each) => now - each * ONE_DAY_MS);

test.each([
  ["somebody who has just begun", 2, { EMPTIED_QUEUE: 1 }, [], false],
  ["somebody who only looks around", 9, { VISITED_QUEUE: 9 }, [], false],
  ["somebody who has practised", 3, { EMPTIED_QUEUE: 1 }, [], true],
  ["the same a few hours later", 3, { EMPTIED_QUEUE: 1 }, daysAgo(0.5), false],
  ["the same on the next day", 3, { EMPTIED_QUEUE: 1 }, daysAgo(1), true],
  ["somebody asked for the third time two days ago", 9, { HIT_DAILY_TARGET: 4 }, daysAgo(9, 5, 2), false],
  ["somebody asked very often", 99, { HIT_DAILY_TARGET: 4 }, daysAgo(...Array(12).fill(50), 34), true],
])("%s", (_, sessions, counts, requestTimes, isAsked) => {
  // In the last row, 13 requests run past the eight delays, so 34 days holds, and exactly 34
  // suffice.
  expect(mayAskForNotifications({ sessions, counts, requestTimes }, now)).toBe(isAsked);
});
