/*
 * Walks documents for the upgrade steps and hands them to a callback, batch by batch. The ids come
 * first, either from the database and memory together or from the tiny graph by powerup. Every
 * walk then ends up in the same loop, which loads a batch, writes it under its own guarantee and
 * reports progress. That progress lives in the running migration of TabSyncedSession, and each
 * walk starts it again from zero, so the steps are best awaited one after another.
 */
import type { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { inSlices, TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import { jsonPath, tableIdentifier } from "#client/storage/local_store/property_expression.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import type { UpgradeContext } from "./upgrade_step.ts";

const AT_ONCE = 200;
const silently = { pauseUndoRedo: true };

/** All Zibs, or those that hold a value in the field. */
export function forEachZib(
  { knowledgeBaseId }: UpgradeContext,
  step: string,
  visit: (zib: ZibObject) => Promise<unknown>,
  field?: string,
): Promise<void> {
  return forEachDocument(getZibCollection(knowledgeBaseId), step, visit, field);
}

export async function forEachZibWithPowerup(
  { knowledgeBaseId }: UpgradeContext,
  step: string,
  code: BuiltInPowerupCode,
  visit: (zib: ZibObject) => Promise<unknown>,
): Promise<void> {
  const ids = await (await getTinyGraphAsync(knowledgeBaseId)).getZibIdsTaggedWithPowerupAsync(code);
  await inBatches(getZibCollection(knowledgeBaseId), step, ids, (zibs) => inSlices(zibs, visit));
}

export async function forEachDocument<T>(
  collection: DocumentCollection<T>,
  step: string,
  visit: (document: T) => Promise<unknown>,
  field?: string,
): Promise<void> {
  // The ids are settled before the first visit. A visit that clears the field therefore shifts no
  // later batch, and documents that visits create are not walked themselves.
  await inBatches(collection, step, await idsOf(collection, field), (documents) => inSlices(documents, visit));
}

/**
 * Each batch is a write of its own. Nothing that the user writes meanwhile reaches the disk before the write that is open
 * has ended, so a step must never be one long write.
 */
export async function inBatches<T>(
  collection: DocumentCollection<T>,
  step: string,
  ids: readonly string[],
  write: (documents: T[]) => Promise<unknown>,
): Promise<void> {
  const slices = new TimeSlices();
  const { numZibToUpgrade, progress } = TabSyncedSession.runningMigration;
  progress.set(0);
  numZibToUpgrade.set(ids.length);
  for (let i = 0; i < ids.length; i += AT_ONCE) {
    const documents = await collection.findManyAsync(ids.slice(i, i + AT_ONCE), { reactive: false });
    await writeGuarantee(step, silently, () => write(documents));
    // The last batch may be short, hence the cap: 450 ids report 200, 400 and then 450. With no
    // ids the loop is skipped and both numbers stay 0.
    progress.set(Math.min(ids.length, i + AT_ONCE));
    await slices.pause();
  }
}

/** What is stored and what is only in memory so far. */
export async function idsOf<T>(collection: DocumentCollection<T>, field?: string): Promise<string[]> {
  // A stored false or 0 passes this condition, while the filter on memory below takes truthy
  // values only. A visit should test the field's value itself.
  const condition = field ? ` WHERE json_extract(doc, ${jsonPath(field)}) IS NOT NULL` : "";
  const text = `SELECT _id FROM ${tableIdentifier(collection.collectionName)}${condition}`;
  const stored = await execQuery<{ _id: string }>(collection.owner, { text, values: [] });
  const inMemory = (collection.findAllNonReactive() as StoredDocument[]).filter(
    (document) => !field || document[field],
  );
  // A document that is both stored and in memory has its id here once, so it is visited once.
  return [...new Set([...stored, ...inMemory].map(({ _id }) => _id))];
}
