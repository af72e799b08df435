import dayjs from "dayjs";
import advancedFormat from "dayjs/plugin/advancedFormat.js";

dayjs.extend(advancedFormat);

/** A file of its own, because the library loads with the first day that is made. */
export function dayTitle(date: Date, format: string): string {
  return dayjs(date).format(format);
}
