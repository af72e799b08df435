import { P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { type DocumentState, exchangedFields } from "../documents/merging/document_merge.ts";
import type { SyncData } from "../documents/stored/sync_data.ts";
import { type ChangeRange, countChanges, readChanges, type StoredChange } from "../local_store/stored_changes.ts";

/**
 * The database itself is the queue of what still has to be sent: documents and removals whose last edit lies after the sync
 * point. So nothing is forgotten over a restart, and a long time offline fills no memory.
 */

/** Up to where everything was sent: an edit time and, where an upload stopped among equal times, the last id. */
export type SyncPoint = Pick<SyncData, "lastSync" | "lastSyncPaginationId">;

export interface Upload {
  documents: DocumentState[];
  /** The sync point once the backend has taken them. */
  reached: SyncPoint;
}

/** The next documents to send, in the order of their edits. Everything edited until `upTo` must be in the database. */
export async function readUpload(
  collection: ClientCollection,
  point: SyncPoint,
  upTo: number,
  limit: number,
): Promise<Upload> {
  const candidates = await readChanges(collection.owner, unsentAfter(collection, point, upTo), limit);
  const last = candidates.at(-1);
  const isCut = candidates.length === limit && last !== undefined;
  return {
    documents: await readDocuments(collection, candidates),
    reached: isCut ? { lastSync: last.time, lastSyncPaginationId: last._id } : pointAfter(point, upTo),
  };
}

/** A removal needs no more than its id and times. What it held only matters if another device writes on. */
export function withBareRemovals({ documents, reached }: Upload): Upload {
  const bare = ({ doc, removedAt }: DocumentState) => ({
    doc: removedAt === undefined ? doc : { _id: doc._id },
    removedAt,
  });
  return { documents: documents.map(bare), reached };
}

/** A clock that was set back may stand before the point, which then stays as it is, among equal times too. */
function pointAfter({ lastSync, lastSyncPaginationId }: SyncPoint, upTo: number): SyncPoint {
  return upTo < lastSync ? { lastSync, lastSyncPaginationId } : { lastSync: upTo };
}

export function countUnsent(collection: ClientCollection, point: SyncPoint): Promise<number> {
  return countChanges(collection.owner, unsentAfter(collection, point, Number.MAX_SAFE_INTEGER));
}

function unsentAfter({ collectionName }: ClientCollection, point: SyncPoint, upTo: number): ChangeRange {
  const timeField = P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER;
  return {
    collectionName,
    timeField,
    afterTime: point.lastSync,
    afterId: point.lastSyncPaginationId || undefined,
    upTo,
  };
}

async function readDocuments(collection: ClientCollection, candidates: StoredChange[]): Promise<DocumentState[]> {
  const idsWhere = (removed: number) => candidates.filter((row) => row.removed === removed).map(({ _id }) => _id);
  const removed = await collection.DatabaseDeletedStore!.bulkGet(idsWhere(1));
  const live = await collection.DatabaseStore!.bulkGet(idsWhere(0));
  const { schema } = collection.options;
  const states = new Map<string, DocumentState>();
  for (const doc of removed) {
    states.set(doc._id, { doc: exchangedFields(doc, schema), removedAt: doc[U_LAST_UPDATE_TIME] });
  }
  for (const doc of live) states.set(doc._id, { doc: exchangedFields(doc, schema) });
  return [...new Set(candidates.map(({ _id }) => _id))].flatMap((id) => states.get(id) ?? []);
}
