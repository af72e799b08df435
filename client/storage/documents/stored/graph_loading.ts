import { type StoredDocument, X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/sleep.ts";
import type { IQuery, SqlRow } from "#libs/shared/sqlite_wire.ts";
import type { ClientDatabaseStore } from "../../local_store/client_database_store.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { missingIdsTableOf } from "../../local_store/schema.ts";
import { ALWAYS_LOADED } from "../../local_store/table_columns.ts";
import { tinyGraphInitializeIdsSharedLock } from "../../locks/storage_locks.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import { graphMigration } from "../../needs.ts";
import { execQueries, execQuery } from "../../sqlite/databases.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { Linker } from "../linker.ts";

/** From 0 to 1, for this collection alone. */
export type ReportProgress = (progress: number) => void;

const CHUNK_SIZE = 10_000;
const ALWAYS_USABLE_NUMBERS = 4_000_000;

/**
 * Tells the graph index everything that the local store holds and the graph does not know yet: what was written since the
 * graph was stored, or all of it. Answers whether that was much, so that the graph should be stored again.
 */
export async function loadGraphOfCollection(
  collection: ClientCollection,
  rebuildNumberIds: boolean,
  reportProgress: ReportProgress = () => {},
): Promise<boolean> {
  const { owner, collectionName } = collection;
  const name = `loadTinyGraphClientCollection-${owner}-${collectionName}`;
  return writeGuarantee(name, { skipTinyGraphLoad: true, skipWindowSyncBlock: true }, async () => {
    const linker = await collection.getTinyGraphLinker();
    if (!linker) throw new Error("Can't load tinyGraph");
    await collection.getDatabaseStore({ skipTinyGraphLoader: true });
    if (rebuildNumberIds) {
      reportProgress(0.25);
      await renumberDocuments(collection);
    }
    const since = rebuildNumberIds ? 0 : linker.getLastFlushedTime();
    if (since > 0) return linkChanged(collection, linker, since, reportProgress);
    if (!rebuildNumberIds) graphMigration().show("show TinyGraph version upgrade migration page");
    await linkAll(collection, linker, !rebuildNumberIds, reportProgress);
    return !rebuildNumberIds;
  });
}

/** For a graph that knows nothing yet. */
async function linkAll(
  collection: ClientCollection,
  linker: Linker,
  mustCheckNumbers: boolean,
  reportProgress: ReportProgress,
): Promise<void> {
  const store = collection.DatabaseStore!;
  const count = await store.count();
  if (count > CHUNK_SIZE) graphMigration().show("show TinyGraph large load migration page");
  const check = async (rows: NumberedRow[]) => {
    if (mustCheckNumbers) await ensureUsableNumbers(collection, linker, rows);
  };
  // Then the links among them need no look into the local store.
  if (linker.isNamedByOthers) {
    const rows = await readNumberIds(collection, 0);
    await check(rows);
    for (const row of rows) {
      if (!collection.isStagedForDeletion(row._id)) linker.setNodeLoadStatus(row._id, row[X_NUMBER_ID], "Present");
    }
  }
  let linked = 0;
  for await (const documents of store.readParts(linker.linkedPart)) {
    if (!linker.isNamedByOthers) await check(documents as NumberedRow[]);
    await linkDocuments(collection, linker, documents);
    linked += documents.length;
    if (count > CHUNK_SIZE) reportProgress(0.5 + linked / count / 2);
    await waitOneTick();
  }
}

/** Answers whether they were many. */
async function linkChanged(
  collection: ClientCollection,
  linker: Linker,
  since: number,
  reportProgress: ReportProgress,
): Promise<boolean> {
  await forgetRemovedDocuments(collection, linker, since);
  const rows = (await readNumberIds(collection, since)).filter(({ _id }) => !collection.isStagedForDeletion(_id));
  await ensureUsableNumbers(collection, linker, rows);
  const isMany = rows.length > CHUNK_SIZE;
  if (isMany) graphMigration().show("show TinyGraph large load migration page");
  const isNew = (row: NumberedRow) => linker.getNodeLoadStatus(row[X_NUMBER_ID]) !== "Present";
  const newIds = new Set(rows.filter(isNew).map(({ _id }) => _id));
  for (const row of rows) linker.setNodeLoadStatus(row._id, row[X_NUMBER_ID], "Present");
  let hasFormerNumbers = false;
  let linked = 0;
  for await (const documents of readDocuments(collection.DatabaseStore!, rows)) {
    await linkDocuments(collection, linker, documents);
    hasFormerNumbers ||= documents.some(({ _id, createdAt }) => newIds.has(_id) && Number(createdAt) < since);
    linked += documents.length;
    if (isMany) reportProgress(0.5 + linked / rows.length / 2);
    await waitOneTick();
  }
  if (hasFormerNumbers) await forgetFormerNumbers(collection, linker);
  return isMany;
}

interface NumberedRow {
  _id: string;
  [X_NUMBER_ID]: number;
}

async function ensureUsableNumbers(collection: ClientCollection, linker: Linker, rows: NumberedRow[]): Promise<void> {
  if (await haveUsableNumbers(collection, rows)) return;
  linker.tinyGraph.requestRebuild(`Unusable number ids in ${collection.collectionName}`);
  // The thread ends for the rebuild.
  await new Promise(() => {});
}

/** Rows that another program has written may have no number, or one for which the graph would ask for gigabytes. */
async function haveUsableNumbers(collection: ClientCollection, rows: NumberedRow[]): Promise<boolean> {
  if (!rows.every((row) => Number.isInteger(row[X_NUMBER_ID]) && row[X_NUMBER_ID] > 0)) return false;
  const largest = rows.reduce((largest, row) => Math.max(largest, row[X_NUMBER_ID]), 0);
  if (largest <= ALWAYS_USABLE_NUMBERS) return true;
  return largest <= ALWAYS_USABLE_NUMBERS + 8 * (await collection.DatabaseStore!.count());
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
    if (await isDone()) return;
    // In IndexedDB; the statements below then find no rows.
    await indexedDbTables().of(owner)?.renumber(collectionName);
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

async function forgetRemovedDocuments(collection: ClientCollection, linker: Linker, since: number): Promise<void> {
  const store = collection.DatabaseDeletedStore;
  for (const document of (await store?.wherePropertyIsGreaterThan(Y_LAST_LOCAL_TIME, since, true)) ?? []) {
    const numberId = document[X_NUMBER_ID];
    if (!numberId) continue;
    linker.ensureCapacityUpToNumberId(numberId);
    if (linker.getNodeLoadStatus(numberId) === "Hole") continue;
    linker.storeIdInMemoryCache(document._id, numberId, "load");
    linker.remove(document._id, numberId, { inInitialTinyGraphLoad: true });
  }
}

/**
 * A document that was removed and came back since the graph was stored has a new number. What the graph holds under the old
 * one is known only by having no document.
 */
async function forgetFormerNumbers(collection: ClientCollection, linker: Linker): Promise<void> {
  const stored = await readNumberIds(collection, 0);
  linker.removeAllBut(new Set(stored.map((row) => row[X_NUMBER_ID])));
}

async function readNumberIds({ owner, collectionName }: ClientCollection, since: number): Promise<NumberedRow[]> {
  const tables = indexedDbTables().of(owner);
  if (tables) return tables.readNumberIds(collectionName, since);
  const columns = `SELECT _id, ${X_NUMBER_ID} FROM ${collectionName}`;
  if (since === 0) return readAllNumberIds(owner, collectionName);
  const rows = await execQuery<NumberedRow>(owner, query(`${columns} WHERE ${Y_LAST_LOCAL_TIME} >= ?`, since));
  if (collectionName !== "quanta") return rows;
  const always = await execQuery<NumberedRow>(owner, query(`${columns} WHERE ${ALWAYS_LOADED} = 1`));
  return [...new Map([...rows, ...always].map((row) => [row._id, row])).values()];
}

/** The local store reads the next ones while somebody works with these. */
async function* readDocuments(store: ClientDatabaseStore, rows: NumberedRow[]): AsyncGenerator<StoredDocument[]> {
  const read = (start: number) => store.bulkGet(rows.slice(start, start + CHUNK_SIZE).map(({ _id }) => _id));
  let next = read(0);
  for (let start = 0; start < rows.length; start += CHUNK_SIZE) {
    const documents = await next;
    next = read(start + CHUNK_SIZE);
    // It fails in the next round, not before.
    next.catch(() => {});
    yield documents;
  }
}

/** As two texts: an answer of a million rows would take many times as long. */
async function readAllNumberIds(owner: string, collectionName: string): Promise<NumberedRow[]> {
  const text = `SELECT json_group_array(_id) AS ids, json_group_array(${X_NUMBER_ID}) AS numbers FROM ${collectionName}`;
  const [row] = await execQuery<{ ids: string; numbers: string }>(owner, query(text));
  const numbers: number[] = JSON.parse(row!.numbers);
  return (JSON.parse(row!.ids) as string[]).map((_id, index) => ({ _id, [X_NUMBER_ID]: numbers[index]! }));
}

async function linkDocuments(collection: ClientCollection, linker: Linker, documents: StoredDocument[]): Promise<void> {
  await linker.onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(
    documents.filter((document) => !linker.canLinkAtOnce(document)),
    "find",
    "loadTinyGraph",
    {
      skipWaitForOtherWindows: true,
      allowMutateWASMGraphSetIdsToMissingOnFirstLoad: true,
      allowAllocateNumberIds: true,
    },
  );
  for (const document of documents) {
    if (collection.isStagedForDeletion(document._id)) continue;
    linker.ensureCapacityUpToNumberId(document[X_NUMBER_ID]);
    linker.upsert(document);
  }
}

function query(text: string, ...values: SqlRow[string][]): IQuery {
  return { text, values };
}
