import { type StoredDocument, X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import type { IQuery, SqlRow } from "#libs/shared/sqlite_wire.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { ALWAYS_LOADED } from "../../local_store/table_columns.ts";
import { execQuery } from "../../sqlite/databases.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { Linker } from "../linker.ts";

/** So many documents are read or linked at once. */
export const CHUNK_SIZE = 10_000;
const ALWAYS_USABLE_NUMBERS = 4_000_000;

export interface NumberedRow {
  _id: string;
  [X_NUMBER_ID]: number;
}

export async function ensureUsableNumbers(
  collection: ClientCollection,
  linker: Linker,
  rows: NumberedRow[],
): Promise<void> {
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

/** `distant`: those that may name what is not in reach, or that the graph has linked before. */
export async function linkDocuments(
  collection: ClientCollection,
  linker: Linker,
  documents: StoredDocument[],
  distant = documents,
): Promise<void> {
  await linker.onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(
    distant,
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

/** Of what was written since then. */
export async function readNumberIds(
  { owner, collectionName }: ClientCollection,
  since: number,
): Promise<NumberedRow[]> {
  const tables = indexedDbTables().of(owner);
  if (tables) return tables.readNumberIds(collectionName, since);
  const columns = `SELECT _id, ${X_NUMBER_ID} FROM ${collectionName}`;
  const rows = await execQuery<NumberedRow>(owner, query(`${columns} WHERE ${Y_LAST_LOCAL_TIME} >= ?`, since));
  if (collectionName !== "quanta") return rows;
  const always = await execQuery<NumberedRow>(owner, query(`${columns} WHERE ${ALWAYS_LOADED} = 1`));
  return [...new Map([...rows, ...always].map((row) => [row._id, row])).values()];
}

export function query(text: string, ...values: SqlRow[string][]): IQuery {
  return { text, values };
}
