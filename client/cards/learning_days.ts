import { reactOnNewDay } from "#client/model/daily/day_clock.ts";
import {
  daysUntilCalendarDay,
  endOfLearningDay,
  learningDayBucket,
  startOfLearningDay,
} from "#client/records/learning_days.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getLearnAheadLimitMs, getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";

/**
 * The rules of `client/records/learning_days.ts` with the hour that the user has chosen for a knowledge base, the one on
 * screen when none is given. Whatever the heavy worker runs gives it. All are reactive.
 */

type Time = number | Date;

/** The name of the learning day under which counters and goals are kept. Take it once for a whole computation. */
export function getDateBucket(date: Time = today(), owner?: KnowledgeBaseId): string {
  return learningDayBucket(date, getNextDayStartsAtHour(owner));
}

/** Midnight of the calendar day, not the moment at which the learning day begins. */
export function getStartOfDay(date: Time = today(), owner?: KnowledgeBaseId): Date {
  return startOfLearningDay(date, getNextDayStartsAtHour(owner));
}

/** The last millisecond of the learning day. */
export function getEndOfDay(date: Time = today(), owner?: KnowledgeBaseId): Date {
  return endOfLearningDay(date, getNextDayStartsAtHour(owner));
}

export function getNextDayStart(date: Time = today()): Date {
  return new Date(getEndOfDay(date).getTime() + 1);
}

/** The moment at which the learning day of that calendar day begins. */
export function atNextDayStartHour(date: Time, owner?: KnowledgeBaseId): Date {
  const start = new Date(date);
  start.setHours(getNextDayStartsAtHour(owner), 0, 0, 0);
  return start;
}

/** From today's learning day to a calendar day: negative for a past one. */
export function getDaysFromToday(date: Time, reference: Time = today(), owner?: KnowledgeBaseId): number {
  return daysUntilCalendarDay(date, reference, getNextDayStartsAtHour(owner));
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
