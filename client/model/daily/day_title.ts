import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";
import customParseFormat from "dayjs/plugin/customParseFormat.js";

dayjs.extend(advancedFormat);
dayjs.extend(customParseFormat);

/** A file of its own, because the library loads with the first day that is made. */
export function dayTitle(date: Date, format: string): string {
  return dayjs(date).format(format);
}

/** Nothing for a title that is not written in the format. */
export function dayOfTitle(title: string, format: string): Date | undefined {
  const date = dayjs(title, format, true);
  return date.isValid() ? date.toDate() : undefined;
}
