/*
 * Holds the documents of one knowledge base in a `ReactiveStore` and answers the calls of a
 * document collection without a database behind it. The constructor starts building the linker;
 * inserts and updates wait for it, because number ids have to be allocated before the graph and
 * the store change together. Lookups of a single document try the own store first and then the
 * fallback collection, whose documents are copied and given this owner. Two flags order the start:
 * one for the linker, one for the documents.
 */
import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { generateId } from "../ids/document_id.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { DatabaseStoreType } from "../ids/ownership.ts";
import type { BackgroundJobManager } from "../jobs/background_job_manager.ts";
import { CollectionReads } from "./collection_reads.ts";
import { getOrCreateDatabaseForOwner } from "./database.ts";
import type {
  DocumentCollection,
  FindOptions,
  InsertOptions,
  Modifier,
  Removal,
  Selector,
  Update,
} from "./document_collection.ts";
import type { Linker } from "./linker.ts";
import { ReactiveStore } from "./memory/reactive_store.ts";
import type { StoreCursor } from "./memory/store_cursor.ts";

export interface InMemoryCollectionOptions<T> {
  knowledgeBaseId: KnowledgeBaseId;
  transformFunction: (document: StoredDocument) => T;
  /** The knowledge base's id when not given. */
  collectionName?: string;
  /** Fields to look documents up by, besides their number id. */
  indexedFields?: string[];
  /** An empty list makes a collection that counts as loaded. Without one, `loadDocsIntoMemory` has to follow. */
  documents?: StoredDocument[];
  /**
   * Runs inside the constructor, when the store and its indexes exist but no document does. It
   * must not wait for an `insert` into the collection it gets: inserts wait until the linker is
   * built, so neither would end.
   */
  constructTinyGraphLinker?: (collection: InMemoryCollection<T>) => Linker | Promise<Linker>;
  /** Derives fields after updates, as in stored collections. */
  getBackgroundJobManager?: () => Promise<BackgroundJobManager | undefined>;
  /** A collection whose documents show through this one, as if they belonged to this knowledge base. */
  fallbackCollection?: DocumentCollection<T>;
}

/**
 * With 2500 documents, loading pauses after the 1000th and the 2000th, so that other work gets a
 * turn.
 */
const DOCUMENTS_BETWEEN_TICKS = 1000;

/** The documents of a knowledge base that is neither stored nor synced, such as an article that the user reads. */
export class InMemoryCollection<T = any> extends CollectionReads<T> implements DocumentCollection<T> {
  readonly collectionName: string;
  readonly owner: KnowledgeBaseId;
  readonly ReactiveStore: ReactiveStore<T>;
  readonly fallbackCollection?: DocumentCollection<T>;
  readonly hasDatabaseStore = false;
  readonly hasLoadedDocs = new WaitableFlag("_hasLoadedDocs");
  /** Set once the linker is built, also for a collection that has none. */
  readonly tinyGraphLinkerLoadedFlag = new WaitableFlag("tinyGraphLinkerLoadedFlag");
  tinyGraphLinker?: Linker;
  isClosed = false;

  private readonly transformFunction: (document: StoredDocument) => T;
  private readonly getBackgroundJobManager: InMemoryCollectionOptions<T>["getBackgroundJobManager"];

  constructor(options: InMemoryCollectionOptions<T>) {
    super();
    this.owner = options.knowledgeBaseId;
    this.collectionName = options.collectionName ?? options.knowledgeBaseId;
    this.transformFunction = options.transformFunction;
    this.fallbackCollection = options.fallbackCollection;
    this.getBackgroundJobManager = options.getBackgroundJobManager;
    this.ReactiveStore = new ReactiveStore(this.collectionName, "", options.transformFunction);
    // Indexes come before documents, since `ReactiveStore` logs an error for an index that is
    // created when documents exist.
    for (const field of [X_NUMBER_ID, ...(options.indexedFields ?? [])]) this.ReactiveStore.createIndex(field);
    getOrCreateDatabaseForOwner(this.owner, DatabaseStoreType.None).setEnableSyncing(false);
    // Not waited for, as a constructor cannot wait. Documents may be handed over at once all the
    // same, since each `insert` waits for the linker.
    void this.buildLinker(options.constructTinyGraphLinker);
    if (options.documents) void this.loadDocsIntoMemory(options.documents);
  }

