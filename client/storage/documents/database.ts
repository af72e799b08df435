import type { StoredDocument } from "#client/records/document_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { getDatabaseName } from "../ids/database_name.ts";
import {
  BROWSER_OWNER,
  isDatabaseStoreEnabled,
  isUserKnowledgeBase,
  type KnowledgeBaseId,
  resolveKnowledgeBaseId,
} from "../ids/knowledge_base_id.ts";
import { DatabaseStoreType } from "../ids/ownership.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { workerLife } from "../jobs/needs.ts";
import { runJob } from "../jobs/run_job.ts";
import type { ClientDatabaseStore, TransactionItem } from "../local_store/client_database_store.ts";
import { indexedDbTables } from "../local_store/needs.ts";
import { DEPRECATED_SYNC_TABLE, documentTable, SYNC_TABLE } from "../local_store/schema.ts";
import { SqliteCollectionStore } from "../local_store/sqlite_collection_store.ts";
import { runRepeatableTransaction } from "../local_store/transaction.ts";
import { findClientIdFlag } from "../locks/client_id.ts";
import { isWorker } from "../locks/storage_mode.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "../locks/write_guarantee.ts";
import { serverSync } from "../needs.ts";
import { getOrCreateSQLiteDatabase } from "../sqlite/databases.ts";
import { orUntilRefused } from "../sqlite/refused_writes.ts";
import type { SqliteDatabase } from "../sqlite/sqlite_database.ts";
import { removeFirstSyncMarker } from "../sync/first_sync_marker.ts";
import { onlineFlag } from "../sync/online.ts";
import { bringUpToDate } from "../worker/bring_up_to_date.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { handOverKeptChanges } from "../worker/window_hand_over.ts";
import type { ClientCollection } from "./client_collection.ts";
import { createCollectionsOfKnowledgeBase } from "./client_collection_cache.ts";
import { getDatabaseCache } from "./database_cache.ts";
import { inBackground } from "./in_background.ts";
import { StoreClock } from "./store_clock.ts";

export type SyncAnswer = "done" | "late" | "only here";

/** How often a long import shows the database that it still lives. */
const KEEP_ALIVE_MS = 15_000;
/** A crash would take all that waits, so more than this does not wait for the timer. */
const MOST_WAITING_ITEMS = 500;

/**
 * The `Database` of a knowledge base, made at the first call. Those that are only read (published ones and articles)
 * live in memory.
 */
export function getOrCreateDatabaseForOwner(
  owner: KnowledgeBaseId | undefined,
  store?: typeof DatabaseStoreType.None,
): Database {
  const id = resolveKnowledgeBaseId(owner);
  return getDatabaseForOwner(id) ?? new Database(id, store ?? defaultDatabaseStore(id));
}

function defaultDatabaseStore(owner: KnowledgeBaseId): DatabaseStoreType {
  if (!isDatabaseStoreEnabled(owner)) return DatabaseStoreType.None;
  return indexedDbTables().of(owner) ? DatabaseStoreType.IndexedDb : DatabaseStoreType.Sqlite;
}

export function getDatabaseForOwner(owner: KnowledgeBaseId | undefined): Database | undefined {
  return getDatabaseCache().knowledgeBaseIdToDatabaseMap.get(resolveKnowledgeBaseId(owner));
}

/** Its collections have to be closed by the caller. */
export function deleteDatabaseForOwner(owner: KnowledgeBaseId | undefined): void {
  getDatabaseCache().knowledgeBaseIdToDatabaseMap.delete(resolveKnowledgeBaseId(owner));
}

/** All collections of one knowledge base in one window or the heavy worker, and the local store behind them. */
export class Database {
  readonly databaseName: string;
  readonly collections: ClientCollection[] = [];
  readonly storeClock = new StoreClock();
  /** Whether edits are kept for the backend: those of the account's knowledge bases are. */
  enableSyncing: boolean;
  /** From then on, collections that are made load themselves at once. */
  hasStarted = false;
  /** Set when the local data is being deleted. */
  deleted = false;

  /** While true, what was flushed is not committed yet, or was undone: then another heavy worker takes over from this one. */
  isImporting = false;

  /** An import was undone: memory holds documents that must never be written. */
  hasFailedImport = false;

