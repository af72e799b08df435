import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { BROWSER_OWNER, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { DatabaseStoreType, OwnershipLevel } from "../ids/ownership.ts";
import type { BackgroundJobManager } from "../jobs/background_job_manager.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import type { ClientDatabaseStore } from "../local_store/client_database_store.ts";
import { writeGuarantee } from "../locks/write_guarantee.ts";
import { serverSync } from "../needs.ts";
import { waitUntilChangesAreStored } from "../worker/window_hand_over.ts";
import { WindowSyncModule } from "../worker/window_sync_module.ts";
import { CollectionReads } from "./collection_reads.ts";
import { type Database, getOrCreateDatabaseForOwner } from "./database.ts";
import type {
  DocumentCollection,
  FindOptions,
  InsertOptions,
  Modifier,
  Removal,
  Selector,
  Update,
  WriteOptions,
} from "./document_collection.ts";
import { inBackground } from "./in_background.ts";
import type { Linker } from "./linker.ts";
import type { ChangeSet, MadeChanges, MergedChanges, TakenChanges } from "./made_changes.ts";
import { ReactiveStore } from "./memory/reactive_store.ts";
import type { StoreCursor } from "./memory/store_cursor.ts";
import type { CollectionSchema } from "./merging/change_filter.ts";
import type { DocumentState } from "./merging/document_merge.ts";
import { ChangeQueue } from "./stored/change_queue.ts";
import { CollectionExchange } from "./stored/collection_exchange.ts";
import { CollectionFlush } from "./stored/collection_flush.ts";
import { CollectionLoading } from "./stored/collection_loading.ts";
import { CollectionSyncState } from "./stored/collection_sync_state.ts";
import { CollectionWrites } from "./stored/collection_writes.ts";
import { loadGraphOfCollection, type ReportProgress } from "./stored/graph_loading.ts";
import { releaseUnusedDocuments } from "./stored/memory_release.ts";
import type { SentBefore } from "./stored/server_merge.ts";
import type { ServerSyncModule } from "./stored/server_sync_module.ts";
import type { SyncData } from "./stored/sync_data.ts";

export interface ClientCollectionOptions<T> {
  /** Names the table too. */
  collectionName: string;
  owner: KnowledgeBaseId;
  ownershipLevel: OwnershipLevel;
  /** What readers get for a stored document. It must read through to it, for documents change in place. */
  transformFunction: (document: StoredDocument) => T;
  /** Fields to look documents up by, besides their number id. */
  indexedFields?: string[];
  schema?: CollectionSchema;
  /** Texts in which several windows may write at once: the heavy worker is told what each has written upon. */
  sharedTexts?: readonly string[];
  /** Documents are read when somebody looks for them, instead of all at the start. */
  lazyLoadFromDatabaseStore?: boolean;
  /** True when not given. */
  syncWithServer?: boolean;
  /** Removed documents are kept in a table of their own, so that the removal can be sent later. True when not given. */
  storeDeletedDocuments?: boolean;
  /** For collections whose documents the graph index knows. */
  constructTinyGraphLinker?: (collection: ClientCollection<T>) => Linker | Promise<Linker>;
  getBackgroundJobManager?: () => Promise<BackgroundJobManager | undefined>;
  /** Called once all documents are in memory. */
  finishedLoadingCallback?: () => void;
  /** Puts right what an older version or a fault has damaged, in each document that comes from the disk or a backend. */
  mend?: (document: StoredDocument) => void;
  /**
   * In the heavy worker, behind each merge: what has to change because edits of two windows do not go together. Called again
   * with the same merge when something has.
   */
  settleCrossed?: (collection: ClientCollection<T>, taken: TakenChanges) => Promise<{ _id: string; set: ChangeSet }[]>;
  /** The same for what has come from other devices. They have not heard of edits that were made here after `since`. */
  settleReceived?: (
    collection: ClientCollection<T>,
    taken: TakenChanges,
    since: number,
  ) => Promise<{ _id: string; set: ChangeSet }[]>;
  /** What a document is to have besides what has just come for it from another device. It is sent like any edit. */
  keepOwn?: (own: StoredDocument, received: ChangeSet, other: StoredDocument) => ChangeSet | undefined;
  /** Documents that memory release must leave alone. */
  keepInMemory?: (document: StoredDocument) => boolean;
  database?: Database;
}

const REMOVED_AT_ONCE = 1000;

/** Lazy: documents come on demand. Full: all are in memory. */
export type LoadState = "Lazy" | "LoadingRequested" | "Loading" | "Full";

/**
 * One stored collection of one knowledge base, as one window or the heavy worker holds it: the documents in memory, and
 * the only way to write them. A write changes memory at once; what it changed is queued for the heavy worker, which
 * flushes it to the local store, and for the other windows.
 */
export class ClientCollection<T = any> extends CollectionReads<T> implements DocumentCollection<T> {
  readonly collectionName: string;
  readonly owner: KnowledgeBaseId;
  readonly database: Database;
  readonly ReactiveStore: ReactiveStore<T>;
  readonly hasDatabaseStore: boolean;
  /** Whether edits are marked for the backend. They are also while none is configured, so that nothing is missing later. */
  readonly enableSyncing: boolean;
  readonly serverSyncModule?: ServerSyncModule;
  readonly syncState: CollectionSyncState;
  readonly windowSyncModule: WindowSyncModule;

  /** Changes that are to be written to the local store. Only where this thread owns it. */
  readonly storeQueue = new ChangeQueue();
  /** Changes that the heavy worker, or the windows, have yet to hear of. */
  readonly broadcastQueue = new ChangeQueue();
  /** When documents were removed, here or elsewhere, that have not come back since. */
  readonly deletedDocToTimestamp = new Map<string, number>();

  readonly tinyGraphLinkerConstructedFlag: WaitableFlag;
  /** Set once the graph knows every stored document. Writes wait for it. */
  readonly tinyGraphLoadedFlag: WaitableFlag;
  readonly createdDatabaseStoreOrNotPersistentFlag: WaitableFlag;
  /** Set while all documents are in memory. */
  readonly hasLoadedReactiveStoreFlag: WaitableFlag;
  /** Set once the collection has done the part of loading that it does at the start. */
  readonly hasInitialized: WaitableFlag;

  tinyGraphLinker?: Linker;
  DatabaseStore?: ClientDatabaseStore;
  DatabaseDeletedStore?: ClientDatabaseStore;
  closed = false;

  private readonly loading: CollectionLoading<T>;
  private readonly writes: CollectionWrites<T>;
  private readonly exchange: CollectionExchange;
  readonly flush: CollectionFlush;

  constructor(readonly options: ClientCollectionOptions<T>) {
    super();
    const { collectionName, owner } = options;
    if (options.ownershipLevel === OwnershipLevel.BROWSER && owner !== BROWSER_OWNER) {
      throw new Error(`Owner must be 'browser' - ${owner}`);
    }
    this.collectionName = collectionName;
    this.owner = owner;
    this.database = options.database ?? getOrCreateDatabaseForOwner(owner);
    this.hasDatabaseStore = this.database.databaseStore !== DatabaseStoreType.None;
    this.enableSyncing = this.hasDatabaseStore && this.database.enableSyncing && (options.syncWithServer ?? true);

    const name = `${collectionName}_${owner}`;
    const hasNoLinker = !options.constructTinyGraphLinker;
    this.tinyGraphLinkerConstructedFlag = new WaitableFlag(`tinyGraphLinkerConstructedFlag_${name}`, hasNoLinker);
    this.tinyGraphLoadedFlag = new WaitableFlag(`tinyGraphLoadedFlag_${name}`, hasNoLinker);
    this.createdDatabaseStoreOrNotPersistentFlag = new WaitableFlag(
      `createdDatabaseStoreOrNotPersistentFlag.${name}`,
      !this.hasDatabaseStore,
    );
    this.hasLoadedReactiveStoreFlag = new WaitableFlag(`hasLoadedReactiveStoreFlag.${name}`);
    this.hasInitialized = new WaitableFlag(`hasInitialized.${name}`);

    this.ReactiveStore = new ReactiveStore(collectionName, this.database.databaseName, options.transformFunction);
    if (!hasNoLinker) this.ReactiveStore.createIndex(X_NUMBER_ID);
    for (const field of options.indexedFields ?? []) this.ReactiveStore.createIndex(field);

    const isSyncing = this.enableSyncing && serverSync().isConfigured;
    if (isSyncing) this.serverSyncModule = serverSync().createModule(this);
    this.syncState = new CollectionSyncState({
      collectionName,
      owner,
      isSyncing,
      stores: async () => (isSyncing ? this.database.getSyncStores() : undefined),
    });
    this.loading = new CollectionLoading(this);
    this.writes = new CollectionWrites(this);
    this.exchange = new CollectionExchange(this);
    this.flush = new CollectionFlush(this);

    this.windowSyncModule = new WindowSyncModule(this);

    this.database.addCollection(this);
    if (this.database.hasStarted) inBackground(this.database.startLateCollection(this));
    inBackground(this.constructTinyGraphLinker());
  }

  findOne(selector: Selector, options?: FindOptions): T | undefined {
    return this.ReactiveStore.findOne(selector, options);
  }

  findOneRaw(id: string): StoredDocument | undefined {
    return this.ReactiveStore.findOneRaw(id);
  }

  async findOneAsync(selector: Selector, options?: FindOptions): Promise<T | undefined> {
    return this.findOne(selector, options) ?? this.loading.findInStore(selector, options);
  }

  async findOneRawAsync(id: string): Promise<StoredDocument | undefined> {
    if (!this.findOneRaw(id)) await this.loading.findInStore(id);
    return this.findOneRaw(id);
  }

  findOneAsyncReactive(selector: Selector, options?: FindOptions): T | undefined {
    const found = this.findOne(selector, options);
    if (!found) this.loading.startFinding(selector);
    return found;
  }

  async findOneFromNumberIdAsync(numberId: number | undefined, options?: FindOptions): Promise<T | undefined> {
    if (!numberId) return undefined;
    const found = this.findOneFromNumberId(numberId, options);
    if (found) return found;
    await this.loading.ensureNumberIdFetched(numberId);
    return this.findOneFromNumberId(numberId, options);
  }

  findOneFromNumberIdAsyncReactive(numberId: number | undefined, options?: FindOptions): T | undefined {
    const found = this.findOneFromNumberId(numberId, options);
    if (!found && numberId) this.loading.startFindingNumberId(numberId);
    return found;
  }

  find(selector?: Record<string, unknown>, options?: FindOptions): StoreCursor<T> {
    return this.ReactiveStore.find(selector, options);
  }

  findAllNonReactive(): T[] {
    return this.ReactiveStore.findAllNonReactive();
  }

  insert(document: Record<string, unknown>, options?: InsertOptions<T>): Promise<T> {
    return this.writes.insert(document, options);
  }

  update(id: string, modifier: Modifier, options?: WriteOptions): Promise<void> {
    return this.writes.update(id, modifier, options);
  }

  updateMany(updates: readonly Update[], options?: WriteOptions): Promise<void> {
    return this.writes.updateMany(updates, options);
  }

  remove(id: string, options?: WriteOptions): Promise<void> {
    return this.writes.removeMany([{ _id: id }], options);
  }

  removeMany(removals: readonly Removal[], options?: WriteOptions): Promise<void> {
    return this.writes.removeMany(removals, options);
  }

  /** For the exchange between the windows, which holds up all other writes. */
  updateAtOnce(id: string, changes: ChangeSet): void {
    this.writes.updateAtOnce(id, changes);
  }

  /** Removes every document, here and, through the usual exchange, on other devices. The user cannot take it back. */
  async deleteEverythingFromSyncedCollection(): Promise<void> {
    if (!this.hasDatabaseStore) {
      throw new Error("Cannot deleteEverythingFromSyncedCollection if DatabaseStore is disabled");
    }
    await this.waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges();
    await waitUntilChangesAreStored("deleteEverythingFromSyncedCollection");
    const ids = await (await this.getDatabaseStore())!.primaryKeys();
    await writeGuarantee("deleteEverythingFromSyncedCollection", { pauseUndoRedo: true }, async () => {
      for (let start = 0; start < ids.length; start += REMOVED_AT_ONCE) {
        await this.removeMany(ids.slice(start, start + REMOVED_AT_ONCE).map((_id) => ({ _id })));
      }
    });
  }

  async mergeFromServer(states: DocumentState[], sent?: SentBefore): Promise<void> {
    const { ServerMerge } = await import("./stored/server_merge.ts");
    await this.syncState.ensureLoaded();
    const sentBefore = sent ?? { lastSync: this.syncDataInMemory!.lastSync, textTimes: new Set() };
    await writeGuarantee("receivedSyncUpdates", async () => {
      await new ServerMerge(this, this.writes, sentBefore, this.exchange.received).merge(states);
      this.exchange.noteServerChanges();
    });
  }

  /** In the heavy worker: windows are told once more what only memory holds. */
  broadcastUnstored(): void {
    for (const { changed, removed } of this.flush.unstoredChanges()) {
      for (const id of changed.keys()) if (this.findOneRaw(id)) this.broadcastQueue.addWhole(id);
      for (const document of removed.values()) this.broadcastQueue.addRemoval(document);
    }
  }

  /** To be called when all is here that other devices have written. Edits after `since` were not sent before. */
  settleReceived(since: number): Promise<void> {
    return this.exchange.settleReceived(since);
  }

  /** `isStagedForDeletion` knows of them from then on, however long ago they were removed. */
  recallRemovals(ids: string[]): Promise<StoredDocument[]> {
    return this.writes.recallRemovals(ids);
  }

  isStagedForDeletion(id: string): boolean {
    // The first look for a text reads all of it, and whoever loads many documents asks for each.
    return this.deletedDocToTimestamp.size > 0 && this.deletedDocToTimestamp.has(id);
  }

  wasRemoved(id: string): Promise<boolean> {
    return this.writes.wasRemoved(id);
  }

  didFetchId(id: string): boolean {
    return this.loading.didFetchId(id);
  }

  close(): void {
    this.closed = true;
  }

  // Loading

  get loadState(): LoadState {
    return this.loading.state;
  }

  initializeFromDatabaseStore(): Promise<void> {
    return this.loading.initialize();
  }

  /** Brings read documents into memory, unless they are there already or were removed meanwhile. */
  ensureDocsExistFromQuery(documents: StoredDocument[], reason: string): Promise<void> {
    return this.loading.ensureDocsExistFromQuery(documents, reason);
  }

  /** Starts reading all documents of a lazy collection. With a million notes this takes long and much memory. */
  ensureFullDBLoadedIntoReactiveStore__I_ACKNOWLEDGE_THIS_IS_VERY_BAD_IF_IT_HAPPENS_TO_EXISTING_USERS__(
    _reason: string,
  ): void {
    this.loading.startLoadingAll();
  }

  async getDatabaseStore(options: { skipTinyGraphLoader?: boolean } = {}): Promise<ClientDatabaseStore | undefined> {
    if (!this.hasDatabaseStore) return undefined;
    await this.createdDatabaseStoreOrNotPersistentFlag.waitUntilTrue();
    if (!options.skipTinyGraphLoader) await this.tinyGraphLoadedFlag.waitUntilTrue();
    return this.DatabaseStore;
  }

  isInLazyLoadState(): boolean {
    return !this.hasLoadedReactiveStoreFlag.getReactive();
  }

  hasLoadedReactiveStore(): boolean {
    return this.loading.canAnswer();
  }

  async waitUntilReactiveStoreLoaded(): Promise<void> {
    await this.loading.waitUntilItCanAnswer();
  }

  clearZibFromReactiveStoreToFreeMemory(): number {
    return releaseUnusedDocuments(this, this.loading);
  }

  // The graph index

  /** Called by the graph's loader: tells the graph what the local store holds that it does not know yet. */
  loadTinyGraph(rebuildNumberIds: boolean, reportProgress?: ReportProgress): Promise<boolean> {
    return loadGraphOfCollection(this, rebuildNumberIds, reportProgress);
  }

  markTinyGraphFinishedLoading(): void {
    this.tinyGraphLoadedFlag.set(true);
  }

  protected isGraphLoadedReactive(): boolean {
    return this.tinyGraphLoadedFlag.getReactive();
  }

  async getTinyGraphLinker(): Promise<Linker | undefined> {
    await this.tinyGraphLinkerConstructedFlag.waitUntilTrue();
    return this.tinyGraphLinker;
  }

  // Synchronisation

  get syncDataInMemory(): SyncData | undefined {
    return this.syncState.inMemory;
  }

  isNotDoingFirstSync(): boolean {
    return this.syncState.finishedFirstSyncFlag.triggered;
  }

  strictHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean {
    const isFinished = this.syncState.finishedFirstSyncFlag.getReactive();
    return !this.syncState.isApplyingStagedChangesFlag.getReactive() && isFinished;
  }

  forDisplayHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean {
    const isFinished = this.syncState.hasFinishedFirstSyncForDisplay();
    return !this.syncState.isApplyingStagedChangesFlag.getReactive() && isFinished;
  }

  addReceivedSyncUpdateListener(listener: () => void): () => void {
    return this.exchange.receivedSyncUpdateListeners.addListener(listener);
  }

  whenReceived(): Promise<void> | undefined {
    return this.exchange.whenReceived();
  }

  async waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges(): Promise<void> {
    await this.database.importEnd;
    await this.syncState.finishedFirstSyncFlag.waitUntilTrue();
    await this.syncState.isApplyingStagedChangesFlag.waitUntilFalse();
  }

  async waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges(): Promise<void> {
    await this.waitUntilReactiveStoreLoaded();
    await this.waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges();
  }

  // The other windows

  /** In a window: everything that it changed since the last call, for the heavy worker. */
  takeMadeChanges(clientId: string): MadeChanges | undefined {
    return this.exchange.takeMadeChanges(clientId);
  }

  /** In the heavy worker: takes in what a window has changed, in the order of the calls. */
  applyMadeChanges(changes: MadeChanges): Promise<void> {
    return this.exchange.applyMadeChanges(changes);
  }

  /** In the heavy worker: everything that all windows have yet to hear of. */
  takeMergedChanges(): MergedChanges | undefined {
    return this.exchange.takeMergedChanges();
  }

  /** In a window: takes in what the heavy worker tells, in the order of the calls. */
  applyMergedChanges(changes: MergedChanges): Promise<void> {
    return this.exchange.applyMergedChanges(changes);
  }

  private async constructTinyGraphLinker(): Promise<void> {
    const construct = this.options.constructTinyGraphLinker;
    if (!construct) return;
    const name = `constructTinyGraphLinker.${this.collectionName}.${this.owner}`;
    this.tinyGraphLinker = await runJob(JobCategory.GRAPH, name, () => construct(this));
    this.tinyGraphLinkerConstructedFlag.set(true);
  }
}
