import { useEffect, useState } from "react";

/** False at first; it takes a change of the condition over once that has held for so long. */
export function useHeld(condition: boolean, delayMs: number): boolean {
  const [held, setHeld] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setHeld(condition), delayMs);
    return () => clearTimeout(timer);
  }, [condition, delayMs]);
  return held;
}
