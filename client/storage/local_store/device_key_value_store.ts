import { sleep } from "#client/runtime/waiting/sleep.ts";
import { BrowserStore } from "./browser_store.ts";

/** What to say of a failure in an error report. */
export interface IndexedDBFailureInfo {
  idbOperation: string;
  idbAttempts: number;
  idbOpen: boolean;
  /** It could not be opened. */
  idbFailed: boolean;
}

interface KeyValue {
  key: string;
  value: unknown;
}

/** "true" after a repair: first downloads on this device are ordinary exchanges from then on. */
export const DONT_ALLOW_BULK_INITIAL_BULK_DOWNLOAD_INDEXEDDB_KEY = "dontAllowBulkInitialBulkDownload";

const ATTEMPTS = 3;
const RETRY_MS = 1000;

const infoByError = new WeakMap<object, IndexedDBFailureInfo>();
const values = new BrowserStore<KeyValue>("keyValueStore", "keyValueStore", 2);

/** Small values for the whole device. They can be read before any knowledge base is open. */
export async function setIndexedDBKeyValue(key: string, value: unknown): Promise<void> {
  await retry("write", () => values.put({ key, value }));
}

export async function removeIndexedDBKeyValue(key: string): Promise<void> {
  await retry("delete", () => values.delete(key));
}

export async function getIndexedDBKeyValue<V = unknown>(key: string): Promise<V | null> {
  const found = await retry("read", () => values.get(key));
  return found ? (found.value as V) : null;
}

export async function getIndexedDBKeysWithPrefix(prefix: string): Promise<string[]> {
  return retry("prefix-scan", () => values.keysWithPrefix(prefix));
}

/** For after the databases of the browser were repaired or deleted. */
export function reopenKeyValueStore(): void {
  values.close();
}

export function getIndexedDBFailureInfo(error: unknown): IndexedDBFailureInfo | undefined {
  return typeof error === "object" && error !== null ? infoByError.get(error) : undefined;
}

async function retry<T>(operation: string, run: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run();
    } catch (error) {
      if (attempt === ATTEMPTS) {
        noteFailure(error, operation);
        throw error;
      }
      await sleep(RETRY_MS);
    }
  }
}

function noteFailure(error: unknown, idbOperation: string): void {
  if (typeof error !== "object" || error === null) return;
  infoByError.set(error, {
    idbOperation,
    idbAttempts: ATTEMPTS,
    idbOpen: values.isOpen,
    idbFailed: values.hasFailedToOpen,
  });
}
