/*
 * Carries out inserts, updates and removals for one collection in two phases. The awaiting entry
 * points refuse a closed collection, wait for the graph and the sync state, and then take the
 * mutation lock and a write guarantee. Inside these the synchronous methods ending in Now stamp
 * the times, change the reactive store and the graph, queue the change for other threads and the
 * local store, and tell the followers. Code that calls a Now method directly has to do that
 * preparation itself.
 */
import {
  B_UNSENT_TEXTS,
  DERIVED_FIELD_VERSION,
  M_CREATION_OR_LAST_UNDELETE_TIME,
  O_LAST_LOCAL_TIME_NOT_FIRST_SYNC,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
  Z_DERIVED_FIELD_VERSIONS,
} from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { BackgroundJobManager } from "../../jobs/background_job_manager.ts";
import { isUndoRecordingPaused } from "../../locks/undo_pause.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import { consumerJobs, storageRole, undoRecorder } from "../../needs.ts";
import { TabSyncedSession } from "../../worker/tab_synced_session.ts";
import type { ClientCollection } from "../client_collection.ts";
import { getDatabaseCache } from "../database_cache.ts";
import type { InsertOptions, Modifier, Removal, Update, WriteOptions } from "../document_collection.ts";
import type { Linker } from "../linker.ts";
import { type ChangeSet, SET_IN_REMOVED } from "../made_changes.ts";
import { filterCollectionChanges } from "../merging/change_filter.ts";
import { latestEditOf, markAllFieldsAsEdited, timeOfField } from "../merging/edit_times.ts";
import { applySetChanges } from "../nested_fields.ts";
import type { ChangeQueue } from "./change_queue.ts";
import { withMutationLock } from "./mutation_lock.ts";
import { RemovedDocuments } from "./removed_documents.ts";

/**
 * Fetched before the lock is taken, because the synchronous methods cannot wait for them. Either
 * may be absent, and the steps that need it are then skipped.
 */
export interface Writers {
  linker?: Linker;
  jobs?: BackgroundJobManager;
}

/**
 * Inserts, updates and removes documents. Whatever has to be waited for comes first; then store, graph, queues and times
 * change in one step, so that nobody ever sees one without the others.
 */
export class CollectionWrites<T> {
  readonly removedDocuments: RemovedDocuments;

  constructor(private readonly collection: ClientCollection<T>) {
    this.removedDocuments = new RemovedDocuments(collection);
  }

  async insert(document: Record<string, unknown>, options: InsertOptions<T> = {}): Promise<T> {
    this.refuseIfClosed("insert from");
    const writers = await this.whenReady();
    // The number comes from the linker in insertNow, so a document that already carries one is
    // refused before anything has changed.
    if (writers.linker && document[X_NUMBER_ID]) throw new Error("Insert i shouldnt already have a number id");
    const isIdGiven = Boolean(document._id);
    const id = (document._id as string) || this.collection.ReactiveStore._generateNewId();
    // An id counts as new when it was generated here or when the caller vouches for it. Such an
    // insert skips the meeting with the linker and, unless old times are kept, the search for an
    // earlier removal.
    const isNewId = !isIdGiven || options.dontCheckForExistingIds;
    // What a backup brings back had its id before.
    const mayBeRemoved = !isNewId || options.stampTimes === false;
    const removedAt = mayBeRemoved ? this.removedDocuments.whenWasRemoved(id) : undefined;
    const meeting = isNewId ? undefined : writers.linker?.meet(id);
    // Its failure belongs to the write that waits for it.
    meeting?.catch(() => {});
    return withMutationLock(() =>
      writeGuarantee("insert", async () => {
        await meeting;
        if (!options.forceSynchronous) await this.allocateNumberIds(writers, id, document, options, isIdGiven);
        // The copy keeps insertNow from writing owner, times and number into the caller's object.
        // The removal time is awaited before the call, so that insertNow itself runs without a
        // pause.
        return this.insertNow({ ...document, _id: id }, options, writers, await removedAt);
      }),
    );
  }

  async update(id: string, modifier: Modifier, options?: WriteOptions): Promise<void> {
    if (!modifier?.$set) return void console.error("Error: Can only $set");
    // The key serves only to name the write guarantee.
    await this.updateMany([{ _id: id, set: modifier.$set }], options, `${id}.${modifier.key ?? ""}`);
  }

