/*
 * Turns a span of milliseconds into a localised count with one unit, which grows from minutes to
 * years with the span; the short form is cut down from the long one.
 */
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";

const DAYS_PER_MONTH = 365.2425 / 12;

/** How long it is until a card comes back, such as "3 days". */
export function formatIntervalDuration(milliseconds: number): string {
  const minutes = Math.round(milliseconds / ONE_MINUTE_MS);
  // Less than half a minute, or a time already past, rounds to zero or below.
  if (minutes <= 0) return translate("immediately");
  const [count, unit] = countAndUnit(milliseconds, minutes);
  return `${count.toLocaleString(getInterfaceLocale())} ${translate(count === 1 ? unit : `${unit}s`)}`;
}

/** The same in the little space of a grading button: "10 min", "3 h", "4 days". */
export function shortIntervalText(milliseconds: number): string {
  // "hours" must be replaced before "hour", or it would end as "hs".
  return formatIntervalDuration(milliseconds).replace("mins", "min").replace("hours", "h").replace("hour", "h");
}

function countAndUnit(milliseconds: number, minutes: number): [number, string] {
  if (minutes < 60) return [minutes, "min"];
  const hours = milliseconds / ONE_HOUR_MS;
  // 36 hours stay hours, while 50 hours are 2.08 days and read "2 days".
  if (hours < 50) return [Math.round(hours), "hour"];
  const days = milliseconds / ONE_DAY_MS;
  if (days < 30) return [Math.round(days), "day"];
  const months = days / DAYS_PER_MONTH;
  if (months < 12) return [roundToTenth(months), "month"];
  return [roundToTenth(months / 12), "year"];
}

const roundToTenth = (value: number): number => Math.round(value * 10) / 10;
