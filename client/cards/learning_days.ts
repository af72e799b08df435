import { reactOnNewDay } from "#client/model/daily/day_clock.ts";
import {
  daysUntilCalendarDay,
  endOfLearningDay,
  learningDayBucket,
  startOfLearningDay,
} from "#client/records/learning_days.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getLearnAheadLimitMs, getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";

/** The rules of `client/records/learning_days.ts` with the hour that the user has chosen. All are reactive. */

type Time = number | Date;

/** The name of the learning day under which counters and goals are kept. Take it once for a whole computation. */
export function getDateBucket(date: Time = today()): string {
  return learningDayBucket(date, getNextDayStartsAtHour());
}

/** Midnight of the calendar day, not the moment at which the learning day begins. */
export function getStartOfDay(date: Time = today()): Date {
  return startOfLearningDay(date, getNextDayStartsAtHour());
}

/** The last millisecond of the learning day. */
export function getEndOfDay(date: Time = today()): Date {
  return endOfLearningDay(date, getNextDayStartsAtHour());
}

export function getNextDayStart(date: Time = today()): Date {
  return new Date(getEndOfDay(date).getTime() + 1);
}

/** The moment at which the learning day of that calendar day begins. */
export function atNextDayStartHour(date: Time): Date {
  const start = new Date(date);
  start.setHours(getNextDayStartsAtHour(), 0, 0, 0);
  return start;
}

/** From today's learning day to a calendar day: negative for a past one. */
export function getDaysFromToday(date: Time, reference: Time = today()): number {
  return daysUntilCalendarDay(date, reference, getNextDayStartsAtHour());
}

/** Until when cards may be practised now, in seconds. */
export function getQueueCutoffSeconds(): number {
  return (currentTimeMs() + getLearnAheadLimitMs()) / 1000;
}

/** Who asks for the present day is told when it is over. */
function today(): number {
  reactOnNewDay();
  return currentTimeMs();
}
