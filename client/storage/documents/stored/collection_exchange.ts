import { dequal } from "dequal/lite";
import {
  M_CREATION_OR_LAST_UNDELETE_TIME,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
} from "#client/records/document_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import type { ClientCollection } from "../client_collection.ts";
import { getDatabaseCache } from "../database_cache.ts";
import { inBackground } from "../in_background.ts";
import {
  type ChangeSet,
  type MadeChanges,
  type MergedChanges,
  nothingTaken,
  SET_IN_REMOVED,
  type TakenChanges,
} from "../made_changes.ts";
import { latestEditOf } from "../merging/edit_times.ts";
import { valueAtPath } from "../nested_fields.ts";
import type { Changes } from "./change_queue.ts";
import { UnconfirmedChanges } from "./unconfirmed_changes.ts";

/** Reading a message with more has taken a frame already. */
const MANY_DOCUMENTS = 500;
/** One kind of crossing is settled in each, and that may cross other edits in turn. Nothing is left to do long before the last. */
const MOST_ROUNDS = 12;
/** More than that from other devices was imported there, and would not fit into memory at once. */
const MOST_SETTLED = 10_000;

/**
 * Keeps the copies of a collection in all windows and the heavy worker equal. A window hands over what it has changed,
 * field by field. The worker merges the changes of all windows in the order of their arrival and tells everybody the
 * documents that came of it.
 */
export class CollectionExchange {
  readonly receivedSyncUpdateListeners = new EventHub<void>("receivedSyncUpdateListeners");
  /** Messages take effect in the order in which they came, although each has to wait for number ids. */
  private readonly receivingLock = new WaitableFlag("receivingMadeChangesLock");
  private readonly unconfirmed = new UnconfirmedChanges();
  private clientId?: string;
  private counter = 0;
  private answers: Record<string, number> = {};
  private unknownIds: Record<string, string[]> = {};
  private hasServerChanges = false;
  private unsettled = nothingTaken();

  constructor(private readonly collection: ClientCollection) {}

  whenReceived(): Promise<void> | undefined {
    return this.receivingLock.triggered ? this.receivingLock.waitUntilFalse() : undefined;
  }

  takeMadeChanges(clientId: string): MadeChanges | undefined {
    const { collection } = this;
    if (collection.broadcastQueue.size === 0) return undefined;
    this.clientId = clientId;
    const changes = collection.broadcastQueue.take();
    this.unconfirmed.note(++this.counter, changes.changed, changes.removed.keys());
    return toMadeChanges(collection, changes, clientId, this.counter);
  }

  async applyMadeChanges(made: MadeChanges): Promise<void> {
    const { collection } = this;
    await this.receivingLock.withLock(async () => {
      await collection.tinyGraphLoadedFlag.waitUntilTrue();
      await collection.syncState.ensureLoaded();
      const late = made.isLate ? await import("./late_changes.ts") : undefined;
      // The graph also needs what a removed document named, and the number that it has here.
      const concerned = [...made.changed, ...made.removed, ...(made.isLate ? made.whole : [])];
      await Promise.all(concerned.map(({ _id }) => collection.findOneRawAsync(_id)));
      const find = (id: string) => collection.findOneRaw(id);
      if (late) await collection.recallRemovals(concerned.map(({ _id }) => _id));
      const valid = late?.withoutWhatIsOutdated(made, find, collection.deletedDocToTimestamp) ?? made;
      const unheardTexts = late?.findUnseenTexts(made, valid, find);
      const whole = await this.withWhatIsLater(valid.whole);
      const { changed } = valid;
      const removed = valid.removed.some((document) => document[SET_IN_REMOVED])
        ? (await import("./unread_removals.ts")).withWhatTheyHeld(collection, valid.removed)
        : valid.removed;
      const unknown = await this.findUnknown(changed, made.isLate);
      const known = changed.filter(({ _id }) => !unknown.has(_id));
      await this.makeLinkable(whole, known);
      if (unknown.size > 0) this.unknownIds[made.clientId] = [...(this.unknownIds[made.clientId] ?? []), ...unknown];
      const before = new Map<string, ChangeSet>(
        known.map(({ _id, set }) => [_id, currentValues(collection.findOneRaw(_id), Object.keys(set))]),
      );
      for (const { _id } of [...removed, ...whole]) {
        const stored = collection.findOneRaw(_id);
        if (stored) before.set(_id, { ...stored });
      }
      for (const document of whole) this.take(this.stamped(document));
      // The one that ended may have been writing these: read as if they were stored, they are undone by now. A flush notices.
      const present = made.isLate ? made.whole.filter(({ _id }) => find(_id)) : [];
      for (const { _id } of present) collection.storeQueue.addPaths(_id, [U_LAST_UPDATE_TIME]);
      for (const change of known) this.merge(change._id, this.stamped(change.set));
      for (const document of removed) this.drop(this.stamped(document));
      const taken = { clientId: made.clientId, whole, changed: known, removed, before, unheardTexts };
      await this.settle(() => collection.options.settleCrossed?.(collection, taken));
      this.answers[made.clientId] = made.counter;
    });
    getDatabaseCache().startDatabaseStoreTimer();
  }

