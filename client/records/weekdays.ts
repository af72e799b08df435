/** The days of the week as plans, exams and courses store them, in the order of `Date.getDay`. */
export const weekdayKeys = ["sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"] as const;
export type WeekdayKey = (typeof weekdayKeys)[number];

export function getWeekdayKey(date: Date): WeekdayKey {
  return weekdayKeys[date.getDay()]!;
}

/** From a full name or its first three letters. Nothing for a text that names no day. */
export function toWeekdayKey(text: string): WeekdayKey | undefined {
  const name = text.trim().toLowerCase();
  return weekdayKeys.find((day) => day === name || day.slice(0, 3) === name);
}