  async updateMany(updates: readonly Update[], options: WriteOptions = {}, name = "many"): Promise<void> {
    this.refuseIfClosed("update from");
    const ids = updates.map(({ _id }) => _id);
    // One id that is not a string stops the whole batch: nothing is written, and the promise
    // resolves instead of rejecting.
    if (ids.some((id) => typeof id !== "string")) return void console.error("Error: Can only update by ID");
    const writers = await this.whenReady();
    const loading = this.startLoading(ids);
    await withMutationLock(() =>
      writeGuarantee(`update.${this.collection.collectionName}.${name}`, async () => {
        await loading;
        // Memory may have let some go again while this write waited for its turn.
        for (const id of ids) if (!this.collection.findOneRaw(id)) await this.collection.findOneRawAsync(id);
        if (!options.forceSynchronous) {
          // Ids and change sets go in as parallel lists, the same index meaning the same update.
          // The caller's options come last and can override the permission to allocate.
          await writers.linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(
            ids,
            updates.map(({ set }) => set),
            "Missing",
            "mutate",
            { allowAllocateNumberIds: true, ...options },
          );
        }
        // No await stands between these calls, so no other code sees half of the batch. Each call
        // looks its document up again and skips one that is gone.
        for (const { _id, set } of updates) this.updateNow(_id, set, options, writers);
      }),
    );
  }

  /** Without waiting for anything: the document is in memory, and the graph knows all that the changes name. */
  updateAtOnce(id: string, changes: ChangeSet): void {
    // No job manager is handed over, so no job stubs are made here. It still counts as an edit by
    // the user of this device: it gets an edit time and is marked for upload, only undo leaves it
    // out.
    this.updateNow(id, changes, { dontAddToUndoRedo: true }, { linker: this.collection.tinyGraphLinker });
  }

  async removeMany(removals: readonly Removal[], options: WriteOptions = {}): Promise<void> {
    this.refuseIfClosed("remove from");
    if (removals.some(({ _id }) => typeof _id !== "string")) {
      return void console.error("Error: Can only remove by ID");
    }
    const writers = await this.whenReady();
    const { collection } = this;
    // A thread that does not own the local store may remove a document without reading it,
    // provided the caller knows its number, since the graph needs the number to drop the node.
    const mayStayUnread = collection.hasDatabaseStore && !storageRole().ownsLocalStore;
    const isUnread = ({ _id, numberId }: Removal) => mayStayUnread && !!numberId && !collection.findOneRaw(_id);
    const loading = this.startLoading(removals.filter((removal) => !isUnread(removal)).map(({ _id }) => _id));
    await withMutationLock(async () => {
      const isThere = (await loading).some((document) => document !== undefined);
      // Leaves before the write guarantee when there is nothing to remove. Memory is asked again
      // because a document may have arrived after the loading began.
      if (!isThere && !removals.some((removal) => isUnread(removal) || collection.findOneRaw(removal._id))) return;
      await writeGuarantee("remove", async () => {
        // Memory may have let some go again while this write waited for its turn.
        for (const removal of removals) if (!isUnread(removal)) await collection.findOneRawAsync(removal._id);
        for (const { _id, set, numberId } of removals) {
          this.removeNow(_id, options, writers, { set, numberId: mayStayUnread ? numberId : undefined });
        }
      });
    });
  }

  async wasRemoved(id: string): Promise<boolean> {
    return (await this.removedDocuments.find([id])).has(id);
  }

  async recallRemovals(ids: string[]): Promise<StoredDocument[]> {
    // Ids without a remembered removal drop out, so the answer can be shorter than the list of ids
    // and must not be matched to it by index.
    const removed = (await Promise.all(ids.map((id) => this.removedDocuments.findOne(id)))).filter((each) => !!each);
    for (const { doc, removedAt } of removed) this.collection.deletedDocToTimestamp.set(doc._id, removedAt);
    return removed.map(({ doc }) => doc);
  }

