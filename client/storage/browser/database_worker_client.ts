/*
 * Gives windows and the heavy worker a SQL backend whose queries run in the database worker. A
 * backend holds only its database name; all backends of a thread share one link, made at the first
 * call and kept in the module's state. A window starts the worker itself, while the heavy worker
 * asks a window for a port and relays messages through it. A window has to hand in the addresses
 * before its first query, because starting the worker reads them.
 */
import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { provide } from "#libs/shared/service.ts";
import type { IRunRes, ITransactionOpts, QueryBatch, SqlRow } from "#libs/shared/sqlite_wire.ts";
import { setDatabaseError } from "../jobs/database_error.ts";
import { hasSharedWorkers, isWorker } from "../locks/storage_mode.ts";
import { databaseBackends } from "../sqlite/needs.ts";
import { isReading } from "../sqlite/sqlite_server_backend.ts";
import { DedicatedWorkerClientLinker } from "../worker/link/dedicated_worker_client_linker.ts";
import { Gigalink } from "../worker/link/gigalink.ts";
import { DATABASE_WORKER_NAME } from "../worker/link/linker_messages.ts";
import {
  type ClientLinkerOptions,
  SharedWorkerClientLinker,
  type WorkerConnection,
  WorkerGoneError,
} from "../worker/link/shared_worker_client_linker.ts";
import { reportWorkerError } from "../worker/link/worker_error_report.ts";
import { callWindowFunction } from "../worker/window_calls.ts";
import { registerWindowFunctions } from "../worker/window_functions.ts";
import type { DatabaseWorkerCommands } from "./start_database_worker.ts";

const WINDOW_ROUTE = "databaseWorker";
const DOWNLOAD_LOCK = "download-initial-sql-kb-lock";

/** Where the built worker and the engine lie. */
export interface DatabaseWorkerAddresses {
  workerUrl: string;
  wasmUrl: string;
}

export interface CrazyDBWorkerState {
  link: Gigalink<DatabaseWorkerCommands>;
  wasmUrl: string;
}

let addresses: DatabaseWorkerAddresses | undefined;
let workerState: CrazyDBWorkerState | undefined;
const linkLock = new WaitableFlag("databaseWorkerLink");

/** For a build without a SQLite server: called by each window before its storage starts. */
export function runDatabasesInBrowser(builtAddresses: DatabaseWorkerAddresses): void {
  addresses = builtAddresses;
  // Only windows can start a shared worker: the heavy worker gets its way there from one of them.
  registerWindowFunctions(WINDOW_ROUTE, {
    connect() {
      const { port } = startCrazyWorker(SharedWorker);
      return Gigalink.transfer({ port, wasmUrl: builtAddresses.wasmUrl }, [port]);
    },
  });
  provideBackend();
}

/** The same for the heavy worker. */
export function reachDatabasesThroughWindows(): void {
  provideBackend();
}

/** The link of this thread to the database worker, made at the first call. */
function getCrazyDBWorkerState(): Promise<CrazyDBWorkerState> {
  return linkLock.withLock(async () => {
    // Two locks: linkLock orders the calls of this thread, the browser's lock the threads of the
    // origin, which connect one at a time. A failed connect leaves workerState unset, so the next
    // call tries again.
    workerState ??= await navigator.locks.request(DOWNLOAD_LOCK, connect);
    return workerState;
  });
}

function startCrazyWorker<W>(Kind: new (address: string, options: WorkerOptions) => W): W {
  // Windows that pass the same address and name to SharedWorker reach one worker; a window with
  // another name would start a second one beside it.
  return new Kind(addresses!.workerUrl, { type: "module", name: "db_worker_1" });
}

async function connect(): Promise<CrazyDBWorkerState> {
  let { wasmUrl } = addresses ?? { wasmUrl: "" };
  const start = isWorker
    ? relayedPort((answer) => {
        wasmUrl = answer.wasmUrl;
      })
    : () => startCrazyWorker(SharedWorker);
  const options: ClientLinkerOptions = {
    // Whoever asks the worker hears that it does not answer.
    onConnected: () => void followWorker().catch(() => {}),
    onLog: (entry) => void reportWorkerError(DATABASE_WORKER_NAME, entry),
    onError(text) {
      addInMemoryLog("recent_worker_errors", text, { source: "worker_linker", workerName: DATABASE_WORKER_NAME });
      if (text.includes("FILE_ERROR_NO_SPACE")) setDatabaseError(text);
    },
  };
  const linker =
    isWorker || hasSharedWorkers
      ? new SharedWorkerClientLinker(DATABASE_WORKER_NAME, start, options)
      : new DedicatedWorkerClientLinker(DATABASE_WORKER_NAME, () => startCrazyWorker(Worker), options);
  const link = new Gigalink<DatabaseWorkerCommands>({}, linker);

  async function followWorker(): Promise<void> {
    const lifeLock = await link.send.initialize();
    // Granted once nobody holds the lock exclusively any more, which is taken as the end of the
    // worker. Shared mode lets all waiting threads through together.
    await navigator.locks.request(lifeLock, { mode: "shared" }, () => {});
    linker.restart("The worker ended");
  }

  // Its answer has brought the address of the engine.
  await link.send.initialize();
  return { link, wasmUrl };
}

/** In the heavy worker: a port at once, and behind it the one that a window gets from the database worker. */
function relayedPort(onAnswer: (answer: { wasmUrl: string }) => void): () => WorkerConnection {
  return () => {
    // Messages posted to port1 before the window answers wait in port2, since a port delivers
    // nothing until its onmessage is set in join.
    const { port1, port2 } = new MessageChannel();
    void callWindowFunction<{ port?: MessagePort; wasmUrl: string }>(WINDOW_ROUTE, "connect", [], {
      retryIfRefDisconnected: true,
    })
      .then((answer) => {
        if (!answer.port) throw new Error("port not defined");
        // Before join, so that the address is set when the first answer of the worker can come
        // through.
        onAnswer(answer);
        join(port2, answer.port);
      })
      .catch((error) => console.warn("No way to the database worker yet", error));
    // Errors of the worker are not passed on over this connection: listeners are ignored.
    return { port: port1, addEventListener() {} };
  };
}

function join(one: MessagePort, other: MessagePort): void {
  // Only the data is passed on, without a transfer list: buffers are copied here, and a message
  // port inside the data would make postMessage throw.
  one.onmessage = ({ data }) => other.postMessage(data);
  other.onmessage = ({ data }) => one.postMessage(data);
}

function provideBackend(): void {
  provide(databaseBackends, { connect: (databaseName) => new DatabaseWorkerBackend(databaseName) });
}

const RETRY_MS = 100;

class DatabaseWorkerBackend {
  constructor(private readonly databaseName: string) {}

  async run(queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]> {
    // A batch with transaction options is never repeated, even when it only reads.
    const mayRepeat = !transactionOpts && isReading(queries);
    for (;;) {
      const { link, wasmUrl } = await getCrazyDBWorkerState();
      try {
        const results: IRunRes[] = await link.send.runQueries(wasmUrl, this.databaseName, queries, transactionOpts);
        return results.map(({ rows }) => rows);
      } catch (error) {
        // Nobody knows whether the worker has still written.
        if (!(error instanceof WorkerGoneError) || !mayRepeat) throw error;
        // The repeats have no upper limit; each asks for the link again.
        await sleep(RETRY_MS);
      }
    }
  }

  async getDebugInfo() {
    return (await getCrazyDBWorkerState()).link.send.debugInfo(this.databaseName);
  }

  async getMemUsage() {
    return (await getCrazyDBWorkerState()).link.send.memoryUsage(this.databaseName);
  }
}
