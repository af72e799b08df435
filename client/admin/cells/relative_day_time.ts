/*
 * Turns a time into words that depend on how many calendar days ago it was. The day count picks
 * the wording, and the time of day is added to each. Everything is read in the local time zone.
 */
import { translate } from "#client/runtime/translate.ts";

/** When something was, as people tell it: "Yesterday 3:05pm". */
export function formatRelativeDayTime(givenTime: number | Date, givenNow: number | Date = Date.now()): string {
  const [then, now] = [new Date(givenTime), new Date(givenNow)];
  // Counts changes of date, not spans of 24 hours: 11:59pm yesterday is one day ago even just
  // after midnight. A later date counts as 0.
  const daysAgo = Math.max(0, dayNumber(now) - dayNumber(then));
  const time = timeOfDay(then);
  if (daysAgo === 0) return translate("Today {{time}}", { time });
  if (daysAgo === 1) return translate("Yesterday {{time}}", { time });
  if (daysAgo < 7) {
    // From 2 to 6 days back a weekday is unambiguous; at 7 it would be today's own name.
    const weekday = then.toLocaleDateString("en", { weekday: "long" });
    return translate("{{weekday}} {{time}} ({{daysAgo, number}} days ago)", { weekday, time, daysAgo });
  }
  const date = then.toLocaleDateString("en", { month: "short", day: "numeric", year: "numeric" });
  return translate("{{date}} {{time}} ({{daysAgo, number}} days ago)", { date, time, daysAgo });
}

/** Days of the calendar: one of them may have 23 or 25 hours. */
const dayNumber = (date: Date) =>
  Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000);

function timeOfDay(date: Date): string {
  const minutes = date.getMinutes();
  // Hours 0 and 12 both leave 0, which becomes 12; 15 becomes 3.
  const hour = date.getHours() % 12 || 12;
  // Full hours go without minutes; others are padded, so five past three is "3:05".
  const time = minutes === 0 ? hour : `${hour}:${String(minutes).padStart(2, "0")}`;
  return `${time}${date.getHours() < 12 ? "am" : "pm"}`;
}
