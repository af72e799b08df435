/*
 * Builds a collection's part of the graph from the whole local store. It settles the number ids
 * first, makes room for the greatest, and then links the documents part by part.
 * loadGraphOfCollection calls it inside a write guarantee when the graph has no flush time or the
 * ids must be renumbered, and has asked for the database store by then.
 */
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { nextMessageTask } from "#client/runtime/waiting/sleep.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { missingIdsTableOf } from "../../local_store/schema.ts";
import { tinyGraphInitializeIdsSharedLock } from "../../locks/storage_locks.ts";
import { graphMigration } from "../../needs.ts";
import { execQueries, execQuery } from "../../sqlite/databases.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { Linker } from "../linker.ts";
import { readAllNumberIds } from "./all_number_ids.ts";
import { CHUNK_SIZE, ensureUsableNumbers, linkDocuments, type NumberedRow, query } from "./numbered_rows.ts";

/** Tells a graph that knows nothing yet of all documents. */
export async function linkAll(
  collection: ClientCollection,
  linker: Linker,
  mustNumber: boolean,
  reportProgress: (progress: number) => void,
): Promise<void> {
  if (mustNumber) {
    reportProgress(0.25);
    await renumberDocuments(collection);
  } else graphMigration().show("show TinyGraph version upgrade migration page");
  const store = collection.DatabaseStore!;
  const count = await store.count();
  if (count > CHUNK_SIZE) graphMigration().show("show TinyGraph large load migration page");
  // Freshly given numbers run from 1 without gaps, so only numbers that were kept need the check.
  const check = async (rows: NumberedRow[]) => {
    if (!mustNumber) await ensureUsableNumbers(collection, linker, rows);
  };
  const greatest = await store.greatestNumber(X_NUMBER_ID);
  if (greatest > 0) {
    // The greatest number is checked first because the capacity of the graph is taken from it.
    await check([{ _id: "", [X_NUMBER_ID]: greatest }]);
    // At once: growing with the numbers, the graph would be copied some fifty times.
    linker.ensureCapacityUpToNumberId(greatest);
  }
  // Then the links among them need no look into the local store.
  if (linker.isNamedByOthers) {
    // Every node is marked before any document is linked. The rows are checked on this pass, so
    // the loop below does not check them again.
    for await (const rows of await readAllNumberIds(collection)) {
      await check(rows);
      for (const row of rows) {
        if (!collection.isStagedForDeletion(row._id)) linker.setNodeLoadStatus(row._id, row[X_NUMBER_ID], "Present");
      }
    }
  }
  let linked = 0;
  for await (const documents of store.readParts(linker.linkedPart)) {
    if (!linker.isNamedByOthers) await check(documents as NumberedRow[]);
    // Documents that cannot be linked at once are handed over separately as well.
    const distant = documents.filter((document) => !linker.canLinkAtOnce(document));
    await linkDocuments(collection, linker, documents, distant);
    linked += documents.length;
    // Linking fills the second half of the progress: 2000 of 8000 documents give 0.5 + 0.25 / 2 =
    // 0.625.
    if (count > CHUNK_SIZE) reportProgress(0.5 + linked / count / 2);
    // Gives other tasks a turn between parts.
    await nextMessageTask();
  }
}

/** Numbers all documents from 1 in the order of their ids, once in the life of a database. */
async function renumberDocuments({ owner, collectionName }: ClientCollection): Promise<void> {
  const key = `migrated_ids-${collectionName}`;
  const isDone = async () => {
    const rows = await execQuery(owner, query("SELECT value FROM tiny_graph_metadata WHERE key = ?", key));
    return rows[0]?.value === "true";
  };
  if (await isDone()) return;
  await tinyGraphInitializeIdsSharedLock.withLock(async () => {
    // Asked again because another holder of the lock may have finished the work while this one
    // waited.
    if (await isDone()) return;
    // In IndexedDB; the statements below then find no rows.
    await indexedDbTables().of(owner)?.renumber(collectionName);
    // The mark of completion is the last statement, after all rows have their numbers, so work
    // that failed earlier is not taken as done. Ids a, c and d get 1, 2 and 3, and a repeat over
    // the same ids gives the same numbers.
    await execQueries(owner, [
      query(`DELETE FROM ${missingIdsTableOf(collectionName)}`),
      query(
        `UPDATE ${collectionName} SET ${X_NUMBER_ID} = numbered.n FROM (SELECT _id, ROW_NUMBER() OVER (ORDER BY _id) AS n FROM ${collectionName}) AS numbered WHERE ${collectionName}._id = numbered._id`,
      ),
      query(
        "INSERT INTO tiny_graph_metadata (key, value) VALUES (?, 'true') ON CONFLICT(key) DO UPDATE SET value=excluded.value",
        key,
      ),
    ]);
  });
}
