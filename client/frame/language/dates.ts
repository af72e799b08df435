/*
 * Puts times, days and durations into words of the interface language, by way of Intl. The
 * language is looked up at each call, so a change of language shows with the next one. Calendar
 * days are those of the local time zone.
 */
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { getInterfaceLanguageCode, translate } from "#client/runtime/translate.ts";
import { platformLanguageCode } from "./interface_languages.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** When something was last written, as people say it: "Edited 2 minutes ago", "Yesterday", "Monday", "12 December". */
export function editedWhen(time: number, now = currentTimeMs()): string {
  const language = platformLanguageCode(getInterfaceLanguageCode());
  const ago = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
  // A time ahead of the clock counts as now, and gives "Edited just now".
  const passed = Math.max(0, now - time);
  const days = daysBetween(time, now);
  if (passed < MINUTE_MS) return translate("Edited just now");
  // Comes before the calendar is asked: 23:50 seen at 00:10 is "20 minutes ago", though the day
  // has changed. But 23:00 seen at 01:00 is past the hour and one calendar day back, so it becomes
  // "Yesterday".
  if (passed < HOUR_MS) return edited(ago.format(-Math.floor(passed / MINUTE_MS), "minute"));
  if (days <= 0) return edited(ago.format(-Math.floor(passed / HOUR_MS), "hour"));
  if (days === 1) return withCapital(ago.format(-1, "day"));
  // Six days ago still has a weekday of its own; after seven it would be the name of today, so the
  // date takes over.
  const parts: Intl.DateTimeFormatOptions =
    days < 7
      ? { weekday: "long" }
      : { day: "numeric", month: "long", year: isSameYear(time, now) ? undefined : "numeric" };
  return withCapital(new Intl.DateTimeFormat(language, parts).format(time));
}

function edited(when: string): string {
  return translate("Edited {{when}}", { when });
}

/** Days as the calendar counts them: yesterday is one day ago, even if it was ten minutes. */
function daysBetween(time: number, now: number): number {
  // Rounded because a day on which the clocks change has 23 or 25 hours: 23 / 24 is about 0.96 and
  // must count as 1.
  return Math.round((new Date(now).setHours(0, 0, 0, 0) - new Date(time).setHours(0, 0, 0, 0)) / DAY_MS);
}

function isSameYear(one: number, other: number): boolean {
  return new Date(one).getFullYear() === new Date(other).getFullYear();
}

function withCapital(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** In the largest unit that fits: "13 hours", "2 days". */
export function durationInWords(milliseconds: number): string {
  const units = [
    ["day", DAY_MS],
    ["hour", HOUR_MS],
    ["minute", MINUTE_MS],
  ] as const;
  // Relies on the units running from large to small. Less than a minute fits none and falls back
  // to minutes, so 20 seconds become "0 minutes". The amount is rounded, not cut: 90 minutes are
  // 1.5 hours and read "2 hours".
  const [unit, size] = units.find(([, each]) => milliseconds >= each) ?? units[2];
  const language = platformLanguageCode(getInterfaceLanguageCode());
  return new Intl.NumberFormat(language, { style: "unit", unit, unitDisplay: "long" }).format(
    Math.round(milliseconds / size),
  );
}

export function dateAndTime(time: number | undefined): string {
  // Zero counts as no time, just like undefined.
  if (!time) return "";
  const language = platformLanguageCode(getInterfaceLanguageCode());
  return new Intl.DateTimeFormat(language, { dateStyle: "long", timeStyle: "short" }).format(time);
}

export function dayWithYear(date: Date): string {
  return new Intl.DateTimeFormat(platformLanguageCode(getInterfaceLanguageCode()), { dateStyle: "medium" }).format(
    date,
  );
}
