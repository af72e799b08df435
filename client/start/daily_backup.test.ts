/*
 * Runs the daily backup under a faked clock and counts the calls that reach a mocked database.
 * Browser globals are replaced before the module is imported, and windows are imitated by starting
 * the backups more than once. Advancing the time by hours or days then triggers the work.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { FOLDER_MISSING } from "#libs/shared/sqlite_wire.ts";

/**
 * Vitest moves vi.mock above the imports, so the function its factory uses has to be hoisted too.
 */
const makeBackup = vi.hoisted(() => vi.fn());
vi.mock("#client/storage/sqlite/databases.ts", () => ({ getOrCreateSQLiteDatabase: async () => ({ makeBackup }) }));
vi.mock("#client/settings/user_data_store.ts", () => {
  const setting = { getNonReactive: () => 4 };
  const UserDataStore = { daysToKeepNumber: setting, weeksToKeepNumber: setting, maxDiscBackupFolderSizeInGB: setting };
  return { UserDataStore };
});

beforeEach(() => {
  // A new map for each test, so that no note of an earlier backup carries over.
  const stored = new Map<string, string>();
  vi.stubGlobal("document", {});
  vi.stubGlobal("kessaroShell", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  // Both windows take their locks from the same function, so they can exclude each other.
  vi.stubGlobal("navigator", { locks: { request: withLock } });
  vi.useFakeTimers({ now: new Date("2026-03-05T20:00:00Z") });
  makeBackup.mockReset();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // Otherwise the next test would get the module already loaded under the previous clock.
  vi.resetModules();
});

/** Only then: the application's clock keeps the date class that it finds. */
async function openWindow(): Promise<void> {
  const { makeDailyBackups } = await import("./daily_backup.ts");
  makeDailyBackups("local-1");
}

test("two windows that stay open for days make one backup a day, and one of what was missed before the first", async () => {
  await openWindow();
  await openWindow();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(makeBackup).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3 * 60 * 60_000);
  // The server makes it for the first of them only.
  expect(makeBackup.mock.calls.map(([{ onlyIfMissed }]) => onlyIfMissed)).toEqual([true, true]);
  // Two midnights pass, and each adds one call, not one per window: 2 + 2 = 4.
  await vi.advanceTimersByTimeAsync(48 * 60 * 60_000);
  expect(makeBackup).toHaveBeenCalledTimes(4);
});

test.each([
  ["is made once they are back when they were away at midnight", `${FOLDER_MISSING}"/media/STICK"`, 2],
  ["is not tried again and again on a full disk", "database or disk is full", 1],
])("the day's backup of notes %s", async (_, failure, attempts) => {
  await openWindow();
  await vi.advanceTimersByTimeAsync(60_000);
  // Forgets the call for the missed backup, so counting starts at the day's own. That one fails
  // once; later calls succeed.
  makeBackup.mockReset().mockRejectedValueOnce(new Error(failure));
  await vi.advanceTimersByTimeAsync(20 * 60 * 60_000);
  expect(makeBackup).toHaveBeenCalledTimes(attempts);
});