  get knowledgeBaseId(): KnowledgeBaseId {
    return this.owner;
  }

  /** A document whose id is here already replaces the other one's fields. */
  async insert(document: Record<string, unknown>, options?: InsertOptions<T>): Promise<T> {
    if (this.isClosed) throw new Error("Collection is closed");
    const linker = await this.getTinyGraphLinker();
    // The later keys win: an `owner` in the given document is replaced, and an id is generated
    // only when `_id` is null or absent. The number id below goes into this copy, not into the
    // caller's object.
    const copy: StoredDocument = { ...document, _id: (document._id as string) ?? generateId(), owner: this.owner };
    await linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges([copy._id], [copy], "Present", "mutate", {
      allowAllocateNumberIds: true,
    });
    // Has to precede the store's `upsert`, which files the document under its number id; `remove`
    // later reads the number from there.
    if (linker) copy[X_NUMBER_ID] = linker.upsert(copy);
    this.ReactiveStore.upsert(copy);
    const inserted = this.ReactiveStore.transformedDocs.get(copy._id)!;
    options?.onInserted?.(inserted);
    return inserted;
  }

  async update(id: string, modifier: Modifier): Promise<void> {
    const linker = await this.getTinyGraphLinker();
    await linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges([id], [modifier.$set], "Missing", "mutate", {
      allowAllocateNumberIds: true,
    });
    const jobs = await this.getBackgroundJobManager?.();
    // Looked up only after the waits, as the document may have gone meanwhile. From here on
    // nothing waits, so store and graph change in one go. A document that only the fallback has is
    // not found here and stays unchanged.
    const document = this.ReactiveStore.findOneRaw(id);
    if (!document) return;
    const change = { before: document, changes: modifier.$set };
    // Taken before the write, because the store changes this same document object in place. That
    // is also how `linker.update` below gets the new values.
    const stubs = jobs?.createSnapshotStubsBeforeZibChange(this.owner, change) ?? [];
    this.ReactiveStore.update(id, modifier);
    linker?.update(id, document);
    jobs?.finishConstructingJobInstances(this.owner, stubs, id, this.ReactiveStore.transformedDocs.get(id));
  }

  async updateMany(updates: readonly Update[]): Promise<void> {
    for (const { _id, set } of updates) await this.update(_id, { $set: set });
  }

  async remove(id: string): Promise<void> {
    // Read first, since it goes with the document. Without a number id the graph is left alone.
    const numberId = this.ReactiveStore.findOneRaw(id)?.[X_NUMBER_ID];
    this.ReactiveStore.remove(id);
    if (numberId) this.tinyGraphLinker?.remove(id, numberId);
  }

  async removeMany(removals: readonly Removal[]): Promise<void> {
    for (const { _id } of removals) await this.remove(_id);
  }

  /**
   * Inserts one by one and reports the collection as loaded only after the last, so whoever waits
   * for `hasLoadedDocs` finds all of them.
   */
  async loadDocsIntoMemory(documents: StoredDocument[]): Promise<void> {
    for (const [position, document] of documents.entries()) {
      await this.insert(document);
      if ((position + 1) % DOCUMENTS_BETWEEN_TICKS === 0) await waitOneTick();
    }
    this.hasLoadedDocs.set(true);
  }

  close(): void {
    this.isClosed = true;
  }

  clear(): void {
    this.ReactiveStore.clear();
  }

  findOne(selector: Selector, options?: FindOptions): T | undefined {
    return (
      this.ReactiveStore.findOne(selector, options) ?? this.asOwn(this.fallbackCollection?.findOne(selector, options))
    );
  }

  async findOneAsync(selector: Selector, options?: FindOptions): Promise<T | undefined> {
    return (
      this.findOne(selector, options) ?? this.asOwn(await this.fallbackCollection?.findOneAsync(selector, options))
    );
  }

