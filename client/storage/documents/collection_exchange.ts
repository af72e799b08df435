/*
 * Carries edits of a collection from a window to the worker and the merged result back. In a
 * window, takeMadeChanges empties the broadcast queue into a numbered message and notes it as
 * unconfirmed; in the worker, applyMadeChanges brings it into memory and into the store and
 * broadcast queues. takeMergedChanges then sends the resulting documents with the last number
 * applied for each client, and applyMergedChanges confirms that number in the window and merges
 * what is still unconfirmed there. Both apply methods hold the same lock and wait for the graph
 * before they touch a document.
 */
import {
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
  X_NUMBER_ID,
} from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import type { ClientCollection } from "./client_collection.ts";
import { getDatabaseCache } from "./database_cache.ts";
import type { ChangeSet, MadeChanges, MergedChanges } from "./made_changes.ts";
import { valueAtPath } from "./nested_fields.ts";
import { UnconfirmedChanges } from "./unconfirmed_changes.ts";

/**
 * Keeps the copies of a collection in all windows and the heavy worker equal. A window hands over what it has changed,
 * field by field. The worker merges the changes of all windows in the order of their arrival and tells everybody the
 * documents that came of it.
 */
export class CollectionExchange {
  /** Messages take effect in the order in which they came, although each has to wait for number ids. */
  private readonly receivingLock = new WaitableFlag("receivingMadeChangesLock");
  private readonly unconfirmed = new UnconfirmedChanges();
  /**
   * Stays undefined until this side has sent something; before that no answer can be meant for it.
   */
  private clientId?: string;
  private counter = 0;
  /**
   * Filled in the worker: by client id, the number of the last message applied since the previous
   * broadcast.
   */
  private answers: Record<string, number> = {};

  constructor(private readonly collection: ClientCollection) {}

  takeMadeChanges(clientId: string): MadeChanges | undefined {
    const { collection } = this;
    if (collection.broadcastQueue.size === 0) return undefined;
    this.clientId = clientId;
    const { changed, removed } = collection.broadcastQueue.take();
    // Noted in the same step that empties the queue, so an edit is at each moment either queued or
    // unconfirmed. The first message has number 1.
    this.unconfirmed.note(++this.counter, changed, removed.keys());
    const made: MadeChanges = {
      knowledgeBaseId: collection.owner,
      collectionName: collection.collectionName,
      clientId,
      counter: this.counter,
      whole: [],
      changed: [],
      removed: [...removed.values()],
    };
    for (const [id, paths] of changed) {
      // Relies on the queue naming under changed only documents that still exist.
      const document = collection.findOneRaw(id)!;
      // A copy, because a removal takes the number from the document itself.
      if (paths === "whole") made.whole.push({ ...document });
      else made.changed.push({ _id: id, set: currentValues(document, paths) });
    }
    return made;
  }

  async applyMadeChanges({ clientId, counter, whole, changed, removed }: MadeChanges): Promise<void> {
    const { collection } = this;
    await this.receivingLock.withLock(async () => {
      await collection.tinyGraphLoadedFlag.waitUntilTrue();
      // The graph also needs what a removed document named, and the number that it has here.
      await Promise.all([...changed, ...removed].map(({ _id }) => collection.findOneRawAsync(_id)));
      // The last wait. From here to the answer all is synchronous, so takeMergedChanges finds
      // either nothing of this message or all of it together with its answer.
      await this.makeLinkable(whole, changed);
      for (const document of whole) this.take(document);
      for (const change of changed) this.merge(change._id, change.set);
      for (const document of removed) this.drop(document);
      // A later number overwrites an earlier one: if messages 4 and 5 of a window are applied
      // before the next broadcast, it hears only 5, which has to stand for 4 as well.
      this.answers[clientId] = counter;
    });
    getDatabaseCache().startDatabaseStoreTimer();
  }

  takeMergedChanges(): MergedChanges | undefined {
    const { collection } = this;
    const { syncState } = collection;
    const hasAnswers = Object.keys(this.answers).length > 0;
    // An answer alone is reason enough to send, since the window holds its edits as unconfirmed
    // until it hears the number.
    if (collection.broadcastQueue.size === 0 && !syncState.needsBroadcast && !hasAnswers) return undefined;
    const { changed, removed } = collection.broadcastQueue.take();
    const merged: MergedChanges = {
      knowledgeBaseId: collection.owner,
      collectionName: collection.collectionName,
      documents: [...changed.keys()].map((id) => collection.findOneRaw(id)!),
      removed: [...removed.values()],
      answers: this.answers,
    };
    if (syncState.needsBroadcast) {
      merged.syncData = { inMemory: syncState.inMemory!, inDatabase: syncState.inDatabase! };
      syncState.needsBroadcast = false;
    }
    // A new object instead of emptying the old one, which the message now holds.
    this.answers = {};
    return merged;
  }

