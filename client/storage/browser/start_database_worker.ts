import { setUpConsole } from "#client/diagnostics/console.ts";
import type { ITransactionOpts, QueryBatch } from "#libs/shared/sqlite_wire.ts";
import { findClientIdFlag, ownLockName } from "../locks/client_id.ts";
import { DedicatedWorkerLinker } from "../worker/link/dedicated_worker_linker.ts";
import { Gigalink, type LinkerRef } from "../worker/link/gigalink.ts";
import { DATABASE_WORKER_NAME } from "../worker/link/linker_messages.ts";
import { SharedWorkerLinker } from "../worker/link/shared_worker_linker.ts";
import { BrowserDatabases } from "./browser_databases.ts";

/** How long whoever waits gets to hear of the failure that ends the worker. */
const FAREWELL_MS = 50;

const databases = new BrowserDatabases((reason) => {
  console.error("The database worker ends", reason);
  setTimeout(() => globalThis.close(), FAREWELL_MS);
});

/** What windows and the heavy worker ask of the database worker. */
const commands = {
  /** Answers the lock that this worker holds for its whole life: who gets it knows that the worker is gone. */
  async initialize(_caller: LinkerRef): Promise<string> {
    await findClientIdFlag.waitUntilTrue();
    return ownLockName;
  },
  runQueries: (
    _caller: LinkerRef,
    wasmUrl: string,
    name: string,
    queries: QueryBatch,
    transactionOpts?: ITransactionOpts,
  ) => databases.run(wasmUrl, name, queries, transactionOpts),
  debugInfo: (_caller: LinkerRef, name: string) => databases.debugInfo(name),
  memoryUsage: (_caller: LinkerRef, name: string) => databases.memoryUsage(name),
};
export type DatabaseWorkerCommands = typeof commands;

/** Called by the worker's entry in its first task. */
export function startDatabaseWorker(): void {
  setUpConsole();
  const Linker = "onconnect" in globalThis ? SharedWorkerLinker : DedicatedWorkerLinker;
  new Gigalink(commands, new Linker(DATABASE_WORKER_NAME));
}
