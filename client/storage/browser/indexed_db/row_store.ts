import type { SqlRow } from "#libs/shared/sqlite_wire.ts";
import { handleDatabaseConnectionClosed } from "../../jobs/closed_connection.ts";
import { valueColumnsOf } from "../../local_store/table_columns.ts";
import { resultOf } from "../request_result.ts";

/** A row as SQLite would hold it, with the name of its table. */
export type Row = SqlRow & { table: string; _id: string };

/** Each has an index by table, value and id. A row with null in it is not listed there. */
export const indexedColumns = valueColumnsOf("quanta");

const ROWS = "rows";
const VERSION = 1;

/**
 * One IndexedDB database with the rows of all tables in one object store, by table and id. A store for each table would need a
 * new version, and all other windows closed, whenever a collection is added.
 */
export class RowStore {
  private opening?: Promise<IDBDatabase>;

  constructor(private readonly databaseName: string) {}

  /** The results of requests that see one state of the database. */
  async read<T>(ask: (rows: IDBObjectStore) => IDBRequest<T>[]): Promise<T[]> {
    return (await this.run("readonly", ask)).map(({ result }) => result);
  }

  /** All of it or nothing. Resolves when it is on disk. */
  async write(act: (rows: IDBObjectStore) => void): Promise<void> {
    await this.run("readwrite", act);
  }

  async delete(): Promise<void> {
    (await this.opening)?.close();
    await resultOf(indexedDB.deleteDatabase(this.databaseName));
  }

  private async run<T>(mode: IDBTransactionMode, act: (rows: IDBObjectStore) => T): Promise<T> {
    const transaction = (await this.open()).transaction(ROWS, mode, { durability: "strict" });
    return new Promise((resolve, reject) => {
      transaction.onabort = () => reject(transaction.error ?? new Error(`${this.databaseName}: given up`));
      try {
        const result = act(transaction.objectStore(ROWS));
        transaction.oncomplete = () => resolve(result);
      } catch (error) {
        reject(error);
        // What was asked for until then would be committed.
        transaction.abort();
      }
    });
  }

  private open(): Promise<IDBDatabase> {
    this.opening ??= this.connect();
    return this.opening;
  }

  private async connect(): Promise<IDBDatabase> {
    if (typeof indexedDB === "undefined") {
      throw new Error(
        "Your browser does not support IndexedDB, so Kessaro will be unable to load. Are you in a private browsing mode?",
      );
    }
    const request = indexedDB.open(this.databaseName, VERSION);
    request.onupgradeneeded = () => {
      const rows = request.result.createObjectStore(ROWS, { keyPath: ["table", "_id"] });
      for (const { name } of indexedColumns) rows.createIndex(name, ["table", name, "_id"]);
    };
    const database = await resultOf(request);
    database.onversionchange = () => {
      database.close();
      handleDatabaseConnectionClosed({ fileName: this.databaseName, reason: "blocked" });
    };
    return database;
  }
}

/** The keys that begin with these values, from the one after `after` on. A list sorts after every text and number. */
export function keysBelow(prefix: IDBValidKey[], after?: string): IDBKeyRange {
  return IDBKeyRange.bound(after === undefined ? prefix : [...prefix, after], [...prefix, []], true);
}

/** Changes a row inside a transaction, or makes it. Nothing is written when `change` answers nothing. */
export function changeRow(rows: IDBObjectStore, key: IDBValidKey, change: (row?: Row) => Row | undefined): void {
  const reading = rows.get(key);
  reading.onsuccess = () => {
    const row = change(reading.result);
    if (row) rows.put(row);
  };
}
