import { type StoredDocument, X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import type { ClientDatabaseStore } from "../../local_store/client_database_store.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import { graphMigration } from "../../needs.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { Linker } from "../linker.ts";
import { CHUNK_SIZE, ensureUsableNumbers, linkDocuments, type NumberedRow, readNumberIds } from "./numbered_rows.ts";

/** From 0 to 1, for this collection alone. */
export type ReportProgress = (progress: number) => void;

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
    const since = rebuildNumberIds ? 0 : linker.getLastFlushedTime();
    if (since > 0) return linkChanged(collection, linker, since, reportProgress);
    // Most windows never do this.
    const { linkAll } = await import("./first_graph_loading.ts");
    await linkAll(collection, linker, rebuildNumberIds, reportProgress);
    return !rebuildNumberIds;
  });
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
  const { readAllNumberIds } = await import("./all_number_ids.ts");
  const stored = (await Promise.all(await readAllNumberIds(collection))).flat();
  linker.removeAllBut(new Set(stored.map((row) => row[X_NUMBER_ID])));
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