  findOneAsyncReactive(selector: Selector, options?: FindOptions): T | undefined {
    return this.findOne(selector, options);
  }

  findOneRaw(id: string): StoredDocument | undefined {
    const own = this.ReactiveStore.findOneRaw(id);
    if (own) return own;
    const borrowed = this.fallbackCollection?.findOneRaw(id);
    // A new object each time, so that the fallback's document keeps its own owner. Nested values
    // are still shared with it and must not be changed through the copy.
    return borrowed && { ...borrowed, owner: this.owner };
  }

  async findOneFromNumberIdAsync(numberId: number | undefined, options?: FindOptions): Promise<T | undefined> {
    return this.findOneFromNumberId(numberId, options);
  }

  findOneFromNumberIdAsyncReactive(numberId: number | undefined, options?: FindOptions): T | undefined {
    return this.findOneFromNumberId(numberId, options);
  }

  /**
   * Searches cover only what was put in here; documents of the fallback come up only when a single
   * one is looked up.
   */
  find(selector?: Record<string, unknown>, options?: FindOptions): StoreCursor<T> {
    return this.ReactiveStore.find(selector, options);
  }

  findAllNonReactive(): T[] {
    return this.ReactiveStore.findAllNonReactive();
  }

  protected isGraphLoadedReactive(): boolean {
    return this.tinyGraphLinkerLoadedFlag.getReactive();
  }

  async getTinyGraphLinker(): Promise<Linker | undefined> {
    await this.tinyGraphLinkerLoadedFlag.waitUntilTrue();
    return this.tinyGraphLinker;
  }

  isStagedForDeletion(_id: string): boolean {
    return false;
  }

  async wasRemoved(_id: string): Promise<boolean> {
    return false;
  }

  /** Everything is in memory: a lookup that misses is final. */
  didFetchId(_id: string): boolean {
    return true;
  }

  hasLoadedReactiveStore(): boolean {
    // Speaks for the fallback alone: own documents that are still loading do not make this false.
    return this.fallbackCollection?.hasLoadedReactiveStore() ?? true;
  }

  isInLazyLoadState(): boolean {
    return !this.hasLoadedDocs.getReactive();
  }

  strictHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean {
    return this.hasLoadedDocs.getReactive();
  }

  forDisplayHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean {
    return this.hasLoadedDocs.getReactive();
  }

  /** Nothing comes from other devices. */
  whenReceived(): undefined {}

  addReceivedSyncUpdateListener(): () => void {
    return () => {};
  }

  async waitUntilReactiveStoreLoaded(): Promise<void> {
    await this.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  }

  async waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges(): Promise<void> {
    // Lookups reach into the fallback, so both have to be loaded.
    await this.hasLoadedDocs.waitUntilTrue();
    await this.fallbackCollection?.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  }

  async waitUntilFinishedFirstLoginSyncAndNotApplyingStagedChanges(): Promise<void> {
    await this.hasLoadedDocs.waitUntilTrue();
  }

  clearZibFromReactiveStoreToFreeMemory(): number {
    return 0;
  }

  deleteEverythingFromSyncedCollection(): Promise<void> {
    throw new Error("Unimplemented");
  }

  private async buildLinker(construct: InMemoryCollectionOptions<T>["constructTinyGraphLinker"]): Promise<void> {
    // Assigned before the flag is set, since whoever waits for the flag reads this field right
    // after.
    this.tinyGraphLinker = await construct?.(this);
    this.tinyGraphLinkerLoadedFlag.set(true);
  }

  /** A copy of a borrowed document that says it belongs here. */
  private asOwn(borrowed: T | undefined): T | undefined {
    const id = (borrowed as StoredDocument | undefined)?._id;
    // Only the id is taken from the borrowed view. `findOneRaw` fetches the plain document under
    // this owner, and the transform makes a view of it for this collection, anew at each lookup.
    return id === undefined ? undefined : this.transformFunction(this.findOneRaw(id)!);
  }
}
