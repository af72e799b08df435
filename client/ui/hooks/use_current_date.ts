import { useEffect, useState } from "react";

const DAY_MS = 86_400_000;

/** The time of the last midnight (UTC) that passed while the component was shown, or of its first render. */
export function useCurrentDate(): Date {
  const [date, setDate] = useState(() => new Date());
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new date arms the timer for the following midnight
  useEffect(() => {
    const timer = setTimeout(() => setDate(new Date()), DAY_MS - (Date.now() % DAY_MS));
    return () => clearTimeout(timer);
  }, [date]);
  return date;
}
