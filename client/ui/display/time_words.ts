import { daysBetween } from "#client/model/todos/calendar_days.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";

const units = [
  ["year", 365.2425 * ONE_DAY_MS],
  ["month", (365.2425 / 12) * ONE_DAY_MS],
  ["day", ONE_DAY_MS],
  ["hour", ONE_HOUR_MS],
  ["minute", ONE_MINUTE_MS],
  ["second", 1000],
] as const;
const unitOf = (milliseconds: number) => units.find(([, size]) => Math.abs(milliseconds) >= size) ?? units.at(-1)!;

/** In the largest unit that fits: "1.5 hours", "2 days". */
export function durationWords(milliseconds: number): string {
  const [unit, size] = unitOf(milliseconds);
  const maximumFractionDigits = unit === "hour" ? 1 : 0;
  const parts = { style: "unit", unit, unitDisplay: "long", maximumFractionDigits } as const;
  return new Intl.NumberFormat(getInterfaceLocale(), parts).format(milliseconds / size);
}

/** A list says it of each of its rows, and making one takes longer than all that it is asked. */
const relativeFormats = new LazyKeyedMap(
  (language: string) => new Intl.RelativeTimeFormat(language, { numeric: "auto" }),
);

/** "1 year ago", where the others say "last year". */
const countingFormats = new LazyKeyedMap((language: string) => new Intl.RelativeTimeFormat(language));

/** "in 3 days", "2 hours ago". Days are those of the calendar: 35 hours ago may be yesterday or the day before. */
export function relativeWords(time: number, now = currentTimeMs()): string {
  const [unit, size] = unitOf(time - now);
  const count = unit === "day" ? daysBetween(new Date(now), new Date(time)) : Math.round((time - now) / size);
  const formats = unit === "day" || unit === "second" ? relativeFormats : countingFormats;
  return formats.get(getInterfaceLocale()).format(count, unit);
}

/** "Mar 9, 2026". */
export const dateWords = (time: number | Date): string =>
  new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "medium" }).format(time);

/** When something was last written, as people say it: "Edited 2 minutes ago", "Yesterday", "Monday", "12 December". */
export function editedWhen(time: number, now = currentTimeMs()): string {
  const language = getInterfaceLocale();
  const ago = relativeFormats.get(language);
  const passed = Math.max(0, now - time);
  const days = daysBetween(new Date(time), new Date(now));
  if (passed < ONE_MINUTE_MS) return translate("Edited just now");
  if (passed < ONE_HOUR_MS) return edited(ago.format(-Math.floor(passed / ONE_MINUTE_MS), "minute"));
  if (days <= 0) return edited(ago.format(-Math.floor(passed / ONE_HOUR_MS), "hour"));
  if (days === 1) return withCapital(ago.format(-1, "day"));
  const parts: Intl.DateTimeFormatOptions =
    days < 7
      ? { weekday: "long" }
      : { day: "numeric", month: "long", year: isSameYear(time, now) ? undefined : "numeric" };
  return withCapital(new Intl.DateTimeFormat(language, parts).format(time));
}

function edited(when: string): string {
  return translate("Edited {{when}}", { when });
}

function isSameYear(one: number, other: number): boolean {
  return new Date(one).getFullYear() === new Date(other).getFullYear();
}

function withCapital(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

export function dateAndTime(time: number | undefined): string {
  if (!time) return "";
  return new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "long", timeStyle: "short" }).format(time);
}

/** "Yesterday", "Today", "Tomorrow", else "Mar 9", with the year where it is another one. */
export function dayNear(date: Date, today: Date): string {
  const days = daysBetween(today, date);
  const language = getInterfaceLocale();
  if (Math.abs(days) <= 1) {
    return withCapital(new Intl.RelativeTimeFormat(language, { numeric: "auto" }).format(days, "day"));
  }
  if (date.getFullYear() !== today.getFullYear()) return dateWords(date);
  return new Intl.DateTimeFormat(language, { day: "numeric", month: "short" }).format(date);
}

/** Such as "Monday, March 9". */
export function weekdayAndDate(time: number): string {
  return new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "long", month: "long", day: "numeric" }).format(time);
}

/** Such as "March 9 at 12:01 PM". */
export function dayAndTime(time: number): string {
  const parts = { month: "long", day: "numeric", hour: "numeric", minute: "2-digit" } as const;
  return new Intl.DateTimeFormat(getInterfaceLocale(), parts).format(time);
}

export function timeOfDay(time: number): string {
  return new Intl.DateTimeFormat(getInterfaceLocale(), { timeStyle: "short" }).format(time);
}
