import { readDay } from "../todos/read_day.ts";

/**
 * The day that a text in a column stands for, as this application or a spreadsheet writes it. Only days with their year: other
 * texts were never meant for one. `titleFormat`: how daily documents are called.
 */
export async function dayInText(text: string, titleFormat: string): Promise<Date | undefined> {
  const trimmed = text.trim();
  if (!trimmed) return undefined;
  const { dayOfTitle } = await import("../daily/day_title.ts");
  const day = dayOfTitle(trimmed, titleFormat);
  if (day) return day;
  if (/^\d{4}-\d\d-\d\dT/.test(trimmed)) {
    const date = new Date(trimmed);
    return Number.isNaN(date.getTime()) ? undefined : date;
  }
  const hasYear = /\d{4}|\d\D+\d+\D+\d/.test(trimmed);
  return hasYear ? readDay(trimmed, { meant: "near", today: new Date(), format: titleFormat }) : undefined;
}
