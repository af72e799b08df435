import type { ClientCollection } from "../documents/client_collection.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { getWindowSyncModules } from "./window_sync_module.ts";

/** Counts the writes of the heavy worker. It begins with the time, so that each worker goes on above the one before. */
let workerWriteBatchCounter = Date.now();

export function getWorkerWriteBatchCounter(): number {
  return workerWriteBatchCounter;
}

/** In the heavy worker: tells all windows what they have not heard of, of the given collections or of all. */
export function broadcastMergedChanges(collections: Iterable<ClientCollection> = allCollections()): void {
  workerWriteBatchCounter++;
  for (const collection of collections) {
    // What an import writes may still be undone, or was. Its end tells the rest.
    const { isImporting, hasFailedImport } = collection.database;
    if (isImporting || hasFailedImport) continue;
    const merged = collection.takeMergedChanges();
    if (merged) collection.windowSyncModule.send({ workerWriteBatchCounter, merged });
  }
}

/**
 * In the heavy worker: makes sure that a window can tell when all writes so far have reached it. Messages of different
 * channels may overtake each other, so each channel gets one of its own. Answers the keys that will hear of it.
 */
export function announceWorkerWrites(keys: string[]): { workerWriteBatchCounter: number; keys: string[] } {
  const modules = getWindowSyncModules();
  const known = keys.filter((key) => modules.has(key));
  for (const key of known) modules.get(key)!.send({ workerWriteBatchCounter });
  return { workerWriteBatchCounter, keys: known };
}

export function* allCollections(): Generator<ClientCollection> {
  for (const database of getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()) yield* database.collections;
}