  async applyMergedChanges({ documents, removed, answers, syncData }: MergedChanges): Promise<void> {
    const { collection, unconfirmed } = this;
    await this.receivingLock.withLock(async () => {
      await collection.tinyGraphLoadedFlag.waitUntilTrue();
      if (syncData) await collection.syncState.ensureLoaded();
      const answered = this.clientId === undefined ? undefined : answers[this.clientId];
      // Comes before the merge, so that edits which the worker has already taken in no longer
      // count as open.
      if (answered !== undefined) unconfirmed.confirm(answered);
      const { broadcastQueue } = collection;
      // Reads the window's own document and the queue afresh at each call. A document for which
      // mergeInto gives undefined drops out of the list.
      const merge = () =>
        documents.flatMap((document) => {
          const own = collection.findOneRaw(document._id);
          return unconfirmed.mergeInto(document, own, broadcastQueue) ?? [];
        });
      await this.makeLinkable(merge(), []);
      // Once more, because the user may have gone on typing meanwhile.
      for (const document of merge()) this.show(document);
      // A removal is passed over while the window still has a change of its own to that document,
      // unconfirmed or queued.
      for (const document of removed) if (!unconfirmed.keeps(document._id, broadcastQueue)) this.hide(document);
      if (syncData) collection.syncState.setFromWorker(syncData.inMemory, syncData.inDatabase);
    });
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
      // The two lists run parallel: the set at one index belongs to the id at the same index.
      const ids = changed.map(({ _id }) => _id);
      const sets = changed.map(({ set }) => set);
      await linker.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(ids, sets, "Missing", "mutate", options);
    }
  }

  /**
   * Worker side: the document replaces the one in memory, then is queued whole for the database
   * and for all windows, the sender included.
   */
  private take(document: StoredDocument): void {
    const { storeQueue, broadcastQueue, serverSyncModule } = this.collection;
    this.show(document);
    storeQueue.addWhole(document._id);
    broadcastQueue.addWhole(document._id);
    serverSyncModule?.noteEdit();
  }

  /**
   * Only the named paths are written, so edits of different fields both survive: if one window
   * sets a title and another a color, the document ends up with both. For the same path the later
   * arrival wins.
   */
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
    // A change of other fields alone does not count as an edit for the server, whereas take and
    // drop note one each time.
    if (P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER in set) serverSyncModule?.noteEdit();
  }

  private drop(document: StoredDocument): void {
    const { storeQueue, broadcastQueue, serverSyncModule } = this.collection;
    this.hide(document);
    // The queue gets the whole document, not just its id, because CollectionFlush may store a copy
    // of it in the table of deleted documents.
    storeQueue.addRemoval(document);
    broadcastQueue.addRemoval(document);
    serverSyncModule?.noteEdit();
  }

  /**
   * Changes memory and graph but queues nothing, so a window that shows a merged document does not
   * send it back as its own edit.
   */
  private show(document: StoredDocument): void {
    const { ReactiveStore, tinyGraphLinker, deletedDocToTimestamp } = this.collection;
    ReactiveStore.upsert(document);
    tinyGraphLinker?.upsert(document);
    deletedDocToTimestamp.delete(document._id);
  }

  private hide(removed: StoredDocument): void {
    const { ReactiveStore, tinyGraphLinker, deletedDocToTimestamp } = this.collection;
    const { _id } = removed;
    // Has to be read before the removal below. The number held here takes precedence over the one
    // in the message.
    const numberId = (ReactiveStore.findOneRaw(_id) ?? removed)[X_NUMBER_ID];
    ReactiveStore.remove(_id);
    // Without an update time on the document, the present time marks the deletion.
    deletedDocToTimestamp.set(_id, removed[U_LAST_UPDATE_TIME] ?? currentTimeMs());
    if (numberId && tinyGraphLinker && tinyGraphLinker.getNodeLoadStatus(numberId) !== "Hole") {
      tinyGraphLinker.remove(_id, numberId, { fromOtherWindow: true });
    }
  }
}

/**
 * Reads the values at the time of sending: a field edited three times since the last message goes
 * out once, with its latest value.
 */
function currentValues(document: StoredDocument, paths: Iterable<string>): ChangeSet {
  return Object.fromEntries([...paths].map((path) => [path, valueAtPath(document, path)]));
}
