/*
 * Checks the wording on both sides of each limit: today, yesterday, under a week, and a week or
 * more.
 */
import { expect, test } from "vitest";
import { formatRelativeDayTime } from "./relative_day_time.ts";

/**
 * Months count from zero, so this is 27 January, 2pm local time.
 */
const now = new Date(2026, 0, 27, 14);
test.each([
  ["later today", new Date(2026, 0, 27, 15, 5), "Today 3:05pm"],
  ["tomorrow", new Date(2026, 0, 28), "Today 12am"],
  ["the last minute of yesterday", new Date(2026, 0, 26, 23, 59), "Yesterday 11:59pm"],
  ["six days ago", new Date(2026, 0, 21, 12), "Wednesday 12pm (6 days ago)"],
  ["seven days ago", new Date(2026, 0, 20, 23), "Jan 20, 2026 11pm (7 days ago)"],
])("%s", (_, time, expected) => expect(formatRelativeDayTime(time, now)).toBe(expected));
