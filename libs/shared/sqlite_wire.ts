/** What page, main process and SQLite server say to each other. All of it travels as JSON. */

/** What a statement can be given. Booleans travel as 0 and 1. Whole numbers arrive in SQLite as integers, others as floats. */
export type SqlValue = string | number | null;

/** One SQL statement with a value for each `?` in it, in order. */
export interface IQuery {
  text: string;
  values: SqlValue[];
}

export type QueryBatch =
  /** Statements, run one after the other. `aside`: they read so much that nobody should wait for them, and need only what is committed. */
  | { type: "usual"; values: IQuery[]; aside?: boolean }
  /** One statement, prepared once and run once for each list of values. `query.values` is not used. */
  | { type: "prepared"; query: IQuery; preparedValues: SqlValue[][] };

/** How many times the batch runs a statement. */
export function executionCount(batch: QueryBatch): number {
  return batch.type === "prepared" ? batch.preparedValues.length : batch.values.length;
}

/**
 * Makes a batch part of a transaction that spans several requests. Between its first and its last batch no other write runs.
 * A batch that fails rolls the whole transaction back, as does silence of more than a minute between two batches; every later batch of it is
 * then refused. So is a batch of a transaction that the server doesn't know (it was restarted in between), instead of committing half of it.
 */
export interface ITransactionOpts {
  /** Unique to this transaction, never used again. */
  transactionId: string;
  /** Opens the transaction. Exactly its first batch says so. */
  first?: boolean;
  /** Commits once this batch has run. The reply comes after the commit. A single batch may be first and last. */
  last?: boolean;
  /** Undoes the transaction and ends it. The queries of this batch don't run. */
  rollback?: boolean;
  /** Names who runs it, so that others can tell when nobody is left to end it. */
  owner?: string;
}

export type OpenTransaction = Pick<ITransactionOpts, "transactionId" | "owner">;

export type SqlRow = Record<string, SqlValue>;

/** The outcome of one statement. Times are in milliseconds. */
export interface IRunRes {
  /** Empty for a statement that returns no rows. */
  rows: SqlRow[];
  performance: {
    execTime: number;
    prepareTime: number;
    /** Only from engines that measure them. */
    lockWaitTime?: number;
    nativeExecTime?: number;
  };
}

export interface IExecQueriesCommand {
  type: "runQueries";
  dbName: string;
  queries: QueryBatch;
  transactionOpts?: ITransactionOpts;
  /** Names the window or worker that asks: see `NOTES_CHANGED`. */
  reader?: string;
}

export interface PaginatedQueryAdd {
  randId: string;
  query: IQuery;
}

export interface PaginatedQueriesDone {
  randId: string;
  dbName: string;
  transactionOpts?: ITransactionOpts;
  reader?: string;
}

export interface BackupRequest {
  dbName: string;
  /** Only when the last one lacks what was written until the server has opened the database. */
  onlyIfMissed?: boolean;
  /** All notes are about to be replaced: this backup has a name of its own, and stays until somebody removes it. */
  isBeforeReplacement?: boolean;
  /** Then the settings in use are the account's, which lie beside its own notes. */
  isSignedIn?: boolean;
  daysToKeepNumber?: number;
  weeksToKeepNumber?: number;
  maxDiscBackupFolderSizeInGB?: number;
}

export interface ReplaceDatabaseRequest {
  dbName: string;
  signedURL: string;
}

export interface QueryResult {
  /**
   * One entry for each statement of a usual batch. For a prepared batch, one for each list of values if the statement returns rows,
   * else none.
   */
  result: IRunRes[];
  /** `blockTime`: how long the batch waited for its turn, -1 if it didn't have to queue. */
  performance: { blockTime: number; totalTime: number };
  /** It was read while a transaction was open, and may show what that has written so far. */
  isInTransaction?: boolean;
}

export interface ErrorReply {
  status: "error";
  message: string;
}
export type QueryReply = ({ status: "success" } & QueryResult) | ErrorReply;
export type CommandReply = { status: "success" } | ErrorReply;
export type OpenTransactionsReply = { status: "success"; transactions: OpenTransaction[] } | ErrorReply;
export type DebugReply = { status: "success"; data: QueryRunnerDebugInfo } | ErrorReply;

