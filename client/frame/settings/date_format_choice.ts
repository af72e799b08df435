import { dayTitle } from "#client/model/daily/day_title.ts";

/** In place of a format: the user's own pattern counts. */
export const CUSTOM_FORMAT = "Custom";

/** A pattern without a day, month and year would give several days one name. */
export function isDatePattern(pattern: string): boolean {
  const names = [new Date(2024, 0, 2), new Date(2024, 0, 3), new Date(2024, 1, 2), new Date(2025, 0, 2)].map((day) =>
    dayTitle(day, pattern),
  );
  return new Set(names).size === names.length;
}