  /** The flush that the disk refuses, until the disk has taken it. */
  refusedFlush?: Promise<void>;

  /** Some of what was changed before the last flush of all databases is not stored. */
  isBehind = false;

  /** In a window that was opened during a long import: until then, notes that are missing may yet come, or come back. */
  importEnd?: Promise<void>;

  /** Told once a long import is committed. */
  readonly importedEvent = new EventHub("imported");

  /** Set once all collections that existed at the start have loaded. */
  readonly initializedDatabaseStoreFlag = new WaitableFlag("initializedDatabaseStoreFlag");

  private readonly storesByTable = new Map<string, Promise<ClientDatabaseStore>>();
  private tablesAtStart?: Promise<Set<string>>;

  constructor(
    readonly owner: KnowledgeBaseId,
    readonly databaseStore: DatabaseStoreType,
  ) {
    const { knowledgeBaseIdToDatabaseMap } = getDatabaseCache();
    if (typeof owner !== "string") throw new Error(`Invalid owner ${owner}`);
    if (knowledgeBaseIdToDatabaseMap.has(owner)) throw new Error(`Cannot create another database for owner ${owner}`);
    knowledgeBaseIdToDatabaseMap.set(owner, this);
    this.databaseName = getDatabaseName(owner);
    this.enableSyncing = isUserKnowledgeBase(owner);
    inBackground(this.initializeCollections());
  }

  get hasStore(): boolean {
    return this.databaseStore !== DatabaseStoreType.None;
  }

  setEnableSyncing(enableSyncing: boolean): void {
    this.enableSyncing = enableSyncing;
  }

  addCollection(collection: ClientCollection): void {
    if (this.getCollectionByName(collection.collectionName)) {
      throw new Error(`Tried adding dupe collection for ${collection.collectionName} ${this.owner} ${isWorker}`);
    }
    this.collections.push(collection);
  }

  startLateCollection(collection: ClientCollection): Promise<void> {
    return this.startCollections(() => [collection]);
  }

  getCollectionByName(name: string): ClientCollection | undefined {
    return this.collections.find((collection) => collection.collectionName === name);
  }

  /** The store of any table that holds documents. The table is made if the database does not have it yet. */
  getClientDatabaseStore(table: string): Promise<ClientDatabaseStore> {
    let store = this.storesByTable.get(table);
    if (!store) {
      store = runJob(JobCategory.DATABASE, `getClientDatabaseStore-${this.owner}-${table}`, () =>
        this.openStore(table),
      );
      this.storesByTable.set(table, store);
    }
    return store;
  }

  async getSyncStores(): Promise<{ current: ClientDatabaseStore; old: ClientDatabaseStore }> {
    return {
      current: await this.getClientDatabaseStore(SYNC_TABLE),
      old: await this.getClientDatabaseStore(DEPRECATED_SYNC_TABLE),
    };
  }

  async waitUntilReactiveStoreLoadedAndFirstSync(): Promise<void> {
    for (const collection of this.collections) {
      await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    }
  }

  /**
   * Resolves when the backend has everything that was written before the call, and what other devices wrote shows here; at
   * once where nothing is synced, and not while the backend is out of reach. Without `runAgain` it shares a run that is under
   * way. Never call it inside a write.
   */
  async syncAll(runAgain: boolean, reason: string): Promise<void> {
    if (this.enableSyncing) await serverSync().syncAll(this.owner, runAgain, reason);
  }

  /**
   * For whoever cannot wait without end. "late": it goes on by itself, or waits for a connection, and what was asked for is not here
   * yet. "only here": no backend has these notes. Never call it inside a write.
   */
  async waitForSync(reason: string, longestMs = 10_000): Promise<SyncAnswer> {
    if (!this.enableSyncing || !serverSync().isConfigured) return "only here";
    if (!onlineFlag.triggered) return "late";
    const isDone = this.syncAll(true, reason).then(
      // A version that the backend finds too old exchanges nothing, and has nothing to wait for.
      () => (TabSyncedSession.needToUpgradeSyncing.getNonReactive() ? ("late" as const) : ("done" as const)),
      () => "late" as const,
    );
    return orAfter(longestMs, isDone, () => "late" as const);
  }

