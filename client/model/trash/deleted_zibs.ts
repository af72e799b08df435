import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { CardFieldKeys } from "#client/records/card_fields.ts";
import { DELETED_AT, type StoredDocument, SyncFieldKeys } from "#client/records/document_fields.ts";
import { baseRemoveReason, RemoveReason } from "#client/records/remove_reason.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { getDatabaseForOwner } from "#client/storage/documents/database.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { decodeStoredRow } from "#client/storage/local_store/stored_row.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import type { SqlValue } from "#libs/shared/sqlite_wire.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";

/**
 * Reading what was removed. A synced knowledge base asks the backend, which also has what went before this device came;
 * any other reads its own tables. Never call these inside a write.
 */

/** A Zib as it was when it was removed. */
export type DeletedZib = ZibDocument & { [DELETED_AT]?: number };

export interface TrashPage {
  deletedZib: DeletedZib[];
  /** Where the next page begins. */
  nextBeforeDeletedAt: number | null;
  hasMore: boolean;
}

export interface TrashRestoreData {
  deletedZib: DeletedZib[];
  deletedCards: StoredDocument[];
}

const PAGE_SIZE = 500;
const IDS_IN_A_REQUEST = 100;
const LONGEST_STORING_MS = 3000;
const { Y_LAST_LOCAL_TIME: TIME } = SyncFieldKeys;
const AMONG_IDS = "IN (SELECT value FROM json_each(?))";

/** The removed Zibs, newest first. */
export async function fetchTrashPage(owner = currentKnowledgeBaseId(), beforeDeletedAt?: number): Promise<TrashPage> {
  if (isSynced(owner)) {
    // What was deleted a moment ago is to be there too. Without it, the rest is still worth showing.
    if (!beforeDeletedAt) await getDatabaseForOwner(owner)?.waitForSync("trash");
    return post("/trash/page", { knowledgeBaseId: owner, beforeDeletedAt });
  }
  // An import or a full disk holds that up for long.
  await orAfter(LONGEST_STORING_MS, waitUntilChangesAreStored("trash"));
  const found = await deletedDocuments(owner, `quanta WHERE ${TIME} < ? ORDER BY ${TIME} DESC LIMIT ?`, [
    beforeDeletedAt ?? Number.MAX_SAFE_INTEGER,
    PAGE_SIZE,
  ]);
  if (found.length < PAGE_SIZE) return { deletedZib: found, nextBeforeDeletedAt: null, hasMore: false };
  // Large removals share a time, and the next page begins before it.
  const last = found.at(-1)![TIME];
  const sameTime = await deletedDocuments(owner, `quanta WHERE ${TIME} = ?`, [last]);
  const deletedZib = [...found.filter((zib) => zib[TIME] !== last), ...sameTime];
  return { deletedZib, nextBeforeDeletedAt: last, hasMore: true };
}

/** Pages as one, with the events in them whole. */
export interface TrashPages extends TrashPage {
  /** Of minutes that the next page may go on with. */
  begun: DeletedZib[];
}

/**
 * The beginning of the minute in which the Zib was removed. What goes within one minute is one event to people, and comes
 * back together.
 */
export function minuteOfRemoval(zib: DeletedZib): number {
  const time = zib[DELETED_AT] ?? zib[SyncFieldKeys.U_LAST_UPDATE_TIME] ?? 0;
  return Math.floor(time / ONE_MINUTE_MS) * ONE_MINUTE_MS;
}

/** What follows on the pages before, as far as it takes to come to whole events that `isEnough` accepts. */
export async function fetchTrashPages(
  knowledgeBaseId: string,
  before: TrashPages | undefined,
  isEnough: (deletedZib: DeletedZib[]) => boolean,
): Promise<TrashPages> {
  const deletedZib: DeletedZib[] = [];
  let begun = before?.begun ?? [];
  for (let beforeDeletedAt = before?.nextBeforeDeletedAt; ; ) {
    const page = await fetchTrashPage(knowledgeBaseId, beforeDeletedAt ?? undefined);
    const { hasMore, nextBeforeDeletedAt } = page;
    const read = [...begun, ...page.deletedZib];
    if (!hasMore || !nextBeforeDeletedAt) return { ...page, deletedZib: [...deletedZib, ...read], begun: [] };
    // A removal is stored a moment after the time by which pages are cut.
    const isWhole = (zib: DeletedZib) => minuteOfRemoval(zib) > nextBeforeDeletedAt + ONE_MINUTE_MS;
    const whole = read.filter(isWhole);
    begun = read.filter((zib) => !isWhole(zib));
    deletedZib.push(...whole);
    if (isEnough(whole)) return { deletedZib, nextBeforeDeletedAt, hasMore, begun };
    beforeDeletedAt = nextBeforeDeletedAt;
  }
}

