import { useEffect, useState } from "react";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";

/** The time of the last midnight (UTC) that passed while the component was shown, or of its first render. */
export function useCurrentDate(): Date {
  const [date, setDate] = useState(() => new Date());
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new date arms the timer for the following midnight
  useEffect(() => {
    const timer = setTimeout(() => setDate(new Date()), ONE_DAY_MS - (Date.now() % ONE_DAY_MS));
    return () => clearTimeout(timer);
  }, [date]);
  return date;
}
