import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import {
  type BackupRequest,
  type CommandReply,
  type DebugReply,
  type ErrorReply,
  type IExecQueriesCommand,
  type IQuery,
  type ITransactionOpts,
  NOTES_CHANGED,
  type OpenTransactionsReply,
  type PaginatedQueriesDone,
  type PaginatedQueryAdd,
  type QueryBatch,
  type QueryReply,
  type QueryResult,
  type QueryRunnerDebugInfo,
  type SqlRow,
} from "#libs/shared/sqlite_wire.ts";
import { generateId } from "../ids/document_id.ts";
import { setDatabaseError } from "../jobs/database_error.ts";
import { clientId, ownLockName } from "../locks/client_id.ts";
import { surroundings } from "../locks/needs.ts";
import { isWorker } from "../locks/storage_mode.ts";
import { QuerySocket } from "./query_socket.ts";
import { type SqliteServerAddress, whenSqliteServerStarted } from "./server_state.ts";

/** About how many characters one request may have; the engine's longest text is some 500 million. */
const LONGEST_REQUEST = 50_000_000;
export const RETRY_MS = 100;
const LONGEST_OPENING_MS = 300;
/** The main process needs some seconds to notice that the server is gone and to start another. */
export const LONGEST_RETRYING_MS = 60_000;
/** A batch that waits for this long may stand behind a transaction that nobody will end. */
const SUSPICIOUS_WAIT_MS = 1000;

/**
 * The browser keeps six connections to the server for all windows and workers, and each request that waits behind an open
 * transaction holds one. What leads to the end of that transaction must not need a seventh: requests without credentials have
 * connections of their own.
 */
const OVERTAKING: RequestInit = { credentials: "omit" };

export type RetentionOptions = Omit<BackupRequest, "dbName">;

/** Runs SQL on one database of the SQLite server. What only reads goes through a socket, everything else in single requests. */
export class SqliteServerBackend {
  private readonly isLookingForOrphans = new SimpleFlag("isLookingForOrphans");

  private firstLook?: Promise<unknown>;
  private hasLooked = false;

  constructor(private readonly dbName: string) {}

