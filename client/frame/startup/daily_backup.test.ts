/*
 * Drives the backup timers of two windows through two simulated days and counts the backups that
 * reach the database. Both windows share one stubbed local storage, where the first to finish
 * leaves the day for the other to find. The database and the settings are mocked, so the timing
 * and the once-a-day rule are what is tested.
 */
import { afterEach, expect, test, vi } from "vitest";

/**
 * Hoisted because vi.mock moves above ordinary constants, and its factory refers to this one.
 */
const makeBackup = vi.hoisted(() => vi.fn());
vi.mock("#client/storage/sqlite/databases.ts", () => ({ getOrCreateSQLiteDatabase: async () => ({ makeBackup }) }));
vi.mock("#client/settings/user_data_store.ts", () => {
  const setting = { getNonReactive: () => 4 };
  const UserDataStore = { daysToKeepNumber: setting, weeksToKeepNumber: setting, maxDiscBackupFolderSizeInGB: setting };
  return { UserDataStore };
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("two windows that stay open for days make one backup a day", async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal("document", {});
  vi.stubGlobal("kessaroShell", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.stubGlobal("navigator", { locks: { request: (_name: string, work: () => Promise<void>) => work() } });
  vi.useFakeTimers({ now: new Date("2026-03-05T20:00:00Z") });
  // Only now: the application's clock keeps the date class that it finds.
  const { makeDailyBackups } = await import("./daily_backup.ts");
  makeDailyBackups("local-1");
  makeDailyBackups("local-1");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(makeBackup).not.toHaveBeenCalled();
  // From 20:01 on 5 March to 20:01 on 7 March: the look at 20:02 makes one, the hourly looks at
  // midnight UTC make one for the 6th and one for the 7th. That is three for both windows
  // together, not six.
  await vi.advanceTimersByTimeAsync(48 * 60 * 60_000);
  expect(makeBackup).toHaveBeenCalledTimes(3);
});
