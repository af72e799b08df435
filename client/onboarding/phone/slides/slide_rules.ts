import { getInterfaceLocale } from "#client/runtime/translate.ts";

export const HIGHEST_GPA = 5;

/** Half a grade better, as far as there are grades. */
export function proposedGoal(currentGpa: number): number {
  return roundGpa(Math.min(currentGpa + 0.5, HIGHEST_GPA));
}

export function roundGpa(gpa: number): number {
  return Math.round(gpa * 10) / 10;
}

/** As people write the time where the user is. */
export function is24HourClock(locale = getInterfaceLocale()): boolean {
  return new Intl.DateTimeFormat(locale, { hour: "numeric" }).resolvedOptions().hourCycle!.startsWith("h2");
}

/** How an hour from 0 to 23 stands on a clock: there is no period where it has 24 hours. */
export function toClock(hour: number, is24Hour: boolean): { shown: number; period?: "AM" | "PM" } {
  return is24Hour ? { shown: hour } : { shown: hour % 12 || 12, period: hour < 12 ? "AM" : "PM" };
}

export function fromClock(shown: number, period?: "AM" | "PM"): number {
  return period ? (shown % 12) + (period === "PM" ? 12 : 0) : shown;
}

export function hoursOfClock(is24Hour: boolean): number[] {
  return is24Hour ? Array.from({ length: 24 }, (_, hour) => hour) : [12, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11];
}
