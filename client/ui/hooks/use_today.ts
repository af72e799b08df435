import { useEffect, useState } from "react";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";

const A_MINUTE_MS = 60_000;

const readToday = () => toDayText(new Date(currentTimeMs()));

/** The day where the user is, "YYYY-MM-DD". Pages stay open overnight, and timers stand still while the computer sleeps. */
export function useToday(): string {
  const [today, setToday] = useState(readToday);
  useEffect(() => {
    const timer = setInterval(() => setToday(readToday()), A_MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return today;
}
