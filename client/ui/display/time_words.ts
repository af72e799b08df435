import { ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from "#client/runtime/durations.ts";
import { getInterfaceLocale } from "#client/runtime/translate.ts";

const units = [
  ["year", 365.2425 * ONE_DAY_MS],
  ["month", (365.2425 / 12) * ONE_DAY_MS],
  ["day", ONE_DAY_MS],
  ["hour", ONE_HOUR_MS],
  ["minute", ONE_MINUTE_MS],
  ["second", 1000],
] as const;
const unitOf = (milliseconds: number) => units.find(([, size]) => Math.abs(milliseconds) >= size) ?? units.at(-1)!;

/** In the largest unit that fits: "13 hours", "2 days". */
export function durationWords(milliseconds: number): string {
  const [unit, size] = unitOf(milliseconds);
  const format = new Intl.NumberFormat(getInterfaceLocale(), { style: "unit", unit, unitDisplay: "long" });
  return format.format(Math.round(milliseconds / size));
}

/** "in 3 days", "2 hours ago". */
export function relativeWords(time: number, now = Date.now()): string {
  const [unit, size] = unitOf(time - now);
  return new Intl.RelativeTimeFormat(getInterfaceLocale(), { numeric: "auto" }).format(
    Math.round((time - now) / size),
    unit,
  );
}

/** With the year. */
export const dateWords = (time: number | Date): string =>
  new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "medium" }).format(time);
