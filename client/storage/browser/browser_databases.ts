/*
 * Runs SQLite query batches in a worker against database files kept in IndexedDB. The first batch
 * for a name opens the store, the file lock and the engine, and later calls reach the same runner;
 * the questions about debugging and memory open nothing and fail for a name that is not open. A
 * terminated store, a taken lock and a broken file all end in the one callback that gives up the
 * whole worker.
 */
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { QueryRunner } from "#libs/shared/query_runner.ts";
import type { IRunRes, ITransactionOpts, QueryBatch, QueryRunnerDebugInfo } from "#libs/shared/sqlite_wire.ts";
import { DatabaseFileLock } from "./file_lock.ts";
import { openDatabaseFileStore } from "./file_store.ts";
import { reportIndexedDbIoFailure } from "./io_failures.ts";
import { openWasmDatabase } from "./wasm_database.ts";

interface OpenDatabase {
  runner: QueryRunner;
  memoryUsage(): number;
}

const isBroken = (error: unknown) => /disk I\/O error|unable to open database file|CANTOPEN/.test(String(error));

/** The databases of the worker that serves a browser without a SQLite server. Each is opened at its first use. */
export class BrowserDatabases {
  private readonly databases = new PromiseMap<string, OpenDatabase>();

  /** `endWorker`: the worker cannot go on with its files. The windows start another. */
  constructor(private readonly endWorker: (reason: string) => void) {}

  async run(
    wasmUrl: string,
    name: string,
    queries: QueryBatch,
    transactionOpts?: ITransactionOpts,
  ): Promise<IRunRes[]> {
    try {
      const { runner } = await this.getOrOpen(wasmUrl, name);
      return (await runner.run(queries, transactionOpts)).result;
    } catch (error) {
      // Only errors whose text speaks of the file end the worker; a mistake in the SQL leaves it
      // running. The caller gets the error in both cases.
      if (isBroken(error)) this.endWorker(String(error));
      throw error;
    }
  }

  async debugInfo(name: string): Promise<QueryRunnerDebugInfo> {
    return (await this.getOpen(name)).runner.debugInfo();
  }

  async memoryUsage(name: string): Promise<Record<string, number>> {
    return { WebAssembly: (await this.getOpen(name)).memoryUsage() };
  }

  private async getOpen(name: string): Promise<OpenDatabase> {
    const database = this.databases.get(name);
    if (!database) throw new Error(`The database ${name} is not open`);
    return database;
  }

  private getOrOpen(wasmUrl: string, name: string): Promise<OpenDatabase> {
    return this.databases.getOrAsk(name, () => this.open(wasmUrl, name));
  }

  private async open(wasmUrl: string, name: string): Promise<OpenDatabase> {
    const store = await openDatabaseFileStore(
      name,
      () => this.endWorker("The browser has closed the database file"),
      () => this.endWorker("The database file is being deleted"),
    );
    // The database name is part of the lock name, so workers compete only for the same file. A
    // worker that waits past the time-out steals the lock, and this one hears of it here.
    const lock = new DatabaseFileLock(`sqlite-file-${name}`, () => this.endWorker("Another worker took the database"));
    const reportFailure = reportIndexedDbIoFailure((failure) =>
      console.error(`The file of ${name} failed`, JSON.stringify(failure)),
    );
    const { operations, memoryUsage } = await openWasmDatabase({ store, lock, wasmUrl, reportFailure });
    return { runner: new QueryRunner(name, operations), memoryUsage };
  }
}
