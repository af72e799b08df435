import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";

/**
 * A learning day begins some hours after midnight: practice at two at night belongs to the evening before. Everything is
 * in local time. The hours are taken off the clock's fields, not off the elapsed time: otherwise the days on which the
 * clocks change would begin an hour early or late.
 */

/** Midnight of the calendar day that the learning day is named after. */
export function startOfLearningDay(date: number | Date, startHour: number): Date {
  const start = new Date(date);
  start.setHours(start.getHours() - startHour);
  start.setHours(0, 0, 0, 0);
  return start;
}

/** The last millisecond of the learning day. */
export function endOfLearningDay(date: number | Date, startHour: number): Date {
  const next = startOfLearningDay(date, startHour);
  // Not the last millisecond itself: where the clocks go forward, it may stand in the hour that is left out.
  next.setHours(24 + startHour);
  return new Date(next.getTime() - 1);
}

/**
 * Names the learning day, such as "Mon Dec 21 2026". Counters and goals are stored and synchronised under this text, so it
 * is never a localised one.
 */
export function learningDayBucket(date: number | Date, startHour: number): string {
  return startOfLearningDay(date, startHour).toDateString();
}

/** From the learning day of a moment to a calendar day: 0 for the same, negative for a past one. */
export function daysUntilCalendarDay(day: number | Date, from: number | Date, startHour: number): number {
  const midnight = new Date(day).setHours(0, 0, 0, 0);
  return Math.round((midnight - startOfLearningDay(from, startHour).getTime()) / ONE_DAY_MS);
}