  /** Where to note what comes from other devices until it is settled. A first download is in order as it comes. */
  get received(): TakenChanges | undefined {
    const { collection, unsettled } = this;
    const isFull = unsettled.whole.length + unsettled.changed.length > MOST_SETTLED;
    return collection.options.settleReceived && collection.isNotDoingFirstSync() && !isFull ? unsettled : undefined;
  }

  /** A removal may be known before that of what stood below it, so nothing is settled in between. */
  async settleReceived(since: number): Promise<void> {
    const { collection, unsettled } = this;
    const { changed, removed, unheardTexts = [], whole } = unsettled;
    if (whole.length + changed.length + removed.length + unheardTexts.length === 0) return;
    this.unsettled = nothingTaken();
    await writeGuarantee("settleReceived", () =>
      this.receivingLock.withLock(() =>
        this.settle(() => collection.options.settleReceived?.(collection, unsettled, since)),
      ),
    );
  }

  private async settle(findEdits: () => Promise<{ _id: string; set: ChangeSet }[]> | undefined): Promise<void> {
    const { collection } = this;
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const edits = (await findEdits()) ?? [];
      if (edits.length === 0) return;
      await Promise.all(edits.map(({ _id }) => collection.findOneRawAsync(_id)));
      await this.makeLinkable([], edits);
      for (const { _id, set } of edits) collection.updateAtOnce(_id, set);
    }
  }

  /** Inside the write that has merged them. */
  noteServerChanges(): void {
    this.hasServerChanges = this.collection.broadcastQueue.size > 0;
    this.receivedSyncUpdateListeners.dispatchEvent();
  }

  takeMergedChanges(): MergedChanges | undefined {
    const { collection } = this;
    const { syncState } = collection;
    const hasAnswers = Object.keys(this.answers).length > 0;
    if (collection.broadcastQueue.size === 0 && !syncState.needsBroadcast && !hasAnswers) return undefined;
    const { changed, removed } = collection.broadcastQueue.take();
    const merged: MergedChanges = {
      knowledgeBaseId: collection.owner,
      collectionName: collection.collectionName,
      documents: [...changed.keys()].map((id) => collection.findOneRaw(id)!),
      // Windows need no more, and thousands may go at once.
      removed: Array.from(removed.values(), ({ _id, [X_NUMBER_ID]: x, [U_LAST_UPDATE_TIME]: u }) => ({
        _id,
        [X_NUMBER_ID]: x,
        [U_LAST_UPDATE_TIME]: u,
      })),
      answers: this.answers,
      unknownIds: this.unknownIds,
      hasServerChanges: this.hasServerChanges,
    };
    if (syncState.needsBroadcast) {
      merged.syncData = { inMemory: syncState.inMemory!, inDatabase: syncState.inDatabase! };
      syncState.needsBroadcast = false;
    }
    this.answers = {};
    this.unknownIds = {};
    this.hasServerChanges = false;
    return merged;
  }

  async applyMergedChanges(merged: MergedChanges): Promise<void> {
    const { documents, removed, answers, unknownIds, hasServerChanges, syncData } = merged;
    const { collection, unconfirmed } = this;
    await this.receivingLock.withLock(async () => {
      await collection.tinyGraphLoadedFlag.waitUntilTrue();
      if (syncData) await collection.syncState.ensureLoaded();
      const answered = this.clientId === undefined ? undefined : answers[this.clientId];
      if (answered !== undefined) unconfirmed.confirm(answered);
      // First: what another window has just handed over again may lack what was written here since.
      const removedIds = new Set(removed.map(({ _id }) => _id));
      this.handOverWhole((unknownIds[this.clientId ?? ""] ?? []).filter((id) => !removedIds.has(id)));
      const { broadcastQueue } = collection;
      const news = await this.withoutEchoes(documents);
      const merge = (told: readonly StoredDocument[]) =>
        told.flatMap((document) => {
          const own = collection.findOneRaw(document._id);
          return unconfirmed.mergeInto(document, own, broadcastQueue) ?? [];
        });
      await this.makeLinkable(merge(news), []);
      const isUnseen = ({ _id }: StoredDocument) => news.length > MANY_DOCUMENTS && !collection.findOneRaw(_id);
      const unseen = news.filter(isUnseen);
      const later = new Set(unseen);
      // Once more, because the user may have gone on typing meanwhile.
      for (const document of merge(news.filter((each) => !later.has(each)))) this.show(document);
      await this.showInSlices(unseen, merge);
      for (const document of removed) if (!unconfirmed.keeps(document._id, broadcastQueue)) this.hide(document);
      if (syncData) collection.syncState.setFromWorker(syncData.inMemory, syncData.inDatabase);
      if (hasServerChanges) this.receivedSyncUpdateListeners.dispatchEvent();
    });
  }

  /** Thousands that this window never had come from an import. Nobody works on them yet, but on the rest of the page. */
  private async showInSlices(
    documents: readonly StoredDocument[],
    merge: (told: readonly StoredDocument[]) => StoredDocument[],
  ): Promise<void> {
    const slices = new TimeSlices();
    for (const document of documents) {
      for (const each of merge([document])) this.show(each);
      await slices.pause();
    }
  }

  /**
   * Most of what a window is told are its own edits, with the times that the worker gave them. They change nothing that
   * belongs together, so thousands of them can be taken in slices.
   */
  private async withoutEchoes(documents: readonly StoredDocument[]): Promise<StoredDocument[]> {
    const { collection, unconfirmed } = this;
    const slices = new TimeSlices();
    if (documents.length > MANY_DOCUMENTS) await waitOneTick();
    const news: StoredDocument[] = [];
    for (const document of documents) {
      const own = collection.findOneRaw(document._id);
      const merged = own && unconfirmed.mergeInto(document, own, collection.broadcastQueue);
      if (merged && dequal(withoutTimes(merged), withoutTimes(own))) collection.ReactiveStore.upsert(merged);
      else news.push(document);
      if (documents.length > MANY_DOCUMENTS) await slices.pause();
    }
    return news;
  }

  /** A worker that ended has told the windows of documents that it never stored, or another program has deleted rows. */
  private async findUnknown(changed: MadeChanges["changed"], isLate = false): Promise<Set<string>> {
    const { collection } = this;
    const isRemoved = ({ _id, set }: MadeChanges["changed"][number]) => {
      const removedAt = collection.deletedDocToTimestamp.get(_id);
      // Another window may have brought it back before that edit, and be heard later.
      return removedAt !== undefined && !(isLate && (set[U_LAST_UPDATE_TIME] as number) > removedAt);
    };
    const missing = changed.filter((change) => !collection.findOneRaw(change._id) && !isRemoved(change));
    const unknown = new Set(missing.map(({ _id }) => _id));
    // All that is known of the late ones was recalled before.
    if (isLate) return unknown;
    for (const { _id } of (await collection.DatabaseDeletedStore?.bulkGet([...unknown])) ?? []) unknown.delete(_id);
    return unknown;
  }

  /** Another window may have written there since: a line was brought back, or handed over whole because this thread had asked. */
  private async withWhatIsLater(whole: StoredDocument[]): Promise<StoredDocument[]> {
    const findLater = ({ _id, [M_CREATION_OR_LAST_UNDELETE_TIME]: madeAt }: StoredDocument) => {
      const here = this.collection.findOneRaw(_id);
      return here && latestEditOf(here) > madeAt ? here : undefined;
    };
    if (!whole.some(findLater)) return whole;
    const { withWhatIsLater } = await import("./late_changes.ts");
    return whole.map((document) => withWhatIsLater(document, findLater(document)));
  }

  private handOverWhole(ids: string[]): void {
    const present = ids.filter((id) => this.collection.findOneRaw(id));
    for (const id of present) this.collection.broadcastQueue.addWhole(id);
    if (present.length > 0) inBackground(writeGuarantee("handOverWhole", () => {}));
  }

  /** Gives everything that the documents name a place in the graph, before they get there. */
  private async makeLinkable(whole: StoredDocument[], changed: MadeChanges["changed"]): Promise<void> {
    const linker = await this.collection.getTinyGraphLinker();
    if (!linker) return;
    const options = { allowAllocateNumberIds: true, skipWaitForOtherWindows: true };
    if (whole.length > 0) {
      await linker.onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(
        whole,
        "mutate",
        "fromOtherWindow",
        { ...options, allowMutateWASMGraphSetIdsToMissingOnFirstLoad: true },
      );
    }
    if (changed.length > 0) {
      const ids = changed.map(({ _id }) => _id);
      const sets = changed.map(({ set }) => set);
      await linker.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(ids, sets, "Missing", "mutate", options);
    }
  }

  /** A window cannot know up to which times this thread has stored and sent by now. */
  private stamped<F extends ChangeSet>(fields: F): F {
    const { database, syncState } = this.collection;
    const { [Y_LAST_LOCAL_TIME]: writtenAt, [P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER]: editedAt } = fields;
    return Object.assign(
      fields,
      { [Y_LAST_LOCAL_TIME]: database.storeClock.stamp(Number(writtenAt) || 0) },
      typeof editedAt === "number" && { [P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER]: syncState.uploadTime(editedAt) },
    );
  }

  private take(document: StoredDocument): void {
    const { storeQueue, broadcastQueue, serverSyncModule } = this.collection;
    this.show(document);
    storeQueue.addWhole(document._id);
    broadcastQueue.addWhole(document._id);
    serverSyncModule?.noteEdit();
  }

  private merge(id: string, set: ChangeSet): void {
    const { ReactiveStore, tinyGraphLinker, storeQueue, broadcastQueue, serverSyncModule } = this.collection;
    const document = ReactiveStore.findOneRaw(id);
    if (!document) {
      // Another window removed it first. The one that wrote to it has to hear that again.
      broadcastQueue.addRemoval({ _id: id });
      return;
    }
    ReactiveStore.update(id, { $set: set });
    tinyGraphLinker?.update(id, document);
    storeQueue.addPaths(id, Object.keys(set));
    broadcastQueue.addPaths(id, Object.keys(set));
    if (P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER in set) serverSyncModule?.noteEdit();
  }

  private drop(document: StoredDocument): void {
    const { storeQueue, broadcastQueue, serverSyncModule } = this.collection;
    this.hide(document);
    storeQueue.addRemoval(document);
    broadcastQueue.addRemoval(document);
    serverSyncModule?.noteEdit();
  }

  private show(document: StoredDocument): void {
    const { ReactiveStore, tinyGraphLinker, deletedDocToTimestamp } = this.collection;
    ReactiveStore.upsert(document);
    tinyGraphLinker?.upsert(document);
    deletedDocToTimestamp.delete(document._id);
  }

  private hide(removed: StoredDocument): void {
    const { ReactiveStore, tinyGraphLinker, deletedDocToTimestamp } = this.collection;
    const { _id } = removed;
    const numberId = (ReactiveStore.findOneRaw(_id) ?? removed)[X_NUMBER_ID];
    ReactiveStore.remove(_id);
    deletedDocToTimestamp.set(_id, removed[U_LAST_UPDATE_TIME] ?? currentTimeMs());
    if (numberId && tinyGraphLinker && tinyGraphLinker.getNodeLoadStatus(numberId) !== "Hole") {
      tinyGraphLinker.remove(_id, numberId, { fromOtherWindow: true });
    }
  }
}

function withoutTimes(document: StoredDocument): StoredDocument {
  return { ...document, [Y_LAST_LOCAL_TIME]: 0, [P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER]: 0 };
}

/** The changes with the values that the documents have now. */
export function toMadeChanges(
  collection: ClientCollection,
  changes: Changes,
  clientId: string,
  counter: number,
): MadeChanges {
  const made: MadeChanges = {
    knowledgeBaseId: collection.owner,
    collectionName: collection.collectionName,
    clientId,
    counter,
    whole: [],
    changed: [],
    removed: [...changes.removed.values()],
  };
  for (const [id, paths] of changes.changed) {
    const document = collection.findOneRaw(id);
    if (!document) continue;
    // A copy, because a removal takes the number from the document itself.
    if (paths === "whole") made.whole.push({ ...document });
    else made.changed.push({ _id: id, set: currentValues(document, paths), writtenOn: changes.writtenOn?.get(id) });
  }
  return made;
}

function currentValues(document: StoredDocument | undefined, paths: Iterable<string>): ChangeSet {
  return Object.fromEntries(Array.from(paths, (path) => [path, document && valueAtPath(document, path)]));
}
