/*
 * Pins the learning-day arithmetic to a zone whose clocks change, since all of it runs in local
 * time.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { daysUntilCalendarDay, endOfLearningDay, learningDayBucket } from "./learning_days.ts";

let timeZone: string | undefined;
beforeAll(() => {
  timeZone = process.env.TZ;
  process.env.TZ = "Europe/Berlin";
});
afterAll(() => {
  process.env.TZ = timeZone;
});

// On 29 March 04:30 less four on the clock is 00:30, still Sunday; four elapsed hours less would
// be Saturday 23:30.
test.each([
  ["after midnight it is still the evening before", "2026-12-22T02:30", 4, "Mon Dec 21 2026", "2026-12-22T04:00"],
  ["the first moment of a day", "2026-12-22T04:00", 4, "Tue Dec 22 2026", "2026-12-23T04:00"],
  ["the night in which the clocks go forward", "2026-03-29T04:30", 4, "Sun Mar 29 2026", "2026-03-30T04:00"],
  ["that night, with days that begin as they do", "2026-03-28T12:00", 3, "Sat Mar 28 2026", "2026-03-29T03:00"],
  ["the night in which they go back", "2026-10-25T03:30", 4, "Sat Oct 24 2026", "2026-10-25T04:00"],
  ["days that begin at midnight", "2026-12-22T00:00", 0, "Tue Dec 22 2026", "2026-12-23T00:00"],
])("%s", (_, time, startHour, bucket, nextStart) => {
  // Without an offset the text is read as local time, so it is parsed here, after `beforeAll` has
  // set the zone.
  const date = new Date(time);
  expect(learningDayBucket(date, startHour)).toBe(bucket);
  expect(endOfLearningDay(date, startHour).getTime() + 1).toBe(new Date(nextStart).getTime());
});

test.each([
  ["2026-03-30", 2],
  ["2026-03-28", 0],
  ["2026-03-27", -1],
])("from the night before 29 March to %s", (day, days) => {
  // 01:00 still belongs to 28 March. To the 30th it is 47 hours, which round to 2 days.
  expect(daysUntilCalendarDay(new Date(`${day}T12:00`), new Date("2026-03-29T01:00"), 4)).toBe(days);
});
