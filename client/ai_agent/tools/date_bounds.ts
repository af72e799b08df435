/**
 * One end of a range of days, in milliseconds. Only what begins with a whole year is read as a date: browsers read "5 may" as a day
 * of the year 2001.
 */
export async function parseDateBound(
  given: string,
  side: "start" | "end",
  now = new Date(),
): Promise<number | undefined> {
  const text = given.trim();
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text) ?? [];
  if (year) return boundOfDay(new Date(Number(year), Number(month) - 1, Number(day)), side);
  if (/^\d{4}-/.test(text)) {
    const time = Date.parse(text);
    return Number.isNaN(time) ? undefined : time;
  }
  const { parseDate } = await import("chrono-node");
  const date = parseDate(text, now);
  if (!date) return undefined;
  // Notes are of the past: a day without a year is the last one that has been.
  if (date > now && !/\d{4}|tomorrow|next|today/i.test(text)) date.setFullYear(date.getFullYear() - 1);
  return boundOfDay(date, side);
}

function boundOfDay(date: Date, side: "start" | "end"): number {
  return side === "start" ? date.setHours(0, 0, 0, 0) : date.setHours(23, 59, 59, 999);
}