  /**
   * Changes the document it is given, so the caller must own that object. The document needs its
   * id, and an earlier removal time must be passed in, because nothing can be looked up from here
   * on.
   */
  insertNow(document: StoredDocument, options: InsertOptions<T>, writers: Writers, removedAt?: number): T {
    const { collection } = this;
    const { ReactiveStore, enableSyncing, serverSyncModule, owner } = collection;
    const id = document._id;
    const now = currentTimeMs();
    document.owner = owner;
    document[Z_DERIVED_FIELD_VERSIONS] = DERIVED_FIELD_VERSION;
    Object.assign(document, this.localTimes(now));
    // Later than its removal, also when the clock was set back: else other devices would keep it removed.
    const madeAt = Math.max(now, (removedAt ?? 0) + 1);
    const hasOldTimes = options.stampTimes === false;
    if (!hasOldTimes) {
      // With a removal at 5000 and a clock that says 4000, this is 5001. Without a known removal
      // it is simply now.
      document[M_CREATION_OR_LAST_UNDELETE_TIME] = madeAt;
      document[U_LAST_UPDATE_TIME] = madeAt;
    }
    // What came from the server is not marked for upload, or it would be sent straight back.
    if (!options.fromServer && enableSyncing) {
      // What is brought back as it was wins over all that was done to it since.
      if (removedAt !== undefined || hasOldTimes) markAllFieldsAsEdited(document, madeAt);
      document[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER] = collection.syncState.uploadTime(now);
    }

    // Stubs are made while the store still has the old state; tellFollowers finishes them once the
    // new one is in place.
    const stubs = writers.jobs?.createSnapshotStubsBeforeZibChange(owner, { changes: document });
    // Before the store gets the document, so that it is never there without its number.
    if (writers.linker) document[X_NUMBER_ID] = writers.linker.upsert(document);
    ReactiveStore.upsert(document);
    this.queue("insert", (changes) => changes.addWhole(id));
    // Otherwise the id would still be listed as removed although its document is back.
    collection.deletedDocToTimestamp.delete(id);
    if (!options.fromServer) serverSyncModule?.noteEdit();

    const inserted = ReactiveStore.transformedDocs.get(id)!;
    this.tellFollowers(id, writers, stubs, inserted);
    // An insert is recorded after the fact because undo takes the finished document. Updates and
    // removals are recorded before the store changes, as undo needs the former state.
    if (this.isUndoable(options)) undoRecorder().recordInsert(collection, id, inserted);
    options.onInserted?.(inserted);
    return inserted;
  }

  /**
   * Does nothing for a document that is not in memory or is staged for deletion, so callers have
   * to load it first.
   */
  updateNow(id: string, changes: ChangeSet, options: WriteOptions, writers: Writers): void {
    const { collection } = this;
    const { enableSyncing } = collection;
    const before = collection.findOneRaw(id);
    if (!before || collection.isStagedForDeletion(id)) return;
    const now = currentTimeMs();
    // Changes from the server and computed ones are written like others, but get no edit times, no
    // upload mark and no undo entry.
    const isEdit = !options.fromServer && !options.isComputed;
    const edit = isEdit ? { editedAt: now, ofAllFields: enableSyncing } : undefined;
    const filtered = filterCollectionChanges(before, changes, collection.options.schema, edit);
    // What is computed again, on a device that has just received a document perhaps, is no edit.
    const isVisibleEdit = isEdit && filtered.changedFieldNotOwnedByServer && filtered.changedNonDerivedField;
    // Local times are added even if the filter leaves no change, so the store is updated in that
    // case too. They come last and win over a local time among the changes.
    const applied: ChangeSet = { ...filtered.changes, ...this.localTimes(now) };
    if (isVisibleEdit) {
      applied[U_LAST_UPDATE_TIME] = now;
      if (enableSyncing) {
        applied[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER] = collection.syncState.uploadTime(now);
      }
      if (this.isUndoable(options)) {
        undoRecorder().recordUpdate(collection, id, filtered.changesWithoutDerived, before);
      }
    }

    // Only a text that is replaced as a whole counts; a path inside the field does not match its
    // name.
    const texts = collection.options.sharedTexts?.filter((field) => field in applied) ?? [];
    // Remembers which text the new one was written on. The caller can name another base when the
    // stored text is not the one the writer saw.
    const writtenOn = Object.fromEntries(texts.map((field) => [field, (options.writtenOn ?? before)[field]]));
    const uploadTime = applied[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER];
    for (const field of uploadTime ? texts : []) {
      const unsent = before[B_UNSENT_TEXTS]?.[field];
      // The pair holds the time of the text before the first unsent edit and the latest upload
      // time. Say the last sync was at 100 and the text dates from 90: an edit with upload time
      // 120 gives [90, 120], the next with 130 gives [90, 130], because 120 is later than 100.
      // Once the last sync has reached 130, the next edit starts again from the field's own time.
      // Without an earlier pair the comparison is false, which also leads to the field's time.
      const isUnsent = unsent?.[1] > collection.syncDataInMemory!.lastSync;
      applied[`${B_UNSENT_TEXTS}.${field}`] = [isUnsent ? unsent[0] : timeOfField(before, field), uploadTime];
    }
    const stubs = writers.jobs?.createSnapshotStubsBeforeZibChange(collection.owner, { before, changes: applied });
    collection.ReactiveStore.update(id, { $set: applied });
    writers.linker?.update(id, before);
    // Only the paths are queued, not their values. The base texts go along when a shared text is
    // among them.
    this.queue("update", (queue) => queue.addPaths(id, Object.keys(applied), texts.length > 0 ? writtenOn : undefined));
    this.tellFollowers(id, writers, stubs, collection.ReactiveStore.transformedDocs.get(id));
    if (isVisibleEdit) collection.serverSyncModule?.noteEdit();
  }

