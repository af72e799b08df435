import { type StoredDocument, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { isRunningWindowReceivers } from "../../locks/window_receivers.ts";
import {
  canClearZibFromReactiveStore,
  getBlockBroadcastAndForceReloadAfterEndWriteGuarantee,
} from "../../locks/write_guarantee.ts";
import { storageRole } from "../../needs.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { CollectionLoading } from "./collection_loading.ts";

/** By then the heavy worker has written what a window handed to it. */
const SURELY_STORED_MS = 60_000;

/** Drops the documents of a lazy collection that nobody needs in memory, and answers how many. */
export function releaseUnusedDocuments<T>(collection: ClientCollection<T>, loading: CollectionLoading<T>): number {
  if (!canClearZibFromReactiveStore()) {
    console.error(
      "clearZibFromReactiveStoreToFreeMemory is banned inside write guarantees without allowClearingDocsFromMemoryStoreDuringRun",
    );
    return 0;
  }
  const { ReactiveStore } = collection;
  if (collection.closed || !collection.hasDatabaseStore || collection.loadState !== "Lazy") return 0;
  if (collection.flush.hasBatch || ReactiveStore.someoneReadsAll()) return 0;
  // What comes from other threads has read its documents and counts on finding them.
  if (isRunningWindowReceivers()) return 0;
  // After such a write every window starts anew and reads what was written.
  if (getBlockBroadcastAndForceReloadAfterEndWriteGuarantee()) collection.broadcastQueue.take();
  const unused = ReactiveStore.everyRawDoc().filter((document) => !isNeeded(collection, loading, document));
  for (const document of unused) {
    loading.forget(document);
    ReactiveStore.unloadDocFromMemory(document._id);
  }
  return unused.length;
}

function isNeeded<T>(
  collection: ClientCollection<T>,
  loading: CollectionLoading<T>,
  document: StoredDocument,
): boolean {
  const { _id } = document;
  return (
    collection.storeQueue.has(_id) ||
    collection.broadcastQueue.has(_id) ||
    (!storageRole().ownsLocalStore && document[Y_LAST_LOCAL_TIME] > currentTimeMs() - SURELY_STORED_MS) ||
    loading.isBeingFound(document) ||
    Boolean(collection.options.keepInMemory?.(document)) ||
    collection.ReactiveStore.docHasActiveTrackerDependents(_id)
  );
}
