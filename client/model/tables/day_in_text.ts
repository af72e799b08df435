import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { parseDayText } from "../todos/calendar_days.ts";

const MONTH = "(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\\.?";
const inWords = new RegExp(`^(?:\\d{1,2} ${MONTH} \\d{4}|${MONTH} \\d{1,2},? \\d{4})$`, "i");

/**
 * The day that a pasted text stands for, as this application or a spreadsheet writes it. Nothing for any other text: the
 * platform would read "Room 5" as a day in May. `titleFormat`: how daily documents are called.
 */
export async function dayInText(text: string, titleFormat: string): Promise<Date | undefined> {
  const trimmed = text.trim();
  const day = parseDayText(trimmed) ?? dayInNumbers(trimmed);
  if (day || !trimmed) return day;
  if (inWords.test(trimmed) || /^\d{4}-\d\d-\d\dT/.test(trimmed)) {
    const date = new Date(trimmed);
    if (!Number.isNaN(date.getTime())) return date;
  }
  const { dayOfTitle } = await import("../daily/day_title.ts");
  return dayOfTitle(trimmed, titleFormat);
}

/** In the order that the user's language has. */
function dayInNumbers(text: string): Date | undefined {
  const [, ...numbers] = /^(\d{1,4})[./-](\d{1,2})[./-](\d{1,4})$/.exec(text) ?? [];
  if (numbers.length === 0) return undefined;
  const types = new Intl.DateTimeFormat(getInterfaceLocale()).formatToParts().map(({ type }) => type);
  const order = types.filter((type) => type === "day" || type === "month" || type === "year");
  const partOf = (type: "day" | "month" | "year") => numbers[order.indexOf(type)]!.padStart(2, "0");
  return parseDayText(`${partOf("year")}-${partOf("month")}-${partOf("day")}`);
}