  /** The document is remembered with what it is given here: by an edit of this moment, or as another device has it. */
  removeNow(
    id: string,
    options: WriteOptions,
    writers: Writers,
    { set, asReceived, numberId }: { set?: ChangeSet; asReceived?: ChangeSet; numberId?: number },
  ): void {
    const { collection } = this;
    const read = collection.findOneRaw(id);
    // Somebody else may have removed it while this call waited for its turn.
    if (!read && (!numberId || collection.isStagedForDeletion(id))) return;
    const stored: StoredDocument = read ?? { _id: id, [X_NUMBER_ID]: numberId, [SET_IN_REMOVED]: set ?? {} };
    // Thrown before undo, store, graph or queues have been touched.
    if (writers.linker && !stored[X_NUMBER_ID]) throw new Error(`MissingnumberId for ${id}`);
    const now = currentTimeMs();
    // Must come before the changes below, which are applied to the very object that undo is given
    // here.
    if (this.isUndoable(options)) undoRecorder().recordRemoval(collection, id, read, set);
    if (read && set) {
      const edit = { editedAt: now, ofAllFields: collection.enableSyncing };
      applySetChanges(stored, filterCollectionChanges(stored, set, collection.options.schema, edit).changes);
    }
    // A copy, so it keeps the number when that is deleted from the stored object further down.
    // Received values win over stored ones, and this device's local times win over both.
    const removed: StoredDocument = { ...stored, ...asReceived, ...this.localTimes(now) };
    if (!options.fromServer) {
      // A removal must not look older than the last edit: with an edit at 900 and a clock at 800
      // it is dated 900. withoutWhatIsOutdated drops removals that are older than the latest edit.
      removed[U_LAST_UPDATE_TIME] = Math.max(now, latestEditOf(stored));
      if (collection.enableSyncing) removed[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER] = collection.syncState.uploadTime(now);
    }

    const stubs = read && writers.jobs?.createSnapshotStubsBeforeZibChange(collection.owner, { before: read });
    collection.ReactiveStore.remove(id);
    // Needs the number, so it has to run before the number is deleted.
    writers.linker?.remove(id, stored[X_NUMBER_ID]);
    // Views may hold the object still. Its number may soon belong to another document.
    delete stored[X_NUMBER_ID];
    this.queue("remove", (changes) => changes.addRemoval(removed));
    // A removal from the server may bring no update time; the present moment then stands in for
    // it.
    collection.deletedDocToTimestamp.set(id, removed[U_LAST_UPDATE_TIME] ?? now);
    if (!options.fromServer) collection.serverSyncModule?.noteEdit();
    this.tellFollowers(id, writers, stubs, undefined);
  }

