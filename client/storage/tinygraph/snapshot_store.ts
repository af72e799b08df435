/*
 * Keeps the graph's snapshots as blobs in IndexedDB, in one table with small records that have no
 * blob and only note a version. Every read and write goes through retried, which answers undefined
 * at once where there is no IndexedDB, so that callers see the same as with an empty store.
 * Storing and moving a blob also take one named lock, so that neither runs during the other.
 */
import { Dexie, type EntityTable } from "dexie";
import { withLock } from "#client/runtime/named_locks.ts";

interface BlobRecord {
  key: string;
  blob?: Blob;
  /** Of the snapshot; on a record without a blob, the highest one that this device has built. */
  version: number;
}

const ATTEMPTS = 5;
const LOCK = "storeTinyGraphLock";

/** Threads without a browser have no place for snapshots: there every start reads the documents. */
export const canStoreSnapshots = typeof indexedDB !== "undefined";
const database = new Dexie("tinygraph") as Dexie & { blobs: EntityTable<BlobRecord, "key"> };
if (canStoreSnapshots) database.version(1).stores({ blobs: "&key" });

export function readTinyGraphBlob(key: string): Promise<Required<BlobRecord> | undefined> {
  return retried("read TinyGraph", async () => {
    const record = await database.blobs.get(key);
    // A record that only notes a version has no blob and counts as no snapshot.
    return record?.blob ? (record as Required<BlobRecord>) : undefined;
  });
}

export async function storeTinyGraphBlob(key: string, blob: Blob, version: number): Promise<void> {
  await withLock(LOCK, () => retried("store TinyGraph", () => database.blobs.put({ key, blob, version })));
}

/** Does nothing when there is no blob. */
export async function moveTinyGraphBlob(from: string, to: string): Promise<void> {
  // One transaction covers the copy and the delete, so a failure between them leaves the blob
  // under its old key and the next attempt can start from there.
  const move = () =>
    database.transaction("rw", database.blobs, async () => {
      const record = await database.blobs.get(from);
      if (!record?.blob) return;
      await database.blobs.put({ ...record, key: to });
      await database.blobs.delete(from);
    });
  await withLock(LOCK, () => retried("move TinyGraph", move));
}

export async function deleteAllTinyGraphBlobs(): Promise<void> {
  await retried("delete TinyGraph", () => database.blobs.clear());
}

const highestVersionKey = (knowledgeBaseId: string) => `highestBuiltTinyGraphVersion-${knowledgeBaseId}`;

export async function readHighestBuiltVersion(knowledgeBaseId: string): Promise<number> {
  const record = await retried("read TinyGraph", () => database.blobs.get(highestVersionKey(knowledgeBaseId)));
  return record?.version ?? 0;
}

/** Only ever raised. */
export async function noteBuiltVersion(knowledgeBaseId: string, version: number): Promise<void> {
  // With 27 noted, 26 and 27 both end here. Without a record the highest counts as 0, so version 1
  // is written.
  if (version <= (await readHighestBuiltVersion(knowledgeBaseId))) return;
  await retried("store TinyGraph", () => database.blobs.put({ key: highestVersionKey(knowledgeBaseId), version }));
}

/** Browsers fail now and then when they prepare large blobs. */
async function retried<T>(operation: string, run: () => Promise<T>): Promise<T | undefined> {
  if (!canStoreSnapshots) return undefined;
  let last: unknown;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      return await run();
    } catch (error) {
      console.warn(`${operation}, attempt ${attempt}`, error);
      last = error;
    }
  }
  // Reached after the fifth failure. The attempts follow each other without a pause, and only the
  // last error's message goes on to the caller.
  const message = last instanceof Error ? last.message : "Unknown error";
  throw new Error(`Failed to retry ${operation} ${ATTEMPTS} times ${message}`);
}