/** Those of the ids that were removed and have not come back. */
export async function fetchTrashRestoreData(
  owner: string,
  zibIds: readonly string[],
  includeCards: boolean,
): Promise<TrashRestoreData> {
  if (zibIds.length === 0) return { deletedZib: [], deletedCards: [] };
  const ids = [JSON.stringify(zibIds)];
  const ofCards = `cards WHERE doc ->> '${CardFieldKeys.ZIB_ID}' ${AMONG_IDS}`;
  const own = {
    deletedZib: await deletedDocuments(owner, `quanta WHERE _id ${AMONG_IDS}`, ids),
    deletedCards: includeCards ? await deletedDocuments(owner, ofCards, ids) : [],
  };
  if (!isSynced(owner)) return own;
  const replies: TrashRestoreData[] = [];
  for (let i = 0; i < zibIds.length; i += IDS_IN_A_REQUEST) {
    const data = { knowledgeBaseId: owner, zibIds: zibIds.slice(i, i + IDS_IN_A_REQUEST), includeCards };
    replies.push(await post("/trash/restore_data", data));
  }
  // What was removed a moment ago is still on its way there.
  const withOwn = <T extends StoredDocument>(sent: readonly T[], here: readonly T[]): T[] => {
    const sentIds = new Set(sent.map(({ _id }) => _id));
    return [...sent, ...here.filter(({ _id }) => !sentIds.has(_id))];
  };
  return {
    deletedZib: withOwn(
      replies.flatMap(({ deletedZib }) => deletedZib),
      own.deletedZib,
    ),
    deletedCards: withOwn(
      replies.flatMap(({ deletedCards }) => deletedCards),
      own.deletedCards,
    ),
  };
}

/** The removed Zibs above these, as far up as removed ones reach. */
export async function fetchMissingDeletedAncestors(
  knowledgeBaseId: string,
  zibs: readonly DeletedZib[],
  isWanted: (ancestor: DeletedZib) => boolean = () => true,
): Promise<DeletedZib[]> {
  const known = new Set(zibs.map(({ _id }) => _id));
  const ancestors: DeletedZib[][] = [];
  for (let below = zibs; below.length > 0; ) {
    const parentIds = [...new Set(below.flatMap(({ parent }) => parent ?? []))].filter((id) => !known.has(id));
    for (const id of parentIds) known.add(id);
    const live = new Set((await getZibCollection(knowledgeBaseId).findManyAsync(parentIds)).map(({ _id }) => _id));
    const missing = parentIds.filter((id) => !live.has(id));
    below = (await fetchTrashRestoreData(knowledgeBaseId, missing, false)).deletedZib.filter(isWanted);
    ancestors.unshift([...below]);
  }
  return ancestors.flat();
}

/** Of those that are gone, with what stood above them. */
export async function privacyOfDeleted(
  zibs: readonly DeletedZib[],
  owner: string,
): Promise<(zib: DeletedZib) => boolean> {
  const removed = new Map([...(await fetchMissingDeletedAncestors(owner, zibs)), ...zibs].map((zib) => [zib._id, zib]));
  const isPrivate = (zib: DeletedZib | undefined, below: readonly DeletedZib[] = []): boolean => {
    if (!zib || below.includes(zib)) return false;
    if (zib[ZibFieldKeys.APPLIED_POWERUPS]?.[BuiltInPowerupCode.SuperPrivate]?.v) return true;
    // What is still there was read with the ancestors.
    const parent = getZibCollection(owner).findOne(zib.parent, { reactive: false });
    return parent?.getHasAncestorWithPrivatePowerup() ?? isPrivate(removed.get(zib.parent ?? ""), [...below, zib]);
  };
  return (zib) => isPrivate(zib);
}

/** The children in which the Zibs kept their drawings, and what was learnt from them. Nobody sees these, so nobody chooses them. */
export function fetchDeletedHolders(knowledgeBaseId: string, zibIds: readonly string[]): Promise<DeletedZib[]> {
  const { DrawingItems, LearnPDFContent } = BuiltInPowerupCode;
  const isHolder = [DrawingItems, LearnPDFContent]
    .map((code) => `doc ->> '$.${ZibFieldKeys.APPLIED_POWERUPS}.${code}.v'`)
    .join(" OR ");
  const conditions = `quanta WHERE (${isHolder}) AND doc ->> '${ZibFieldKeys.PARENT}' ${AMONG_IDS}`;
  return deletedDocuments(knowledgeBaseId, conditions, [JSON.stringify(zibIds)]);
}

/** Whatever was removed below these Zibs, at any time. */
export function fetchDeletedChildren(knowledgeBaseId: string, zibIds: readonly string[]): Promise<DeletedZib[]> {
  const conditions = `quanta WHERE doc ->> '${ZibFieldKeys.PARENT}' ${AMONG_IDS}`;
  return deletedDocuments(knowledgeBaseId, conditions, [JSON.stringify(zibIds)]);
}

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
export function isRestorable(zib: DeletedZib, knowledgeBaseId = currentKnowledgeBaseId()): boolean {
  const reason = baseRemoveReason(zib[ZibFieldKeys.DELETION_REASON] ?? "");
  return !removedBySystem.includes(reason) && !getZibCollection(knowledgeBaseId).findOneRaw(zib._id);
}

/** The document as it can be inserted again. */
export function withoutRemoval(document: StoredDocument): StoredDocument {
  const {
    [DELETED_AT]: _deletedAt,
    [ZibFieldKeys.DELETION_REASON]: _reason,
    [ZibFieldKeys.LOST_LINKS]: _links,
    [SyncFieldKeys.X_NUMBER_ID]: _numberId,
    ...fields
  } = document;
  return fields;
}

const isSynced = (owner: string) => !!backendBaseUrl && !isLocalKnowledgeBase(owner);

const post = (path: string, data: object) => callServerApi(path, { method: "POST", data });

async function deletedDocuments(
  knowledgeBaseId: string,
  tableAndConditions: string,
  values: SqlValue[],
): Promise<StoredDocument[]> {
  const text = `SELECT _id, doc FROM deleted_${tableAndConditions}`;
  return (await execQuery(knowledgeBaseId, { text, values })).map(decodeStoredRow);
}
