import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const KEY = "lastRefreshTime";
const REFRESH_EVERY_MS = 5 * 60_000;

/** Whether the last refresh, remembered across reloads, is more than five minutes ago. */
export function isRefreshDue(now = Date.now()): boolean {
  const sinceLast = now - Number.parseInt(readLocalStorage(KEY) ?? "", 10);
  // A time in the future, after the clock was set back, or one that cannot be read would block refreshes for good.
  return !(sinceLast >= 0 && sinceLast <= REFRESH_EVERY_MS);
}

export function markRefreshed(now = Date.now()): void {
  localStorageIfAny()?.setItem(KEY, String(now));
}
