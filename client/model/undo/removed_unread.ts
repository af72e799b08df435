import { type StoredDocument, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getCardCollection, getZibCollection } from "#client/storage/documents/collection_accessors.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { withoutRemoval } from "../trash/deleted_zibs.ts";
import type { RecordedWrite } from "./undo_history.ts";

const READ_AT_ONCE = 1000;

type Place = [owner: string, collectionName: string];

const askWorker = registerHeavyFunction<[...Place, ids: string[]], StoredDocument[]>("readRemovedDocuments", {
  mayRepeat: true,
});

/** In the heavy worker: they may still be on their way into the trash, for as long as an import runs or the disk is full. */
export async function readRemovedDocuments(...[owner, collectionName, ids]: [...Place, ids: string[]]) {
  const collection = (collectionName === "cards" ? getCardCollection : getZibCollection)(owner) as ClientCollection;
  await collection.getDatabaseStore();
  // Of those that the trash has no more, only the time is known.
  return (await collection.recallRemovals(ids)).filter((document) => document[U_LAST_UPDATE_TIME]);
}

/** As they can be inserted again. */
export const recallRemoved = async (...place: [...Place, ids: string[]]) =>
  (await askWorker(...place)).map(withoutRemoval);

/** The writes with the documents that were removed unread. What has come back from the trash since stays as it is. */
export async function readRemoved(writes: readonly RecordedWrite[]): Promise<RecordedWrite[]> {
  const idsByCollection = new Map<ClientCollection, string[]>();
  for (const { collection, id, isUnread } of writes) {
    if (!isUnread) continue;
    const ids = idsByCollection.get(collection as ClientCollection);
    if (ids) ids.push(id);
    else idsByCollection.set(collection as ClientCollection, [id]);
  }
  const removed = new Map<string, RecordedWrite["before"]>();
  for (const [collection, ids] of idsByCollection) {
    for (let start = 0; start < ids.length; start += READ_AT_ONCE) {
      const { owner, collectionName } = collection;
      const documents = await askWorker(owner, collectionName, ids.slice(start, start + READ_AT_ONCE));
      for (const document of documents) {
        collection.options.mend?.(document);
        removed.set(document._id, withoutRemoval(document));
      }
    }
  }
  return writes.flatMap(({ isUnread, ...write }) => {
    if (!isUnread) return write;
    const before = removed.get(write.id);
    return before ? { ...write, before } : [];
  });
}
