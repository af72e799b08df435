/*
 * Gives a worker the functions by which storage is brought into rare states: a lock that is held
 * for a given time, an import that fails after it has written, and one that stays open until it is
 * ended. The function for plain writes is provided separately, before the worker starts. The
 * functions share the notes and, for the long import, the variable that holds its ending.
 */
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { getExclusiveWriteLockConsumerTimestamp } from "#client/storage/locks/exclusive_moment.ts";
import { tinyGraphInitializeIdsSharedLock } from "#client/storage/locks/storage_locks.ts";
import { heavyFunctionModules } from "#client/storage/worker/needs.ts";
import { startHeavyWorker } from "#client/storage/worker/start_heavy_worker.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { provide } from "#libs/shared/service.ts";
import { notes } from "./notes.ts";

provide(heavyFunctionModules, {
  writeInWorker: async () => async (owner: string, _id: string) => {
    TabSyncedSession.searchLoading.set(true);
    await notes.lookup(owner).insert({ _id });
    return `wrote ${_id}`;
  },
});

let endImport = () => {};

startHeavyWorker({
  holdLock: (_window, milliseconds: number) =>
    tinyGraphInitializeIdsSharedLock.withLock(() => new Promise((resolve) => setTimeout(resolve, milliseconds))),

  failImport: (_window, owner: string) =>
    notes.lookup(owner).database.withLongRunningImportTransaction(async () => {
      await notes.lookup(owner).insert({ _id: "imported" });
      // Flushed before the error is thrown, so the import fails when its note has already gone on
      // from the cache.
      await getDatabaseCache().flushToDatabaseStore("import");
      await new Promise((resolve) => setTimeout(resolve, 1000));
      throw new Error("unreadable file");
    }),

  /** Until `endImport` is called. */
  importLong: (_window, owner: string) =>
    notes.lookup(owner).database.withLongRunningImportTransaction(
      () =>
        new Promise<void>((resolve) => {
          endImport = resolve;
        }),
    ),
  // Wrapped in a function, so that the variable is read at the call. Passed directly, it would
  // stay the empty function from the start.
  endImport: () => endImport(),

  /** At a moment when no window writes: what the worker has, and the moment. */
  async takeStock(_window, owner: string) {
    const time = await getExclusiveWriteLockConsumerTimestamp();
    return {
      time,
      ids: notes
        .lookup(owner)
        .findAllNonReactive()
        .map(({ _id }) => _id),
    };
  },
});
