import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { localStore } from "#client/storage/jobs/needs.ts";
import { withoutRemoval } from "../trash/deleted_zibs.ts";
import type { RecordedWrite } from "./undo_history.ts";

const READ_AT_ONCE = 1000;

/** The writes with the documents that were removed unread, from the trash. What has come back from there since stays as it is. */
export async function readRemoved(writes: readonly RecordedWrite[]): Promise<RecordedWrite[]> {
  await localStore().flushToDatabaseStore("undo");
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
      const documents = await collection.DatabaseDeletedStore!.bulkGet(ids.slice(start, start + READ_AT_ONCE));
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
