import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { addInMemoryLog, makeLogEntry, sortLogEntries } from "./in_memory_log.ts";
import { getLogCapacityPerNamespace, type LogEntry } from "./log_ring.ts";

/** The logs that features write. */
export const PersistedLogs = { addPersistedLog, flushPersistedLogs, addInMemoryLog };

const FLUSH_DELAY_MS = 1000;
const unwritten: LogEntry[] = [];
const flushTimer = new NamedTimer("flushPersistedLogs", () => void flushPersistedLogs(), FLUSH_DELAY_MS);

/** Remembers it over reloads, for all windows and workers together. */
export function addPersistedLog(namespace: string, message: string, data?: unknown): void {
  unwritten.push(makeLogEntry(namespace, message, data));
  flushTimer.startIfNotRunning();
}

/** Never fails: a log that cannot be written must not disturb what it tells of. */
async function flushPersistedLogs(): Promise<void> {
  flushTimer.cancel();
  const entries = unwritten.splice(0);
  if (entries.length === 0) return;
  await withEntries("readwrite", (store) => {
    for (const entry of entries) store.add(entry);
    for (const namespace of new Set(entries.map((entry) => entry.namespace))) dropOldest(store, namespace);
  });
}

/** By namespace, oldest first. */
export async function getAllPersistedLogs(): Promise<LogEntry[]> {
  await flushPersistedLogs();
  const request = await withEntries("readonly", (store) => store.getAll() as IDBRequest<LogEntry[]>);
  return sortLogEntries(request?.result ?? []);
}

/** Keys count up, so the lowest ones of a namespace are its oldest entries. */
function dropOldest(store: IDBObjectStore, namespace: string): void {
  const keys = store.index("namespace").getAllKeys(namespace);
  keys.onsuccess = () => {
    for (const key of keys.result.slice(0, -getLogCapacityPerNamespace())) store.delete(key);
  };
}

let database: Promise<IDBDatabase> | undefined;

/** Answers when the transaction has ended, nothing when there is no such database here or it refuses. */
async function withEntries<T>(mode: IDBTransactionMode, use: (store: IDBObjectStore) => T): Promise<T | undefined> {
  if (typeof indexedDB === "undefined") return undefined;
  try {
    database ??= openDatabase();
    const transaction = (await database).transaction("entries", mode);
    const result = use(transaction.objectStore("entries"));
    await new Promise((resolve, reject) => {
      transaction.oncomplete = resolve;
      transaction.onabort = () => reject(transaction.error);
    });
    return result;
  } catch {
    database = undefined;
    return undefined;
  }
}

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open("persistedLogs", 1);
    request.onupgradeneeded = () => {
      request.result.createObjectStore("entries", { autoIncrement: true }).createIndex("namespace", "namespace");
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
