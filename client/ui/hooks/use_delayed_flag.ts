import { useEffect, useState } from "react";

/** False at first, and true once the component has been shown for so long. */
export function useDelayedFlag(delayMs: number): boolean {
  const [isSet, set] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => set(true), delayMs);
    return () => clearTimeout(timer);
  }, [delayMs]);
  return isSet;
}