  /** Whether this device has edits that the backend lacks. Never call it inside a write. */
  async haveUnsyncedInformationAsync(): Promise<boolean> {
    return this.enableSyncing && serverSync().haveUnsyncedInformationAsync(this.owner);
  }

  /** Reactive. Whether the knowledge base is on its first way to this device. */
  isDoingFirstLoginForDisplay(): boolean {
    return this.collections.some((collection) => !collection.syncState.hasFinishedFirstSyncForDisplay());
  }

  numItemsInDatabaseStoreQueue(): number {
    return this.collections.reduce((sum, collection) => sum + collection.flush.numItemsToSave(), 0);
  }

  isDatabaseStoreQueueTooFull(): boolean {
    return this.hasStore && this.numItemsInDatabaseStoreQueue() > MOST_WAITING_ITEMS;
  }

  /** Takes what has changed in all collections. Must not wait. */
  prepareFlush(): void {
    this.storeClock.seal();
    for (const collection of this.storedCollections()) collection.flush.prepare();
  }

  /** Resolves when everything that was taken is written, or goes on by itself once the disk refuses that. */
  async flushUntilRefused(flushTime: number): Promise<void> {
    let isOver = false;
    const flush = this.flush(flushTime).finally(() => {
      isOver = true;
      this.refusedFlush = undefined;
    });
    await orUntilRefused(this.databaseName, flush);
    // Its job reports a failure.
    if (!isOver) this.refusedFlush = flush.catch(() => {});
    this.noteFlushed();
  }

  noteFlushed(): void {
    const isUnopened = ({ storeQueue, DatabaseStore }: ClientCollection) => storeQueue.size > 0 && !DatabaseStore;
    this.isBehind = this.refusedFlush !== undefined || this.collections.some(isUnopened);
  }

  /** Writes everything that was taken in one transaction: all of it or nothing. */
  async flush(flushTime: number): Promise<void> {
    // Collections that opened their stores meanwhile have nothing prepared.
    const collections = this.storedCollections().filter(({ flush }) => flush.hasBatch);
    const counts = collections.map(
      ({ collectionName, flush }) => `${collectionName} ${flush.numItemsToSaveThisBatch()}`,
    );
    await runJob(JobCategory.DATABASE, `flush.${this.databaseName}: ${counts.join(", ")}`, async () => {
      const syncStore = await this.getClientDatabaseStore(SYNC_TABLE);
      const items: TransactionItem[] = [];
      const add = (item: TransactionItem) => void items.push(item);
      for (const collection of collections) {
        collection.flush.addToTransaction(flushTime, add);
        collection.syncState.addBatchToTransaction(syncStore, add);
      }
      await this.runTransaction(items);
    });
    for (const collection of collections) {
      collection.flush.afterCommit();
      collection.syncState.afterCommit();
    }
    // The end of a write is when the other windows are told what they have not heard of.
    if (collections.some(({ syncState }) => syncState.needsBroadcast)) {
      const options = { skipTinyGraphLoad: true, skipWindowSyncBlock: true };
      inBackground(writeGuarantee("triggerSendUpdatesToOtherTabs", options, () => {}));
    }
  }

  /**
   * Runs a long import in one transaction that everything done to this database meanwhile joins. It writes its last batch
   * itself. When it fails, memory holds documents that the database has never had, and edits of the user were undone with
   * them: another heavy worker starts from the database, and the windows hand it their edits again.
   */
  async withLongRunningImportTransaction<T>(run: () => Promise<T>): Promise<T> {
    if (this.databaseStore !== DatabaseStoreType.Sqlite) throw new Error("Atomic streaming imports require SQLite.");
    await this.initializedDatabaseStoreFlag.waitUntilTrue();
    const client = await this.openSqlite("withLongRunningImportTransaction");
    this.isImporting = true;
    try {
      const result = await client.runInAmbientTransaction(() =>
        this.importWhileKeepingAlive(client, run).catch(async (failure) => {
          // Before all of it is undone, which may take long.
          this.hasFailedImport = true;
          // What is being written belongs to the transaction, which must not end before.
          await getDatabaseCache().waitUntilNotFlushing();
          throw failure;
        }),
      );
      this.isImporting = false;
      this.importedEvent.dispatchEvent();
      return result;
    } catch (failure) {
      this.hasFailedImport = true;
      workerLife().restartHeavyWorker(`The import into ${this.databaseName} failed`, { restartSource: "import" });
      throw failure;
    }
  }

