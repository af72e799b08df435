/*
 * Moves stored documents of one collection into memory, either all at once or one by one as they
 * are looked up. A bulk load, a batched lookup by id or number, and a lookup by selector all end
 * in the same step, which links the missing documents in the graph and then adds them to the
 * reactive store. Lookups hand back nothing from the read itself: callers ask the collection again
 * afterwards, so what memory holds wins over the row. The load state decides which way is open,
 * and initialization has to open the stores before anything is read.
 */
import { type StoredDocument, X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import { deletedTableOf } from "../../local_store/schema.ts";
import { storageRole } from "../../needs.ts";
import type { ClientCollection, LoadState } from "../client_collection.ts";
import type { FindOptions, Selector } from "../document_collection.ts";
import { inBackground } from "../in_background.ts";
import { SelectorMatcher } from "../memory/selector_matcher.ts";
import { BatchedLookups } from "./batched_lookups.ts";

/**
 * A full load of 2500 documents goes in as slices of 1000, 1000 and 500, with a tick after each so
 * that other work gets a turn.
 */
const ADDED_AT_ONCE = 1000;

/** Brings the documents of a collection from the local store into memory: all at the start, or each when it is missed. */
export class CollectionLoading<T> {
  /**
   * Moves only forward: "Lazy", "LoadingRequested", "Loading", "Full". A collection without the
   * lazy option starts at the second.
   */
  state: LoadState;

  private readonly byId = new BatchedLookups<string>((ids) =>
    this.fetch("processFindOneDatabaseStoreQueue", ids.length, (store) => store.bulkGet(ids)),
  );
  private readonly byNumberId = new BatchedLookups<number>((numberIds) =>
    this.fetch("processFindOneFromNumberIdDatabaseStoreQueue", numberIds.length, (store) =>
      store.bulkGetFromNumberIds(numberIds),
    ),
  );

  constructor(private readonly collection: ClientCollection<T>) {
    this.state = collection.options.lazyLoadFromDatabaseStore ? "Lazy" : "LoadingRequested";
  }

  async initialize(): Promise<void> {
    const { collection } = this;
    const { collectionName, owner } = collection;
    await runJob(JobCategory.LOADING, `initializeFromDatabaseStore.${collectionName}.${owner}`, async () => {
      if (collection.hasDatabaseStore) await this.openStores();
      // The graph loads from these stores, and links what is read here.
      await collection.tinyGraphLoadedFlag.waitUntilTrue();
      // Read only after the waits above, so a request made by startLoadingAll in the meantime is
      // served here.
      if (this.state === "LoadingRequested") await this.loadAll();
      // Not awaited: the sync record is read once the whole database has started, which waits for this call.
      inBackground(collection.syncState.ensureLoaded());
      collection.hasInitialized.set(true);
    });
  }

  /**
   * Only the first call on a lazy collection has an effect. Before initialization it just leaves
   * the request in the state, and initialize carries it out; afterwards it starts the load itself.
   */
  startLoadingAll(): void {
    if (this.state !== "Lazy") return;
    this.state = "LoadingRequested";
    if (this.collection.hasInitialized.triggered) inBackground(this.loadAll());
  }

  /** Everything is in memory, or is found when somebody looks for it. Reactive. */
  canAnswer(): boolean {
    const { hasInitialized, hasLoadedReactiveStoreFlag } = this.collection;
    return (this.state === "Lazy" ? hasInitialized : hasLoadedReactiveStoreFlag).getReactive();
  }

  async waitUntilItCanAnswer(): Promise<void> {
    await this.collection.hasInitialized.waitUntilTrue();
    // The state is looked at after the first wait, because a lazy collection may have been asked
    // to load everything by then.
    if (this.state !== "Lazy") await this.collection.hasLoadedReactiveStoreFlag.waitUntilTrue();
  }

  /** For a document that is not in memory. */
  async findInStore(selector: Selector, options?: FindOptions): Promise<T | undefined> {
    const { collection } = this;
    // Once everything is loaded, a document that is not in memory is not in the store either, so
    // no read is made.
    if (!selector || this.state === "Full") return undefined;
    if (!this.readsOnDemand) {
      await collection.hasLoadedReactiveStoreFlag.waitUntilTrue();
      return collection.findOne(selector, options);
    }
    if (typeof selector !== "string") return this.findBySelector(selector, options);
    // The row stays in the store until the removal is flushed; reading it would find a document
    // that is already gone for the user.
    if (collection.isStagedForDeletion(selector)) return undefined;
    await this.byId.ensureFetched(selector);
    return collection.findOne(selector, options);
  }

  /** Readers are woken when the document has come. */
  startFinding(selector: Selector): void {
    if (typeof selector === "string" && this.byId.wasFetched(selector)) return;
    inBackground(this.findInStore(selector));
  }

  startFindingNumberId(numberId: number): void {
    if (!this.byNumberId.wasFetched(numberId)) inBackground(this.ensureNumberIdFetched(numberId));
  }

  async ensureNumberIdFetched(numberId: number): Promise<void> {
    if (this.readsOnDemand) await this.byNumberId.ensureFetched(numberId);
    else await this.collection.hasLoadedReactiveStoreFlag.waitUntilTrue();
  }

  /**
   * True does not mean that the document exists: in state "Full" it holds for an unknown id too.
   */
  didFetchId(id: string): boolean {
    return this.state === "Full" || this.byId.wasFetched(id);
  }

  isBeingFound(document: StoredDocument): boolean {
    return this.byId.isUnderWay(document._id) || this.byNumberId.isUnderWay(document[X_NUMBER_ID]);
  }

  /** The document left memory: the next look reads it again. */
  forget(document: StoredDocument): void {
    this.byId.forget(document._id);
    this.byNumberId.forget(document[X_NUMBER_ID]);
  }

  async ensureDocsExistFromQuery(documents: StoredDocument[], reason: string): Promise<void> {
    const { collection } = this;
    await collection.tinyGraphLoadedFlag.waitUntilTrue();
    const { ReactiveStore } = collection;
    // Applied twice: before the linking, to spare needless work, and again after it, because
    // during the waits another lookup may have added the document or somebody may have removed it.
    const isWanted = ({ _id }: StoredDocument) => !collection.isStagedForDeletion(_id) && !ReactiveStore.docs.has(_id);
    const missing = documents.filter(isWanted);
    if (missing.length === 0) return;
    const linker = await collection.getTinyGraphLinker();
    await linker?.onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(missing, "find", reason);
    ReactiveStore.ensureDocsExist(missing.filter(isWanted));
  }

  /** Even while all documents are being read: with many of them that takes long. */
  private get readsOnDemand(): boolean {
    // Asks the option and not the state "Lazy", since startLoadingAll ends that state long before
    // the documents are there.
    return Boolean(this.collection.options.lazyLoadFromDatabaseStore) && this.state !== "Full";
  }

  private async openStores(): Promise<void> {
    const { collection } = this;
    const { collectionName, database } = collection;
    const tables = [collectionName, deletedTableOf(collectionName)];
    const [store, deletedStore] = await Promise.all(tables.map((table) => database.getClientDatabaseStore(table)));
    if (storageRole().ownsLocalStore) {
      const times = await Promise.all([store, deletedStore].map((table) => table!.greatestNumber(Y_LAST_LOCAL_TIME)));
      // The clock must pass the times in both tables: with 500 as the greatest among the documents
      // and 720 among the deleted ones, it is sealed up to 720.
      database.storeClock.sealUpTo(Math.max(...times));
    }
    // Together: a flush may come at any time and needs both.
    collection.DatabaseStore = store;
    collection.DatabaseDeletedStore = deletedStore;
    collection.createdDatabaseStoreOrNotPersistentFlag.set(true);
  }

  private async loadAll(): Promise<void> {
    const { collection } = this;
    this.state = "Loading";
    await runJob(JobCategory.LOADING, `loadAll.${collection.collectionName}.${collection.owner}`, async () => {
      // Without a store the list is empty, and the load still ends as "Full", which releases those
      // who wait.
      const documents = (await collection.DatabaseStore?.fetchAll()) ?? [];
      for (let start = 0; start < documents.length; start += ADDED_AT_ONCE) {
        await this.ensureDocsExistFromQuery(documents.slice(start, start + ADDED_AT_ONCE), "loadAll");
        await waitOneTick();
      }
    });
    // Set before the flag, so that whoever the flag wakes no longer reads on demand.
    this.state = "Full";
    collection.hasLoadedReactiveStoreFlag.set(true);
    collection.options.finishedLoadingCallback?.();
  }

  private async findBySelector(selector: Record<string, unknown>, options?: FindOptions): Promise<T | undefined> {
    const { collection } = this;
    const store = await collection.getDatabaseStore();
    const stored = await store?.get(selector);
    if (!stored) return undefined;
    // Leaves a document that is already in memory as it is, so the check below sees the newer
    // version and not the row.
    await this.ensureDocsExistFromQuery([stored], "findOneAsync");
    // Memory may know better than the row: the document was changed or removed since.
    const current = collection.findOneRaw(stored._id);
    return new SelectorMatcher(selector).matches(current) ? collection.findOne(stored._id, options) : undefined;
  }

  private async fetch(
    jobName: string,
    count: number,
    read: (store: NonNullable<ClientCollection["DatabaseStore"]>) => Promise<StoredDocument[]>,
  ): Promise<void> {
    const { collection } = this;
    await runJob(JobCategory.READING, `${jobName}_${count}`, async () => {
      const store = await collection.getDatabaseStore();
      if (store) await this.ensureDocsExistFromQuery(await read(store), jobName);
    });
  }
}
