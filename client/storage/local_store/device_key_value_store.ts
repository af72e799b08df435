import { Dexie, type EntityTable } from "dexie";
import { sleep } from "#client/runtime/sleep.ts";

/** What to say of a failure in an error report. */
export interface IndexedDBFailureInfo {
  idbOperation: string;
  idbAttempts: number;
  idbOpen: boolean;
  idbFailed: boolean;
}

interface KeyValue {
  key: string;
  value: unknown;
}

type Values = EntityTable<KeyValue, "key">;

const ATTEMPTS = 3;
const RETRY_MS = 1000;

const infoByError = new WeakMap<object, IndexedDBFailureInfo>();
const database = new Dexie("keyValueStore") as Dexie & { keyValueStore: Values };
database.version(2).stores({ keyValueStore: "&key" });

/** Small values for the whole device. They can be read before any knowledge base is open. */
export async function setIndexedDBKeyValue(key: string, value: unknown): Promise<void> {
  await retry("write", (values) => values.put({ key, value }));
}

export async function removeIndexedDBKeyValue(key: string): Promise<void> {
  await retry("delete", (values) => values.delete(key));
}

export async function getIndexedDBKeyValue<V = unknown>(key: string): Promise<V | null> {
  const found = await retry("read", (values) => values.get(key));
  return found ? (found.value as V) : null;
}

export async function getIndexedDBKeysWithPrefix(prefix: string): Promise<string[]> {
  return retry("prefix-scan", (values) => values.where("key").startsWith(prefix).primaryKeys());
}

/** For after the databases of the browser were repaired or deleted. */
export async function reopenKeyValueStore(): Promise<void> {
  try {
    database.close();
  } catch (error) {
    console.error("Error closing key value store database", error);
  }
  await database.open();
}

export function getIndexedDBFailureInfo(error: unknown): IndexedDBFailureInfo | undefined {
  return typeof error === "object" && error !== null ? infoByError.get(error) : undefined;
}

async function retry<T>(operation: string, run: (values: Values) => PromiseLike<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run(database.keyValueStore);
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
  const [idbOpen, idbFailed] = [database.isOpen(), database.hasFailed()];
  infoByError.set(error, { idbOperation, idbAttempts: ATTEMPTS, idbOpen, idbFailed });
}