  /** The rows of each statement. */
  async run(queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<SqlRow[][]> {
    // Only a thread that holds its own lock can be known to have ended.
    const owner = clientId && ownLockName;
    const look = () => void this.isLookingForOrphans.runIfNotTrue(() => this.endOrphanedTransactions()).catch(() => {});
    const watch = setInterval(look, SUSPICIOUS_WAIT_MS);
    const run = () => this.runBatch(queries, transactionOpts && { ...transactionOpts, owner });
    const { hasLooked } = this;
    try {
      const reply = await run();
      if (hasLooked || !reply.isInTransaction) return rowsOf(reply);
      // A worker would take for stored, or for removed, what the one before it has left half done, and not write it again, although it
      // is about to be undone. A window would show it.
      this.firstLook ??= this.endOrphanedTransactions().catch(() => {});
      await this.firstLook;
      this.hasLooked = true;
      return rowsOf(await run());
    } catch (error) {
      if (!(error as Error).message.includes(NOTES_CHANGED)) throw error;
      // What this thread has in memory is old. It ends, and the next one gets what is not stored yet.
      if (!isWorker) surroundings().reloadPage(NOTES_CHANGED, { force: true });
      setDatabaseError(NOTES_CHANGED, this.dbName);
      return new Promise(() => {});
    } finally {
      clearInterval(watch);
    }
  }

  /** Those of windows and workers that have crashed. The server by itself gives each a minute, in which nobody can write. */
  private async endOrphanedTransactions(): Promise<void> {
    const path = `/open_transactions?dbName=${encodeURIComponent(this.dbName)}`;
    const { transactions } = await this.request<OpenTransactionsReply>(path, OVERTAKING, false);
    for (const { transactionId, owner } of transactions) {
      if (!owner || (await navigator.locks.query()).held?.some(({ name }) => name === owner)) continue;
      await this.runBatch({ type: "usual", values: [] }, { transactionId, rollback: true });
    }
  }

  private async runBatch(queries: QueryBatch, transactionOpts?: ITransactionOpts): Promise<QueryResult> {
    const { dbName } = this;
    const command: IExecQueriesCommand = { type: "runQueries", dbName, queries, transactionOpts, reader: ownLockName };
    const mayRepeat = !transactionOpts && isReading(queries);
    // The heavy worker has time. Reading faster, it would take the server from the windows, where somebody waits.
    const isUrgent = !isWorker || (queries.type === "usual" && queries.aside);
    const read = mayRepeat && isUrgent ? await readThroughSocket(command) : undefined;
    if (read) return succeeded(read);
    // The end of a transaction that was given up has to arrive.
    const isRepeated = mayRepeat || transactionOpts?.rollback === true;
    return isTooLong(queries)
      ? this.runInPieces(queries.values, transactionOpts)
      : this.request<QueryReply>("/queries", postOf(command, transactionOpts), isRepeated);
  }

  async makeBackup(retention: RetentionOptions = {}): Promise<void> {
    await this.post<CommandReply>("/backups", { dbName: this.dbName, ...retention });
  }

  async loadChineseFTSTokenizer(): Promise<void> {
    await this.post<CommandReply>("/load_chinese_fts_tokenizer", { dbName: this.dbName });
  }

  async replaceAndLoadDBFromURL(signedURL: string): Promise<void> {
    await this.post<CommandReply>("/replace_database_from_url", { dbName: this.dbName, signedURL });
  }

  async getDebugInfo(): Promise<QueryRunnerDebugInfo> {
    const reply = await this.request<DebugReply>(`/debug?dbName=${encodeURIComponent(this.dbName)}`, {}, true);
    return reply.data;
  }

  private async runInPieces(queries: readonly IQuery[], transactionOpts?: ITransactionOpts) {
    const randId = generateId();
    for (const query of queries) {
      await this.request(
        "/paginated_usual_queries_add",
        postOf({ query, randId } satisfies PaginatedQueryAdd, transactionOpts),
        false,
      );
    }
    const done: PaginatedQueriesDone = { randId, dbName: this.dbName, transactionOpts, reader: ownLockName };
    return this.request<QueryReply>("/paginated_usual_queries_done", postOf(done, transactionOpts), false);
  }

  private post<R>(path: string, body: unknown) {
    return this.request<R>(path, postOf(body), false);
  }

  /**
   * Waits while the server is being started. After a lost connection only what may be repeated is sent again: nobody knows
   * whether the server still ran the rest.
   */
  private async request<R>(path: string, options: RequestInit, mayRepeat: boolean): Promise<Exclude<R, ErrorReply>> {
    const giveUpAt = performance.now() + LONGEST_RETRYING_MS;
    for (;;) {
      const address = await whenSqliteServerStarted();
      try {
        return await send<R>(address, path, options);
      } catch (error) {
        if (!(error instanceof LostConnection) || !mayRepeat || performance.now() > giveUpAt) throw error;
        await sleep(RETRY_MS);
      }
    }
  }
}

/** Nobody knows whether the server has run the request. */
export class LostConnection extends Error {}

let socket: QuerySocket | undefined;

/** Answers nothing where no socket opens, and when it closes before the reply: a single request knows how to wait then. */
async function readThroughSocket(command: IExecQueriesCommand): Promise<QueryReply | undefined> {
  const address = await whenSqliteServerStarted();
  if (!socket?.leadsTo(address)) {
    socket?.close();
    socket = new QuerySocket(address);
  }
  // At the start, it is there sooner than the first single request would be answered.
  if (!socket.isOpen) await orAfter(LONGEST_OPENING_MS, socket.isReady);
  return socket.isOpen ? socket.ask(command).catch(() => undefined) : undefined;
}

function succeeded(reply: QueryReply): QueryResult {
  if (reply.status === "error") throw new Error(reply.message);
  return reply;
}

const rowsOf = ({ result }: QueryResult): SqlRow[][] => result.map(({ rows }) => rows);

async function send<R>({ port, authToken }: SqliteServerAddress, path: string, options: RequestInit) {
  let status: number;
  let text: string;
  try {
    const headers = { "Content-Type": "application/json", Authorization: `Basic ${authToken}` };
    const response = await fetch(`http://127.0.0.1:${port}${path}`, { credentials: "include", ...options, headers });
    status = response.status;
    text = await response.text();
  } catch (error) {
    throw new LostConnection("The connection to the SQLite server was lost", { cause: error });
  }
  // Our server knows the token: since it ended, another program has taken its port.
  if (status === 401) throw new LostConnection("Another program answers in place of the SQLite server");
  const reply = text.startsWith("{") ? JSON.parse(text) : undefined;
  if (reply?.status === "error") throw new Error(reply.message);
  if (status !== 200) throw new Error(`The SQLite server answered ${path} with the status ${status}`);
  return reply as Exclude<R, ErrorReply>;
}

function postOf(body: unknown, transaction?: ITransactionOpts): RequestInit {
  return { method: "POST", body: JSON.stringify(body), ...(transaction && !transaction.first && OVERTAKING) };
}

export function isReading(queries: QueryBatch): boolean {
  const texts = queries.type === "usual" ? queries.values.map((query) => query.text) : [queries.query.text];
  return texts.every((text) => /^\s*SELECT\b/i.test(text));
}

function isTooLong(queries: QueryBatch): queries is Extract<QueryBatch, { type: "usual" }> {
  if (queries.type !== "usual" || queries.values.length < 2) return false;
  let length = 0;
  for (const { text, values } of queries.values) {
    length += text.length;
    for (const value of values) length += typeof value === "string" ? value.length : 8;
    if (length > LONGEST_REQUEST) return true;
  }
  return false;
}
