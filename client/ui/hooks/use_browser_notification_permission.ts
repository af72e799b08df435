import { useCallback, useEffect, useState } from "react";

export type BrowserNotificationStatus = "initialising" | "request" | "granted" | "denied";

/** Whether the browser lets this page send notifications, or would ask the person. It tells of no change: `check` looks again. */
export function useBrowserNotificationPermission(): { status: BrowserNotificationStatus; check(): void } {
  const [status, setStatus] = useState<BrowserNotificationStatus>("initialising");
  const check = useCallback(() => setStatus(readStatus()), []);
  useEffect(check, [check]);
  return { status, check };
}

function readStatus(): BrowserNotificationStatus {
  if (typeof Notification === "undefined") return "denied";
  return Notification.permission === "default" ? "request" : Notification.permission;
}
