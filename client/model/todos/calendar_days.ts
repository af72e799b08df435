import { getInterfaceLocale } from "#client/runtime/translate.ts";

/**
 * Calendar days as notes store them: "2026-03-09". Such texts can be compared, and mean the same day in every time zone.
 * As dates they are local midnights.
 */

export function toDayText(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${String(date.getFullYear()).padStart(4, "0")}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

/** Nothing for a text that is no such day. */
export function parseDayText(text: string | null | undefined): Date | undefined {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text?.trim() ?? "") ?? [];
  if (!year) return undefined;
  const date = new Date(Number(year), Number(month) - 1, Number(day));
  return toDayText(date) === text!.trim() ? date : undefined;
}

export function addDays(date: Date, days: number): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
}

/** Days have 23 or 25 hours when the clocks change. */
export function daysBetween(from: Date, to: Date): number {
  return Math.round((startOfDay(to).getTime() - startOfDay(from).getTime()) / 86_400_000);
}

export function startOfDay(date: Date): Date {
  return addDays(date, 0);
}

/** "09:00", as notes store it, in the way of the reader's language: "9 AM". What is no such time stays as it is. */
export function formatWallTime(time: string): string {
  const [, hour, minute] = /^(\d{1,2}):(\d\d)/.exec(time) ?? [];
  if (!hour) return time;
  const language = getInterfaceLocale();
  const isFullHour = minute === "00" && new Intl.DateTimeFormat(language, { hour: "numeric" }).resolvedOptions().hour12;
  const parts = { hour: "numeric", minute: isFullHour ? undefined : "2-digit" } as const;
  return new Intl.DateTimeFormat(language, parts).format(new Date(2000, 0, 1, Number(hour), Number(minute)));
}
