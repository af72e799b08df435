import { NAVIGATION_HISTORY_TAG } from "#libs/shared/ipc_channels.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";
import { sendToHost } from "./desktop_host.ts";

let lastSent: boolean | undefined;

/** Only while somebody looks for a fault in the navigation: `localStorage.debugNavigationHistory = true`. */
export function logNavigationHistoryDebug(message: string, data?: unknown): void {
  if (!isDebugging()) return;
  syncNavigationHistoryDebugFlag();
  console.log(NAVIGATION_HISTORY_TAG, message, ...(data === undefined ? [] : [data]));
}

/** The browser's own history of this window: the application goes back and forward by itself. */
export function requestNativeNavigationHistoryClear(reason: string): void {
  syncNavigationHistoryDebugFlag();
  sendToHost("requestNativeNavigationHistoryClear", reason);
}

function syncNavigationHistoryDebugFlag(): void {
  const isOn = isDebugging();
  if (isOn !== lastSent) sendToHost("setNavigationHistoryDebugging", isOn);
  lastSent = isOn;
}

function isDebugging(): boolean {
  return readLocalStorage("debugNavigationHistory") === "true";
}
