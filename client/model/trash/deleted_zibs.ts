import { CardFieldKeys } from "#client/records/card_fields.ts";
import { DELETED_AT, type StoredDocument, SyncFieldKeys } from "#client/records/document_fields.ts";
import { baseRemoveReason, RemoveReason } from "#client/records/remove_reason.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { decodeStoredRow } from "#client/storage/local_store/stored_row.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import type { SqlValue } from "#libs/shared/sqlite_wire.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";

/** A Zib as it was when it was removed. */
export type DeletedZib = ZibDocument & { [DELETED_AT]?: number };

export interface TrashPage {
  deletedZib: DeletedZib[];
  /** Where the next page begins. Nothing at the end. */
  nextBeforeDeletedAt?: number;
}

const PAGE_SIZE = 500;
const { U_LAST_UPDATE_TIME, Y_LAST_LOCAL_TIME } = SyncFieldKeys;

/** The removed Zibs, newest first. Never call it inside a write. */
export async function fetchTrashPage(
  knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
  before = Number.MAX_SAFE_INTEGER,
): Promise<TrashPage> {
  await waitUntilChangesAreStored("trash");
  const found = await deletedDocuments(
    knowledgeBaseId,
    `quanta WHERE ${Y_LAST_LOCAL_TIME} < ? ORDER BY ${Y_LAST_LOCAL_TIME} DESC LIMIT ?`,
    [before, PAGE_SIZE],
  );
  const last = found.at(-1)?.[Y_LAST_LOCAL_TIME];
  if (found.length < PAGE_SIZE) return { deletedZib: found };
  // Large removals share a time: what has the last one comes with the next page as a whole.
  const whole = found.filter((zib) => zib[Y_LAST_LOCAL_TIME] !== last);
  if (whole.length > 0) return { deletedZib: whole, nextBeforeDeletedAt: last + 1 };
  const sameTime = await deletedDocuments(knowledgeBaseId, `quanta WHERE ${Y_LAST_LOCAL_TIME} = ?`, [last]);
  return { deletedZib: sameTime, nextBeforeDeletedAt: last };
}

/** Those of the ids that were removed and have not come back. */
export function fetchDeletedZibs(knowledgeBaseId: string, zibIds: readonly string[]): Promise<DeletedZib[]> {
  const ids = JSON.stringify(zibIds);
  return deletedDocuments(knowledgeBaseId, "quanta WHERE _id IN (SELECT value FROM json_each(?))", [ids]);
}

/** The cards that went with the Zibs. */
export async function fetchDeletedCards(
  knowledgeBaseId: string,
  zibs: readonly DeletedZib[],
): Promise<StoredDocument[]> {
  const times = zibs.map((zib) => zib[Y_LAST_LOCAL_TIME] ?? 0);
  const zibIds = new Set(zibs.map(({ _id }) => _id));
  // Cards leave a little earlier than their Zib. There is an index for times, none for Zibs.
  const cards = await deletedDocuments(knowledgeBaseId, `cards WHERE ${Y_LAST_LOCAL_TIME} BETWEEN ? AND ?`, [
    times.reduce((a, b) => Math.min(a, b), Number.MAX_SAFE_INTEGER) - ONE_MINUTE,
    times.reduce((a, b) => Math.max(a, b), 0),
  ]);
  return cards.filter((card) => zibIds.has(card[CardFieldKeys.ZIB_ID]));
}

export const deletedAtOf = (zib: DeletedZib): number => zib[DELETED_AT] ?? zib[U_LAST_UPDATE_TIME] ?? 0;

/** One action of the user, as people remember it: what was removed within the same minute. The newest first. */
export function groupByMinute(zibs: readonly DeletedZib[]): { time: number; zibs: DeletedZib[] }[] {
  const zibsByMinute = new Map<number, DeletedZib[]>();
  for (const zib of zibs) {
    const minute = Math.floor(deletedAtOf(zib) / ONE_MINUTE) * ONE_MINUTE;
    const others = zibsByMinute.get(minute);
    if (others) others.push(zib);
    else zibsByMinute.set(minute, [zib]);
  }
  return [...zibsByMinute].map(([time, zibs]) => ({ time, zibs })).sort((a, b) => b.time - a.time);
}

const ONE_MINUTE = 60_000;

/** Removed by the system while it tidied up: to bring them back would bring back the trouble. */
const removedBySystem: readonly string[] = [
  RemoveReason.MERGE_MERGED,
  RemoveReason.TEMP,
  RemoveReason.TRANSIENT_ORPHAN,
  RemoveReason.BAD_SEARCH_PORTAL,
  RemoveReason.MIGRATION,
  RemoveReason.MAY_2026_MIGRATION,
  RemoveReason.DELETED_FROM_TEMPLATE,
];

/** Whether the trash offers to bring the Zib back. */
export function isRestorable(zib: DeletedZib, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): boolean {
  const reason = baseRemoveReason(zib[ZibFieldKeys.DELETION_REASON] ?? "");
  return !removedBySystem.includes(reason) && !getZibCollection(knowledgeBaseId).findOneRaw(zib._id);
}

async function deletedDocuments(
  knowledgeBaseId: string,
  tableAndConditions: string,
  values: SqlValue[],
): Promise<StoredDocument[]> {
  const text = `SELECT _id, doc FROM deleted_${tableAndConditions}`;
  return (await execQuery(resolveKnowledgeBaseId(knowledgeBaseId), { text, values })).map(decodeStoredRow);
}
