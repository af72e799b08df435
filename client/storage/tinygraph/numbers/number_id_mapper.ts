/*
 * Gives the documents of two collections their graph numbers and fills the id maps ahead of
 * writes. Preparation waits for the graph, settles the number of each document, then brings the
 * ids it names and those it is linked to into the maps, so that the synchronous writes find them
 * there. An abstract class holds this flow; its two subclasses pass the steps on the graph to
 * `TinyGraph`. Both send named ids to the mapper of the Zibs, which for Zibs is the same object,
 * so that one must exist before documents are linked.
 */
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { type StoredDocument, SyncFieldKeys, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type { DocumentCollection } from "../../documents/document_collection.ts";
import type {
  AddToTransaction,
  Linker,
  LinkMode,
  LinkOptions,
  NodeLoadStatus,
  RemoveLinkOptions,
} from "../../documents/linker.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import type { DocumentPart } from "../../local_store/document_part.ts";
import { isRunningWindowReceivers, waitUntilDoneRunningWindowReceivers } from "../../locks/window_receivers.ts";
import { storageRole } from "../../needs.ts";
import { cardReader, type IdSource } from "../needs.ts";
import type { TinyGraph } from "../tiny_graph.ts";
import { partOfZibs } from "../zib_document.ts";
import { heavyWorkerIds } from "./heavy_worker_ids.ts";
import type { TinyGraphIdMap } from "./id_map.ts";
import { NumberIdBatch } from "./number_id_batch.ts";

const CHUNK = 10_000;
/** So many documents are looked at before the page gets its turn. Loading has longer steps: nobody works meanwhile. */
const SLICE = 500;

interface Entry {
  _id: string;
  /** Who names it. */
  debug?: string;
}

/**
 * What is the same for Zibs and cards: giving documents their numbers, and bringing every id that a write will touch into
 * the id maps before it, so that the write itself never waits.
 */
abstract class NumberIdMapper implements Linker {
  protected abstract readonly idMap: TinyGraphIdMap;
  /**
   * Ids whose number `allocateMissing` is waiting for. An id enters before the first await, so
   * that a second caller sees it in time.
   */
  private readonly missingIdsBeingAllocated = new Set<string>();
  /**
   * One flag for all ids: it turns false when the set above is empty, so a caller may also wait
   * for ids that it did not ask for.
   */
  private readonly missingIdsBeingAllocatedCurrently = new WaitableFlag("missingIdsBeingAllocatedCurrently");
  private readonly batch: NumberIdBatch;
  private readonly source: IdSource;

  constructor(
    readonly tinyGraph: TinyGraph,
    readonly collection: DocumentCollection,
  ) {
    // The heavy worker knows no knowledge bases that live in memory.
    const allocatesItself = storageRole().ownsLocalStore || !tinyGraph.useSQL;
    this.source = allocatesItself ? tinyGraph : heavyWorkerIds;
    // Nothing is fetched here; the batch calls this when `ensure` first needs numbers.
    this.batch = new NumberIdBatch(() => this.source.nextBatch(collection.owner, collection.collectionName));
  }

  abstract get linkedPart(): DocumentPart;
  abstract getNodeLoadStatus(numberId: number): NodeLoadStatus;
  /**
   * The bare write. Callers go through `setNodeLoadStatus`, which first makes room for the number.
   */
  protected abstract writeNodeLoadStatus(id: string, numberId: number, status: NodeLoadStatus): void;
  abstract ensureCapacityUpToNumberId(numberId: number): void;
  abstract upsert(document: StoredDocument): number;
  abstract update(id: string, document: StoredDocument): void;
  protected abstract removeNode(id: string, numberId: number, options?: RemoveLinkOptions): void;
  protected abstract renumber(id: string, from: number, to: number): void;
  /** The Zibs that a document or change set names. */
  protected abstract linkedIds(documentOrChanges: Record<string, unknown>): string[];
  /** The Zibs that the graph links from the node so far. */
  protected abstract existingLinkedNumberIds(numberId: number): number[];
  /** Who gives numbers to the Zibs that documents of this collection name. */
  protected abstract get linkedMapper(): NumberIdMapper;

  /**
   * Mode "find" leaves out documents staged for deletion. Mode "mutate" may change the documents
   * themselves: where the local store is owned, `decideNumbers` overwrites their number in place.
   */
  async onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(
    documents: StoredDocument[],
    mode: LinkMode,
    debugName: string,
    options: LinkOptions = {},
  ): Promise<void> {
    const name = `ensureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs.${documents.length}.${debugName}`;
    await runJob(JobCategory.GRAPH, name, async () => {
      if (!options.skipWaitForOtherWindows) await this.tinyGraph.waitUntilLoaded();
      const isGone = ({ _id }: StoredDocument) => mode === "find" && this.collection.isStagedForDeletion(_id);
      const remaining = documents.filter((document) => !isGone(document));
      // During a first load, nothing waits for other windows.
      const isFirstLoad = options.skipWaitForOtherWindows || options.allowMutateWASMGraphSetIdsToMissingOnFirstLoad;
      const numberIds = remaining.map((document) => document[X_NUMBER_ID]);
      if (!isFirstLoad) await this.waitForWindowSyncIfGraphIsBehind(numberIds, `ensureIds-${debugName}`);
      // Has to come before the loop, which throws for a document without a number and ties the map
      // to whatever number stands there.
      if (mode === "mutate" && storageRole().ownsLocalStore) await this.decideNumbers(remaining);
      for (const document of remaining) {
        if (!document[X_NUMBER_ID]) throw new Error(`Missing numberId for ${document._id} (${debugName})`);
        const known = this.idMap.getNumberIdFromCache(document._id) ?? document[X_NUMBER_ID];
        // The number in the document wins over the map. If the map says 12 and the document 30,
        // the node moves from 12 to 30 before `takeNumber` ties the id to 30.
        if (known !== document[X_NUMBER_ID]) this.renumber(document._id, known, document[X_NUMBER_ID]);
        this.takeNumber(document._id, document[X_NUMBER_ID], `ensureIds-${debugName}`);
      }
      // The documents' own ids stand in the map by now, so the call below has work left only for
      // the ids that they name.
      const ids = remaining.map((document) => document._id);
      await this.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(ids, remaining, "Missing", mode, {
        ...options,
        // A later write links everything that the document names.
        allowAllocateNumberIds: true,
      });
      await this.loadExistingWASMEdgeIntoCache(remaining);
    });
  }

  get isNamedByOthers(): boolean {
    return this.linkedMapper === this;
  }

  /**
   * Tells whether a write could go ahead without preparation: each named id must have its number
   * in the map. A document that names nothing passes.
   */
  canLinkAtOnce(document: StoredDocument): boolean {
    const { idMap } = this.linkedMapper;
    return this.linkedIds(document).every((id) => idMap.getNumberIdFromCache(id) !== undefined);
  }

  remove(id: string, numberId: number, options?: RemoveLinkOptions): void {
    if (!numberId) throw new Error(`Missing numberId for ${id} (remove)`);
    // The map is believed over the caller: with 12 in the map and 7 passed in, node 12 is removed.
    // A node that is a hole already is left alone.
    const known = this.idMap.getNumberIdFromCache(id) ?? numberId;
    if (this.isPresentOrMissing(known)) this.removeNode(id, known, options);
  }

  /**
   * Removes the present nodes that are not in the set; missing ones stay, since links may still
   * mean them. The id passed on is made up on purpose: `remove` finds no such id in the map and
   * falls back to the given number, whereas the real id would lead it to the node in use now.
   */
  removeAllBut(numberIds: ReadonlySet<number>): void {
    for (let numberId = 1; numberId <= this.idMap.lastNumberId; numberId++) {
      if (numberIds.has(numberId) || this.getNodeLoadStatus(numberId) !== "Present") continue;
      // Its own id has another number by now.
      this.remove(`former number ${numberId}`, numberId, { inInitialTinyGraphLoad: true });
    }
  }

  meet(id: string): Promise<void> {
    return this.idMap.meet(id);
  }

  /**
   * `ids` and `documentsOrChanges` run in parallel, one id for each entry. `status` is meant for
   * these ids alone; what they name is always entered as "Missing".
   */
  async allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(
    ids: string[],
    documentsOrChanges: Record<string, unknown>[],
    status: NodeLoadStatus,
    mode: LinkMode,
    options: LinkOptions = {},
  ): Promise<void> {
    if (ids.some((id) => !id)) throw new Error("Unexpected undefined _id  (allocateNumberIds)");
    const own = new Set(ids);
    const linked = new Map<string, Entry>();
    for (const [index, documentOrChanges] of documentsOrChanges.entries()) {
      // After loading, the page gets its turn at index 499, 999 and so on.
      if (index % SLICE === SLICE - 1 && this.tinyGraph.hasLoaded.triggered) await waitOneTick();
      // A change of some fields links everything that the document names, not only what is new.
      const stored = documentOrChanges._id ? undefined : this.collection.findOneRaw(ids[index]!);
      for (const _id of [...this.linkedIds(documentOrChanges), ...(stored ? this.linkedIds(stored) : [])]) {
        // If A and B are prepared together and A names B and C, only C is collected here. B waits
        // for the second pass, where it gets the caller's status instead of "Missing". Cards never
        // match, as their links lead into another id space.
        const isAllocatedBelow = this.linkedMapper === this && own.has(_id);
        if (!isAllocatedBelow && !linked.has(_id)) linked.set(_id, { _id, debug: ids[index] });
      }
    }
    await inChunks([...linked.values()], (entries) =>
      this.linkedMapper.allocateOrLoadStringIdsAndEnsureInCache(entries, "Missing", mode, options),
    );
    // The set has dropped repeated ids, so each is handled once.
    const itself = [...own].map((_id) => ({ _id, debug: "itself" }));
    await inChunks(itself, (entries) => this.allocateOrLoadStringIdsAndEnsureInCache(entries, status, mode, options));
  }

  /**
   * Ids that the map knows cost nothing. For the others the number comes from the local store or,
   * if `allowAllocateNumberIds` is set, is a new one; without that option an unknown id is
   * skipped, or throws when debugging asks for it.
   */
  async allocateOrLoadStringIdsAndEnsureInCache(
    allEntries: Entry[],
    status: NodeLoadStatus,
    mode: LinkMode,
    options: LinkOptions = {},
  ): Promise<void> {
    const entries = allEntries.filter(({ _id }) => this.idMap.getNumberIdFromCache(_id) === undefined);
    if (entries.length === 0) return;
    const ids = entries.map((entry) => entry._id);
    // `false` keeps the lookup from filling the map, because the loop below still decides which
    // pairs may enter. With `dontCheckForExistingIds` the list is empty, so each id counts as
    // having no number.
    const known = options.dontCheckForExistingIds ? [] : await this.idMap.getPossiblyMissingNumberIds(ids, false);
    const isFirstLoad = options.allowMutateWASMGraphSetIdsToMissingOnFirstLoad;
    const isStaged = (id: string) => mode === "find" && this.collection.isStagedForDeletion(id);
    if (mode === "find" && !isFirstLoad && !options.onlyAddToCacheIfPresentOrMissing) {
      const awaited = known.filter((_, index) => !isStaged(ids[index]!));
      await this.waitForWindowSyncIfGraphIsBehind(awaited, "allocateOrLoadStringIdsAndEnsureInCache");
    }
    for (const [index, { _id, debug }] of entries.entries()) {
      let numberId = known[index];
      if (numberId === undefined && options.allowAllocateNumberIds) {
        numberId = await this.allocateNextNumberId(_id, status);
      }
      if (numberId === undefined) {
        if (options.debuggingThrowOnMissingNumberIds) throw new Error(`Couldn't find id for ${_id}`);
        continue;
      }
      if (isStaged(_id)) continue;
      // `takeNumber` would turn a hole into a missing node; callers with this option want no new
      // nodes.
      if (options.onlyAddToCacheIfPresentOrMissing && !this.isPresentOrMissing(numberId)) continue;
      this.takeNumber(_id, numberId, debug);
    }
  }

  /** The number of a document that has none yet. Two callers who ask for one id get one number. */
  async allocateNextNumberId(id: string, status: NodeLoadStatus): Promise<number> {
    // Every wait can change the picture, so each round looks at the map afresh. Two callers asking
    // for one missing id: the first puts it into the set and asks the source, the second waits and
    // then finds the number in the map.
    while (true) {
      if (this.missingIdsBeingAllocated.has(id)) await this.missingIdsBeingAllocatedCurrently.waitUntilFalse();
      const before = this.idMap.getNumberIdFromCache(id);
      if (before !== undefined) return before;
      if (status === "Missing") return this.allocateMissing(id);
      await this.batch.ensure();
      // From here on nothing is awaited: others take numbers from the same batch.
      if (this.missingIdsBeingAllocated.has(id)) continue;
      // Or another caller has finished already; taking a number now would give the id a second
      // one.
      const meanwhile = this.idMap.getNumberIdFromCache(id);
      if (meanwhile !== undefined) return meanwhile;
      const numberId = this.batch.take();
      // An empty batch means that others took the last numbers, and the loop fetches again.
      if (numberId !== undefined) return this.assign(id, numberId, status);
    }
  }

  /**
   * Where the local store is owned, documents from windows keep the number that their id has here. It is another one when
   * two windows named the id for the first time at once, or when all numbers were given anew.
   */
  private async decideNumbers(documents: StoredDocument[]): Promise<void> {
    const known = await this.idMap.getPossiblyMissingNumberIds(documents.map(({ _id }) => _id));
    for (const [index, document] of documents.entries()) {
      // Say a document arrives with number 30. If its id is known here as 12, it becomes 12. If
      // the id is unknown but node 30 is in use, 30 belongs to another id and a new number is
      // allocated. If the id is unknown and 30 is free, it keeps 30.
      const isOthers = known[index] === undefined && this.isPresentOrMissing(document[X_NUMBER_ID]);
      const own = isOthers ? await this.allocateNextNumberId(document._id, "Missing") : known[index];
      if (own !== undefined) document[X_NUMBER_ID] = own;
    }
  }

  /** Others may know more nodes than this thread has heard of. They are missing here until their documents come. */
  private takeNumber(id: string, numberId: number, debug: string | undefined): void {
    // The order matters: room first, then the status, then the map, which throws for a node that
    // is not in use.
    this.ensureCapacityUpToNumberId(numberId);
    if (!this.isPresentOrMissing(numberId)) this.setNodeLoadStatus(id, numberId, "Missing");
    this.storeIdInMemoryCache(id, numberId, "allocate", debug);
  }

  /** Lets every link that the graph holds from these documents be undone later without waiting. */
  async loadExistingWASMEdgeIntoCache(documents: StoredDocument[]): Promise<void> {
    const linked = new Set<number>();
    for (const document of documents) {
      const numberId = document[X_NUMBER_ID];
      // Staged documents and holes are skipped. The set asks for a target once, even if many
      // documents link to it.
      if (this.collection.isStagedForDeletion(document._id) || !this.isPresentOrMissing(numberId)) continue;
      for (const target of this.existingLinkedNumberIds(numberId)) linked.add(target);
    }
    // Reading them puts them into the map.
    await this.linkedMapper.idMap.getPresentStringIdsAsync([...linked], "loadExistingWASMEdgeIntoCache");
  }

  /** A number that this window has not heard of may be on its way from another one. */
  async waitForWindowSyncIfGraphIsBehind(numberIds: (number | undefined)[], reason: string): Promise<void> {
    // The owner of the local store and graphs in memory have no other window to wait for.
    if (storageRole().ownsLocalStore || !this.tinyGraph.useSQL) return;
    // Zero and undefined do not count as unknown: there is no number to wait for.
    const isUnknown = (id: number | undefined): id is number => !!id && !this.isPresentOrMissing(id);
    const unknown = numberIds.filter(isUnknown);
    if (unknown.length === 0 || !isRunningWindowReceivers()) return;
    const start = performance.now();
    // The wait promises nothing. With 5 unknown numbers of which 4 arrive, the log says
    // `recovered: 4` and the caller goes on with the fifth still unknown.
    await waitUntilDoneRunningWindowReceivers();
    addInMemoryLog("tinygraph", "TinyGraph find waited for window sync", {
      reason,
      collectionName: this.collection.collectionName,
      waitedMs: performance.now() - start,
      unknown: unknown.length,
      recovered: unknown.filter((id) => !isUnknown(id)).length,
      firstUnknown: unknown.slice(0, 20),
    });
  }

  setNodeLoadStatus(id: string, numberId: number, status: NodeLoadStatus): void {
    // Room must be there before the status is written.
    this.ensureCapacityUpToNumberId(numberId);
    this.writeNodeLoadStatus(id, numberId, status);
    // Loading names every stored document first: then the links among them need no look into the local store.
    if (status === "Present" && !this.tinyGraph.hasLoaded.triggered) this.storeIdInMemoryCache(id, numberId, "loading");
  }

  /**
   * Missing nodes pass, too. Whoever needs the document itself has to compare with "Present".
   */
  isPresentOrMissing(numberId: number): boolean {
    return this.getNodeLoadStatus(numberId) !== "Hole";
  }

  storeIdInMemoryCache(id: string, numberId: number, reason: string, debug = "fromLinker"): void {
    // Numbers start at 1, so zero is refused like an absent one.
    if (!numberId) throw new Error(`Missing numberId for ${id} (${reason})`);
    this.idMap.storeIdInMemoryCache(id, numberId, reason, debug);
  }

  /**
   * Throws as well when the map does not know the id.
   */
  assertNodeHasLoadStatusAndInCache(id: string, status: NodeLoadStatus): void {
    const numberId = this.idMap.getNumberIdFromCacheOrThrow(id, "assertNodeHasLoadStatusAndInCache");
    const actual = this.getNodeLoadStatus(numberId);
    if (actual !== status) throw new Error(`Expected ${id} (${numberId}) to be ${status}, it is ${actual}`);
  }

  getLastFlushedTime(): number {
    return this.tinyGraph.getLastFlushedTime();
  }

  /**
   * Must run before `flushToDatabaseStore`, which writes only what was prepared here.
   */
  prepFlushToDatabaseStore(): void {
    this.idMap.missingIdStore.prepFlushMissingIdsToDatabaseStore();
  }

  flushToDatabaseStore(add: AddToTransaction): void {
    // Without a `storageID` nothing is added to the transaction.
    if (this.tinyGraph.storageID) this.idMap.missingIdStore.flushMissingIdsToDatabaseStore(this.collection.owner, add);
  }

  numItemsToSave(): number {
    return this.idMap.missingIdStore.numItemsToSave();
  }

  numItemsToSaveThisBatch(): number {
    return this.idMap.missingIdStore.numItemsToSaveThisBatch();
  }

  private async allocateMissing(id: string): Promise<number> {
    this.missingIdsBeingAllocated.add(id);
    this.missingIdsBeingAllocatedCurrently.set(true);
    try {
      const numberId = await this.source.missingId(this.collection.owner, this.collection.collectionName, id);
      // If the id got a number during the request, that one stays and the fetched one is not used.
      return this.idMap.getNumberIdFromCache(id) ?? this.assign(id, numberId, "Missing");
    } finally {
      // Also runs when the request fails; otherwise those who wait for the flag would never go on.
      this.missingIdsBeingAllocated.delete(id);
      // Stays true while other ids are still under way.
      this.missingIdsBeingAllocatedCurrently.set(this.missingIdsBeingAllocated.size > 0);
    }
  }

  private assign(id: string, numberId: number, status: NodeLoadStatus): number {
    this.ensureCapacityUpToNumberId(numberId);
    // The document may have arrived while the number was on its way.
    if (this.getNodeLoadStatus(numberId) !== "Present") this.setNodeLoadStatus(id, numberId, status);
    // Marks the pair as newer than the local store: later lookups do not ask there for it, and
    // `forgetStoredIds` keeps it.
    this.idMap.storeNewId(id, numberId, "allocated");
    return numberId;
  }
}

/** Ties the Zib collection of a knowledge base to its graph. */
export class ZibNumberIdMapper extends NumberIdMapper {
  /**
   * Set after the base constructor has run, since that one provides `tinyGraph`. The base
   * constructor must therefore not read `idMap`.
   */
  protected readonly idMap = this.tinyGraph.zibIdToNumberIdMapper;

  constructor(tinyGraph: TinyGraph, collection: DocumentCollection) {
    super(tinyGraph, collection);
    // From here the mapper of the cards finds the one of the Zibs.
    tinyGraph.zibLinker = this;
  }

  protected get linkedMapper(): NumberIdMapper {
    return this;
  }

  get linkedPart(): DocumentPart {
    return partOfZibs;
  }

  getNodeLoadStatus(numberId: number): NodeLoadStatus {
    return this.tinyGraph.getZibNodeIdLoadStatus(numberId);
  }

  protected writeNodeLoadStatus(id: string, numberId: number, status: NodeLoadStatus): void {
    this.tinyGraph.setZibNodeIdLoadStatus(id, numberId, status);
  }

  ensureCapacityUpToNumberId(numberId: number): void {
    this.tinyGraph.ensureCapacityUpToZibNumberId(numberId);
  }

  upsert(document: StoredDocument): number {
    return this.tinyGraph.upsertZib(document);
  }

  update(_id: string, document: StoredDocument): void {
    this.tinyGraph.updateZib(document);
  }

  protected removeNode(id: string, numberId: number, options?: RemoveLinkOptions): void {
    this.tinyGraph.removeZib(id, numberId, options);
  }

  protected renumber(id: string, from: number, to: number): void {
    this.tinyGraph.renumberZib(id, from, to);
  }

  protected linkedIds(documentOrChanges: Record<string, unknown>): string[] {
    return this.tinyGraph.getZibOutgoingLinkedIdsToStoreInMemoryCacheFromDocOrDiff(documentOrChanges);
  }

  protected existingLinkedNumberIds(numberId: number): number[] {
    return this.tinyGraph.getZibExistingLinkedIdsToStoreInMemoryCache(numberId);
  }
}

/** Ties the card collection of a knowledge base to its graph. Cards name Zibs, so it works through the Zibs' mapper. */
export class CardNumberIdMapper extends NumberIdMapper {
  protected readonly idMap = this.tinyGraph.cardIdToNumberIdMapper;

  /**
   * Read at each use and not in the constructor, so this mapper can be created first, as long as
   * `zibLinker` is set before a card is linked.
   */
  protected get linkedMapper(): NumberIdMapper {
    return this.tinyGraph.zibLinker;
  }

  get linkedPart(): DocumentPart {
    const { only, shortened } = cardReader().readPart;
    // Builds a new list, so that the reader's own stays unchanged.
    return { only: [...only, SyncFieldKeys.M_CREATION_OR_LAST_UNDELETE_TIME], shortened };
  }

  getNodeLoadStatus(numberId: number): NodeLoadStatus {
    return this.tinyGraph.getCardNodeIdLoadStatus(numberId);
  }

  protected writeNodeLoadStatus(id: string, numberId: number, status: NodeLoadStatus): void {
    this.tinyGraph.setCardNodeIdLoadStatus(id, numberId, status);
  }

  ensureCapacityUpToNumberId(numberId: number): void {
    this.tinyGraph.ensureCapacityUpToCardNumberId(numberId);
  }

  upsert(document: StoredDocument): number {
    return this.tinyGraph.upsertCard(document);
  }

  update(_id: string, document: StoredDocument): void {
    this.tinyGraph.updateCard(document);
  }

  protected removeNode(id: string, numberId: number, options?: RemoveLinkOptions): void {
    this.tinyGraph.removeCard(id, numberId, options);
  }

  protected renumber(id: string, from: number, to: number): void {
    this.tinyGraph.renumberCard(id, from, to);
  }

  /**
   * These are ids of Zibs, to be looked up in the map of the linked mapper and not in `idMap`,
   * which holds cards.
   */
  protected linkedIds(documentOrChanges: Record<string, unknown>): string[] {
    return this.tinyGraph.getZibOfCard(documentOrChanges);
  }

  /**
   * Takes the number of a card and returns numbers of Zibs; the two count separately, so 5 can
   * stand for one of each.
   */
  protected existingLinkedNumberIds(numberId: number): number[] {
    return this.tinyGraph.getCardExistingLinkedIdsToStoreInMemoryCache(numberId);
  }
}

/**
 * Works through the chunks one after the other: 25,000 entries make runs of 10,000, 10,000 and
 * 5,000, with a tick before the second and the third. An empty list runs nothing, and a chunk that
 * fails stops the rest.
 */
async function inChunks<T>(entries: T[], run: (chunk: T[]) => Promise<void>): Promise<void> {
  for (let start = 0; start < entries.length; start += CHUNK) {
    if (start > 0) await waitOneTick();
    await run(entries.slice(start, start + CHUNK));
  }
}
