import { useEffect, useRef, useState } from "react";
import { useLatestRef } from "./use_latest_ref.ts";

/** For values that tell nobody when they change. Renders the component only when the polled value is another one. */
export function usePolling<T>(read: () => T, intervalMs = 100, isEnabled = true): T | undefined {
  const [value, setValue] = useState<T>();
  const lastTaken = useRef<T>(undefined);
  const latestRead = useLatestRef(read);
  useEffect(() => {
    if (!isEnabled) return;
    const timer = setInterval(() => {
      const next = latestRead.current();
      if ((next ?? undefined) === (lastTaken.current ?? undefined)) return;
      lastTaken.current = next;
      setValue(() => next);
    }, intervalMs);
    return () => clearInterval(timer);
  }, [isEnabled, intervalMs, latestRead]);
  return value;
}