  /** For the store alone: windows have nothing of it. Its times stay, for by now its number may belong to another document. */
  renewRemoved(former: StoredDocument, changes: ChangeSet): void {
    const { deletedDocToTimestamp, storeQueue } = this.collection;
    const removedAt = former[U_LAST_UPDATE_TIME];
    deletedDocToTimestamp.set(former._id, removedAt);
    // The removal time is written last, so that the changes cannot move it. The entry goes to the
    // store queue directly and is not broadcast.
    storeQueue.addRemoval({ ...former, ...changes, [U_LAST_UPDATE_TIME]: removedAt });
    getDatabaseCache().startDatabaseStoreTimer();
  }

  /**
   * Begins before the write has its turn, so that many writes share one read. Its failure belongs to the write that waits
   * for it.
   */
  private startLoading(ids: readonly string[]): Promise<(StoredDocument | undefined)[]> {
    const loading = Promise.all(ids.map((id) => this.collection.findOneRawAsync(id)));
    // This handler only keeps an early failure from being reported as unhandled. The promise that
    // is returned still rejects for whoever awaits it.
    loading.catch(() => {});
    return loading;
  }

  async whenReady(): Promise<Writers> {
    const { collection } = this;
    await collection.tinyGraphLoadedFlag.waitUntilTrue();
    await collection.syncState.ensureLoaded();
    return {
      linker: await collection.getTinyGraphLinker(),
      jobs: await collection.options.getBackgroundJobManager?.(),
    };
  }

  private async allocateNumberIds(
    { linker }: Writers,
    id: string,
    document: Record<string, unknown>,
    options: InsertOptions<T>,
    isIdGiven: boolean,
  ): Promise<void> {
    // A whole document is announced as "Present", while updateMany passes bare change sets as
    // "Missing". The options come last, so a caller who sets dontCheckForExistingIds decides even
    // for an id that was given.
    await linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges([id], [document], "Present", "mutate", {
      allowAllocateNumberIds: true,
      // Nothing can have heard of a new id.
      dontCheckForExistingIds: !isIdGiven,
      ...options,
    });
  }

  private queue(kind: "insert" | "update" | "remove", add: (queue: ChangeQueue) => void): void {
    const { ownsLocalStore, hasOtherThreads } = storageRole();
    if (this.collection.hasDatabaseStore) TabSyncedSession.savingToDatabase.set(kind);
    if (hasOtherThreads) add(this.collection.broadcastQueue);
    // A thread that does not own the store passes its change on by broadcast alone. The owner
    // queues it and starts the timer, so the change is not yet stored when this returns.
    if (!ownsLocalStore || !this.collection.hasDatabaseStore) return;
    add(this.collection.storeQueue);
    getDatabaseCache().startDatabaseStoreTimer();
  }

  private tellFollowers(
    id: string,
    { jobs }: Writers,
    stubs: ReturnType<BackgroundJobManager["createSnapshotStubsBeforeZibChange"]> | undefined,
    after: T | undefined,
  ): void {
    const { owner, collectionName } = this.collection;
    consumerJobs().runConsumersNextTime(owner, collectionName, id);
    // After a removal there is no document to pass, and the jobs are finished with undefined.
    if (stubs) jobs?.finishConstructingJobInstances(owner, stubs, id, after);
  }

  private localTimes(now: number): ChangeSet {
    // Each insert, update and removal needs this stamp: loading the graph looks for removed
    // documents whose local time is later than its last flush and would miss one without it.
    const stamp = this.collection.database.storeClock.stamp(now);
    // During the first sync the second time is left out, so it tells later changes from the
    // initial download.
    if (!this.collection.isNotDoingFirstSync()) return { [Y_LAST_LOCAL_TIME]: stamp };
    return { [Y_LAST_LOCAL_TIME]: stamp, [O_LAST_LOCAL_TIME_NOT_FIRST_SYNC]: now };
  }

  private isUndoable(options: WriteOptions): boolean {
    // Computed updates are not excluded here; updateNow keeps them out because they are no visible
    // edits.
    return !options.fromServer && !options.dontAddToUndoRedo && !isUndoRecordingPaused();
  }

  refuseIfClosed(attempt: string): void {
    // The attempt includes its preposition: "insert from" gives "Trying to insert from closed
    // collection".
    if (this.collection.closed) throw new Error(`Trying to ${attempt} closed collection`);
  }
}
