import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { type KnowledgeBaseId, resolveKnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { getDatabaseErrorText, hasDatabaseError } from "../jobs/database_error.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob, type SetDebugState } from "../jobs/run_job.ts";
import { isRunningWindowReceivers } from "../locks/window_receivers.ts";
import { canClearZibFromReactiveStore, getNumOngoingWriteGuarantees } from "../locks/write_guarantee.ts";
import { storageRole } from "../needs.ts";
import { orUntilRefused } from "../sqlite/refused_writes.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import type { Database, SyncAnswer } from "./database.ts";
import { inBackground } from "./in_background.ts";
import { beginSavingToDatabase, endSavingToDatabase } from "./saves_counter.ts";

/** How long a change may wait. Steady typing does not put the flush off. */
export const FLUSH_DELAY_MS = 500;
const LONGEST_WAIT_FOR_WRITES_MS = 2000;
const MAX_TICKS_TO_WAIT = 1_000_000;

/** All knowledge bases that are open in this window or worker, and the writing of what has changed in them. */
class DatabaseCache {
  readonly knowledgeBaseIdToDatabaseMap = new Map<KnowledgeBaseId, Database>();

  /** One flush at a time. Who asks meanwhile shares the next one, which takes all changes made by then. */
  private readonly flushLock = new WaitableFlag("currentlyFlushToDatabaseStoreFlag");
  private urgentFlushes = 0;
  private readonly timer = new NamedTimer(
    "databaseStoreTimer",
    () => inBackground(this.flushInTurn("timer")),
    FLUSH_DELAY_MS,
  );

  /** Sees to it that what has just changed is written soon. */
  startDatabaseStoreTimer(): void {
    if (storageRole().ownsLocalStore) this.timer.startIfNotRunning();
  }

  /**
   * Resolves once every change made before the call is in the local store, of these knowledge bases or of all. Those of the
   * others are written too, but a full disk may keep them waiting for hours. In a window it does nothing.
   */
  async flushToDatabaseStore(reason: string, owners?: readonly KnowledgeBaseId[]): Promise<void> {
    if (!storageRole().ownsLocalStore) return;
    const meant = new Set(this.storedDatabases(owners));
    let refused: Promise<void>[];
    do {
      this.urgentFlushes++;
      try {
        await this.waitUntilStoresAreOpen(meant);
        await this.flushInTurn(reason);
      } finally {
        this.urgentFlushes--;
      }
      refused = [...meant].flatMap(({ refusedFlush }) => refusedFlush ?? []);
      await Promise.all(refused);
    } while (refused.length > 0);
  }

  /** For all open knowledge bases: see `Database.syncAll`. */
  async syncAll(runAgain: boolean, reason: string): Promise<void> {
    await Promise.all([...this.storedDatabases()].map((database) => database.syncAll(runAgain, reason)));
  }

  /** For all open knowledge bases: see `Database.waitForSync`. */
  async waitForSync(reason: string, longestMs?: number): Promise<SyncAnswer> {
    const asked = [...this.storedDatabases()].map((database) => database.waitForSync(reason, longestMs));
    const answers = await Promise.all(asked);
    return (["late", "done"] as const).find((answer) => answers.includes(answer)) ?? "only here";
  }

  /** Writes what a long import has gathered, inside the write that the import runs in. */
  async flushImportBatchToDatabaseStore(reason: string): Promise<void> {
    await runJob(JobCategory.DATABASE, `flushImportBatchToDatabaseStore.${reason}`, async (setDebugState) => {
      setDebugState("1 - wait for database stores");
      for (const database of this.storedDatabases()) await database.initializedDatabaseStoreFlag.waitUntilTrue();
      setDebugState("2 - wait for current writes and flush");
      await waitUntilOnlyImportsWrite();
      const importing = [...this.storedDatabases()].filter(({ isImporting }) => isImporting);
      const whenTaken = () => Promise.all(importing.map(({ refusedFlush }) => refusedFlush));
      await whenTaken();
      await this.flushLock.withLock(() => {
        setDebugState("3 - flush");
        return this.flushAll();
      });
      await whenTaken();
    });
  }

  /** Keeps memory bounded during long imports. */
  async releaseUnusedDocsFromMemory(reason: string): Promise<void> {
    if (hasDatabaseError()) return;
    await runJob(JobCategory.DATABASE, `releaseUnusedDocsFromMemory.${reason}`, async (setDebugState) => {
      if (storageRole().ownsLocalStore && !(await this.flushBeforeRelease(reason, setDebugState))) return;
      if (!canClearZibFromReactiveStore()) return;
      setDebugState("3 - release from reactive stores");
      const collections = [...this.storedDatabases()].flatMap((database) => database.collections);
      const count = collections.reduce(
        (sum, collection) => sum + collection.clearZibFromReactiveStoreToFreeMemory(),
        0,
      );
      const message = `Released ${count} unused docs from the ReactiveStores (${reason})`;
      if (count > 0) addInMemoryLog("memory_release", message);
    });
  }

  private async flushBeforeRelease(reason: string, setDebugState: SetDebugState): Promise<boolean> {
    if (!canClearZibFromReactiveStore()) {
      console.error(
        "releaseUnusedDocsFromMemory must not run inside write guarantees without allowClearingDocsFromMemoryStoreDuringRun",
        reason,
      );
      return false;
    }
    const isInsideWrite = getNumOngoingWriteGuarantees() > 0;
    setDebugState(isInsideWrite ? "1 - flush import batch" : "1 - flush");
    // What is not stored stays in memory.
    await (isInsideWrite ? this.flushImportBatchToDatabaseStore(reason) : this.flushToDatabaseStore(reason, []));
    return true;
  }

  async waitUntilNotFlushing(): Promise<void> {
    await this.flushLock.waitUntilFalse();
  }

  private flushInTurn(reason: string): Promise<void> {
    return this.flushLock.runOneSimultaneously(() =>
      runJob(JobCategory.DATABASE, `flushToDatabaseStore.${reason}`, async () => {
        await this.waitForQuietMoment();
        await this.flushAll();
      }),
    );
  }

  /** So that a crash does not leave half of what belongs together, such as a moved note without its new place. */
  private async waitForQuietMoment(): Promise<void> {
    const giveUpAt = performance.now() + LONGEST_WAIT_FOR_WRITES_MS;
    // An urgent flush may be called for inside a write, which would wait for itself.
    const isWriting = () => getNumOngoingWriteGuarantees() > 0 && this.urgentFlushes === 0;
    while ((isWriting() || isRunningWindowReceivers()) && performance.now() < giveUpAt) await waitOneTick();
  }

  /** Changes may come before the first start of their collection has reached its stores. */
  private async waitUntilStoresAreOpen(meant: ReadonlySet<Database>): Promise<void> {
    for (const database of this.storedDatabases()) {
      for (const { storeQueue, createdDatabaseStoreOrNotPersistentFlag } of database.collections) {
        if (storeQueue.size === 0) continue;
        const isOpen = createdDatabaseStoreOrNotPersistentFlag.waitUntilTrue();
        await (meant.has(database) ? isOpen : orUntilRefused(database.databaseName, isOpen));
      }
    }
  }

  /**
   * Takes the changes of all knowledge bases at one moment and writes each in a transaction of its own. One whose disk refuses
   * that is left out until the disk has taken it.
   */
  private async flushAll(): Promise<void> {
    if (hasDatabaseError()) throw new Error(getDatabaseErrorText());
    const writable = [...this.storedDatabases()].filter(
      ({ hasFailedImport, refusedFlush }) => !hasFailedImport && !refusedFlush,
    );
    const databases = writable.filter((database) => database.numItemsInDatabaseStoreQueue() > 0);
    for (const database of writable) if (!databases.includes(database)) database.noteFlushed();
    if (databases.length === 0) return;
    const flushTime = currentTimeMs();
    beginSavingToDatabase();
    try {
      for (const database of databases) database.prepareFlush();
      // One that fails must not keep the others from being written.
      const results = await Promise.allSettled(databases.map((database) => database.flushUntilRefused(flushTime)));
      const failed = results.find((result) => result.status === "rejected");
      if (failed) throw failed.reason;
      if (!databases.some((database) => database.numItemsInDatabaseStoreQueue() > 0)) {
        TabSyncedSession.savingToDatabase.set(false);
      }
    } finally {
      endSavingToDatabase();
    }
  }

  private *storedDatabases(owners?: readonly KnowledgeBaseId[]): Generator<Database> {
    const ids = owners?.map((owner) => resolveKnowledgeBaseId(owner));
    for (const database of this.knowledgeBaseIdToDatabaseMap.values())
      if (database.hasStore && (ids?.includes(database.owner) ?? true)) yield database;
  }
}

/** Other writes could be half done: their batch has to wait for them. */
async function waitUntilOnlyImportsWrite(): Promise<void> {
  for (let ticks = 0; !canClearZibFromReactiveStore() && !hasDatabaseError(); ticks++) {
    if (ticks > MAX_TICKS_TO_WAIT) {
      throw new Error("flushImportBatchToDatabaseStore could not prepare the DatabaseStore queue");
    }
    await waitOneTick();
  }
}

const cache = new DatabaseCache();

export function getDatabaseCache(): DatabaseCache {
  return cache;
}
