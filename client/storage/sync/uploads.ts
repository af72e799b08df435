import { P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { type DocumentState, exchangedFields } from "../documents/document_merge.ts";
import type { SyncData } from "../documents/sync_data.ts";
import { propertyExpression } from "../local_store/property_expression.ts";
import { deletedTableOf } from "../local_store/schema.ts";
import { valueColumnsOf } from "../local_store/table_columns.ts";
import { execQuery } from "../sqlite/databases.ts";
import { type Sql, sql } from "../sqlite/sql.ts";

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

interface Candidate {
  _id: string;
  time: number;
  removed: 0 | 1;
}

/** The next documents to send, in the order of their edits. Everything edited until `upTo` must be in the database. */
export async function readUpload(
  collection: ClientCollection,
  point: SyncPoint,
  upTo: number,
  limit: number,
): Promise<Upload> {
  const candidates = await execQuery<Candidate>(
    collection.owner,
    sql`${unsentAfter(collection, point, upTo)} ORDER BY time, _id, removed LIMIT ${limit}`,
  );
  const last = candidates.at(-1);
  const isCut = candidates.length === limit && last !== undefined;
  return {
    documents: await readDocuments(collection, candidates),
    reached: isCut
      ? { lastSync: last.time, lastSyncPaginationId: last._id }
      : { lastSync: Math.max(upTo, point.lastSync) },
  };
}

export async function countUnsent(collection: ClientCollection, point: SyncPoint): Promise<number> {
  const [{ count }] = await execQuery<{ count: number }>(
    collection.owner,
    sql`SELECT COUNT(*) AS count FROM (${unsentAfter(collection, point, Number.MAX_SAFE_INTEGER)})`,
  );
  return count;
}

function unsentAfter({ collectionName }: ClientCollection, point: SyncPoint, upTo: number): Sql {
  const { lastSync, lastSyncPaginationId } = point;
  const [live, removed] = [collectionName, deletedTableOf(collectionName)].map((table, isRemoved) => {
    const time = sql.raw(propertyExpression(P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER, valueColumnsOf(table)));
    const isBeyond = lastSyncPaginationId
      ? sql`${time} >= ${lastSync} AND (${time} > ${lastSync} OR _id > ${lastSyncPaginationId})`
      : sql`${time} > ${lastSync}`;
    // Texts sort after numbers: those that stand for absent values lie beyond any time.
    return sql`SELECT _id, ${time} AS time, ${isRemoved} AS removed FROM ${sql.raw(table)}
      WHERE ${isBeyond} AND ${time} <= ${upTo}`;
  });
  return sql`${live} UNION ALL ${removed}`;
}

async function readDocuments(collection: ClientCollection, candidates: Candidate[]): Promise<DocumentState[]> {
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
