import { parse } from "chrono-node";
import { startOfDay } from "./calendar_days.ts";
import type { DayReading } from "./read_day.ts";

/** English phrases that `readDay` leaves: "in two weeks", "end of month". The library is large: only what loads late imports this. */
export function readPhrase(text: string, { meant, today }: Pick<DayReading, "meant" | "today">): Date | undefined {
  const [found] = parse(text, today, { forwardDate: meant === "coming" });
  if (found?.text.length !== text.trim().length) return undefined;
  // "noon" is no day.
  const isDay = (["day", "weekday", "month", "year"] as const).some((part) => found.start.isCertain(part));
  return isDay ? startOfDay(found.start.date()) : undefined;
}
