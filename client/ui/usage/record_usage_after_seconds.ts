import { useEffect } from "react";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { useLatestRef } from "../hooks/use_latest_ref.ts";

/** Counts the event when what it stands in has been on screen for so long. Only another event begins the time anew. */
export function RecordUsageAfterSeconds({
  trackable,
  afterSeconds,
}: {
  trackable: string;
  afterSeconds: number;
}): null {
  const seconds = useLatestRef(afterSeconds);
  useEffect(() => {
    const timer = setTimeout(() => void recordUsage(trackable), seconds.current * 1000);
    return () => clearTimeout(timer);
  }, [trackable, seconds]);
  return null;
}