export interface QueryJobInfo {
  /** Milliseconds since the epoch. */
  startedAt: number;
  queries: QueryBatch;
  transactionOpts?: ITransactionOpts;
  hasWriteQueries: boolean;
}

export interface FinishedQueryJobInfo extends QueryJobInfo {
  runDuration: number;
  blockDuration: number;
}

export interface RecentQueryEntry {
  startedAt: number;
  durationMs: number;
  execTimeMs?: number;
  lockWaitMs?: number;
  nativeExecMs?: number;
  text: string;
  status: "done" | "failed";
}

/** What a database's query runner is doing and did lately. Finished jobs and recent queries stand newest first. */
export interface QueryRunnerDebugInfo {
  currentlyRunningJobs: QueryJobInfo[];
  jobsList: QueryJobInfo[];
  lastRunJobs: FinishedQueryJobInfo[];
  recentQueries: RecentQueryEntry[];
}

export type SqliteServerFailure = "error" | "processDied" | "maxHeartbeatAttempts";

/** Where the SQLite server stands. After `pause` it is started anew; `exited` is final. */
export type SQLiteProcessState =
  | { type: "idle" }
  | { type: "starting" }
  | { type: "exited" }
  | { type: "pause"; after: SqliteServerFailure; details?: string }
  | { type: "started"; port: number; authToken: string; pid: number };

/** What windows are told on every change. Requests go to 127.0.0.1 with the header `Authorization: Basic <authToken>`; sockets name the token as their protocol. */
export type SqliteServerStateRecord = SQLiteProcessState & { managerId: string };

/** Tags that every later error report of the server carries. Nobody is signed in without a `userId`. */
export interface ErrorReportTags {
  userId?: string;
}

const SQLITE_BACKUP_STAGES = [
  "prepare-directory",
  "copy-database",
  "archive-database",
  "remove-uncompressed",
  "scan-legacy-folders",
  "check-legacy-folders",
  "read-legacy-folder",
  "archive-legacy-backup",
  "remove-legacy-backup",
  "retain-backups",
  "finished",
] as const;
export type SqliteBackupStage = (typeof SQLITE_BACKUP_STAGES)[number];

/** The server repeats its port, as "port-9320", until it gets this answer. */
export const PORT_RECEIVED = "port-received";
export const PORT_PREFIX = "port-";

/** Begins the failure of a query to a knowledge base whose folder was moved, or lies on a disk that is not connected. Its path follows in quotes. */
export const FOLDER_MISSING = "The folder of this knowledge base is missing: ";
/** The same when only its database is gone, or is an empty file. */
export const FILE_MISSING = "The file of this knowledge base is missing or empty: ";
export const tellsOfMissingNotes = (failure: string): boolean =>
  [FOLDER_MISSING, FILE_MISSING].some((words) => failure.includes(words));

/** Fails every query of a window or worker that has read the notes before another computer wrote to them: it has to begin anew. */
export const NOTES_CHANGED = "Another computer has written to the notes";

/** Fails every query while another copy of the application has the notes open. */
export const NOTES_IN_USE = "The notes are open in another copy of Kessaro";
/** Begins what users are told of a backup that could not be made. */
export const BACKUP_FAILED = "Database backup error: ";

/** What users are told when a backup shows that a part of the notes cannot be read. */
export const DAMAGE_FOUND =
  "A part of the file that holds your notes is damaged, perhaps by its disk. From now on, all backups of earlier days are kept.";

/**
 * Whoever makes a knowledge base on this computer leaves an empty file of this name in its folder. The server makes the
 * database of it, so that it never takes a lost database for a new one.
 */
export const NEW_DATABASE_FILE = "kessaro.db.new";

/** What the server tells the main process over their channel as JSON text, besides its port. */
export type SqliteServerMessage =
  { type: "error-toast"; message: string } | { type: "sqlite-backup-stage"; stage: SqliteBackupStage };

/** The backup stage that a message of the server announces; nothing for any other message. */
export function parseBackupStage(message: unknown): SqliteBackupStage | undefined {
  if (typeof message !== "string" || message.length > 256) return undefined;
  try {
    const parsed = JSON.parse(message);
    if (parsed?.type !== "sqlite-backup-stage") return undefined;
    return SQLITE_BACKUP_STAGES.find((stage) => stage === parsed.stage);
  } catch {
    return undefined;
  }
}