  /** Ends the use of this knowledge base here. A SQLite file stays: the trouble screen moves it aside. */
  async deleteEverythingLocally(): Promise<void> {
    removeFirstSyncMarker(this.owner);
    this.deleted = true;
    await waitUntilFinishedAllWriteGuarantees("deleteEverythingLocally");
    await indexedDbTables().of(this.owner)?.deleteDatabase();
  }

  private async importWhileKeepingAlive<T>(client: SqliteDatabase, run: () => Promise<T>): Promise<T> {
    const keepAlive = startKeepAlive(client);
    try {
      const result = await run();
      await getDatabaseCache().flushImportBatchToDatabaseStore("importTransactionFinal");
      return result;
    } finally {
      await keepAlive.stop();
    }
  }

  private async initializeCollections(): Promise<void> {
    await waitOneTick();
    if (isWorker && this.hasStore && this.owner !== BROWSER_OWNER) {
      createCollectionsOfKnowledgeBase(this.owner);
    }
    await runJob(JobCategory.LOADING, `initializeCollections-${this.owner}`, async () => {
      await findClientIdFlag.waitUntilTrue();
      if (this.hasStore) await handOverKeptChanges(this);
      await this.startCollections(() => this.collections);
      this.initializedDatabaseStoreFlag.set(true);
      getDatabaseCache().startDatabaseStoreTimer();
    });
  }

  /** Not before they listen to the other windows: a change could fall between the flush and their start. */
  private async startCollections(list: () => ClientCollection[]): Promise<void> {
    if (this.hasStore) await bringUpToDate(this);
    this.hasStarted = true;
    await Promise.all(list().map((collection) => collection.initializeFromDatabaseStore()));
  }

  private storedCollections(): ClientCollection[] {
    return this.collections.filter(({ DatabaseStore }) => DatabaseStore);
  }

  private async openStore(table: string): Promise<ClientDatabaseStore> {
    if (!table) throw new Error("Collection name is required A");
    if (!this.hasStore) throw new Error(`Invalid Database Store type ${this.databaseStore}`);
    const onRead = (document: StoredDocument) => {
      document.owner = this.owner;
      this.getCollectionByName(table)?.options.mend?.(document);
    };
    const tables = indexedDbTables().of(this.owner);
    if (tables) return tables.store(table, onRead);
    const client = await this.openSqlite("cc_database");
    this.tablesAtStart ??= readTables(client);
    if (!(await this.tablesAtStart).has(table)) {
      await runRepeatableTransaction(client, [{ text: documentTable(table), values: [] }]);
    }
    return new SqliteCollectionStore(table, client, onRead);
  }

  private async openSqlite(callerLabel: string): Promise<SqliteDatabase> {
    return (await getOrCreateSQLiteDatabase(this.databaseName, callerLabel)).db;
  }

  private async runTransaction(items: TransactionItem[]): Promise<void> {
    const tables = indexedDbTables().of(this.owner);
    if (tables) return tables.runTransaction(items);
    const queries = items.flatMap((item) => (item.type === "sql" ? item.queries : []));
    await runRepeatableTransaction(await this.openSqlite("cc_database"), queries);
  }
}

async function readTables(client: SqliteDatabase): Promise<Set<string>> {
  const text = "SELECT name FROM sqlite_master WHERE type = 'table'";
  return new Set((await client.query<{ name: string }>({ text, values: [] })).map(({ name }) => name));
}

/** The database gives a silent transaction up. */
function startKeepAlive(client: SqliteDatabase): { stop(): Promise<void> } {
  let inFlight: Promise<void> | undefined;
  let failure: unknown;
  const timer = setInterval(() => {
    if (inFlight || failure) return;
    inFlight = client
      .run({ type: "usual", values: [{ text: "SELECT 1", values: [] }] })
      .catch((error) => void (failure = error))
      .then(() => void (inFlight = undefined));
  }, KEEP_ALIVE_MS);
  return {
    async stop() {
      clearInterval(timer);
      await inFlight;
      if (failure) throw failure;
    },
  };
}
