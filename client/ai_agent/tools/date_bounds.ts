import { daysBetween, toDayText } from "#client/model/todos/calendar_days.ts";
import { type DayReading, readDay } from "#client/model/todos/read_day.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getDateFormat } from "#client/settings/date_format.ts";

/**
 * One end of a range of days, in milliseconds. Only what begins with a whole year is read as a date: browsers read "5 may" as a day
 * of the year 2001. Of other days the last one is meant, unless `meant` says otherwise: notes are of the past.
 */
export async function parseDateBound(
  given: string,
  side: "start" | "end",
  now = new Date(),
  meant: DayReading["meant"] = "past",
): Promise<number | undefined> {
  const text = given.trim();
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text) ?? [];
  if (year) return boundOfDay(new Date(Number(year), Number(month) - 1, Number(day)), side);
  if (/^\d{4}-/.test(text)) {
    const time = Date.parse(text);
    return Number.isNaN(time) ? undefined : time;
  }
  const reading = readingOf(meant, now);
  const date = readDay(text, reading) ?? (await import("#client/model/todos/read_phrase.ts")).readPhrase(text, reading);
  return date && boundOfDay(date, side);
}

/** For a model, which alone knows whether somebody plans or looks back: "Friday, 2026-03-13. The last Friday was 2026-03-06." */
export function describeDayTaken(given: string, day: Date, now: Date): string {
  const weekday = new Intl.DateTimeFormat("en", { weekday: "long" }).format(day);
  const taken = `${weekday}, ${toDayText(day)}`;
  const before = readDay(given, readingOf("past", now));
  const isWeekday = before !== undefined && daysBetween(before, day) === 7;
  return isWeekday ? `${taken}. The last ${weekday} was ${toDayText(before)}.` : taken;
}

const readingOf = (meant: DayReading["meant"], today: Date) => ({
  meant,
  today,
  format: Tracker.nonreactive(getDateFormat),
});

function boundOfDay(date: Date, side: "start" | "end"): number {
  return side === "start" ? date.setHours(0, 0, 0, 0) : date.setHours(23, 59, 59, 999);
}
