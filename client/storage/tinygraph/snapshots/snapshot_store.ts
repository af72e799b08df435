import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { BrowserStore } from "../../local_store/browser_store.ts";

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
const blobs = new BrowserStore<BlobRecord>("tinygraph", "blobs", 1);

export function readTinyGraphBlob(key: string): Promise<Required<BlobRecord> | undefined> {
  return retried("read TinyGraph", async () => {
    const record = await blobs.get(key);
    return record?.blob ? (record as Required<BlobRecord>) : undefined;
  });
}

export async function storeTinyGraphBlob(key: string, blob: Blob, version: number): Promise<void> {
  await withLock(LOCK, () => retried("store TinyGraph", () => blobs.put({ key, blob, version })));
}

/** Does nothing when there is no blob. */
export async function moveTinyGraphBlob(from: string, to: string): Promise<void> {
  const move = () => blobs.move(from, to, (record) => record.blob !== undefined);
  await withLock(LOCK, () => retried("move TinyGraph", move));
}

export async function deleteAllTinyGraphBlobs(): Promise<void> {
  await retried("delete TinyGraph", () => blobs.clear());
}

const highestVersionKey = (knowledgeBaseId: string) => `highestBuiltTinyGraphVersion-${knowledgeBaseId}`;

export async function readHighestBuiltVersion(knowledgeBaseId: string): Promise<number> {
  const record = await retried("read TinyGraph", () => blobs.get(highestVersionKey(knowledgeBaseId)));
  return record?.version ?? 0;
}

/** Only ever raised. */
export async function noteBuiltVersion(knowledgeBaseId: string, version: number): Promise<void> {
  if (version <= (await readHighestBuiltVersion(knowledgeBaseId))) return;
  await retried("store TinyGraph", () => blobs.put({ key: highestVersionKey(knowledgeBaseId), version }));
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
  const message = last instanceof Error ? last.message : "Unknown error";
  throw new Error(`Failed to retry ${operation} ${ATTEMPTS} times ${message}`);
}
