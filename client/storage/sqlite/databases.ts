/*
 * Leads from an owner or a database name to an open database and runs statements on it. A query by
 * owner is resolved to a database name, which gives the handle kept for it, and only the first
 * call for a name connects to a backend and brings the schema up to date. The handles are the
 * state shared with the debug report. Since migrations finish before a handle is handed out, a
 * failed one rejects the query that caused the opening, before its statement is sent.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { NamedFlagMap } from "#client/runtime/values/lazy_keyed_map.ts";
import type { SqlRow } from "#libs/shared/sqlite_wire.ts";
import { getDatabaseName } from "../ids/database_name.ts";
import { assertDatabaseStoreEnabled, resolveKnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { type Migration, runMigrations } from "../local_store/migrations.ts";
import { localSchemaMigrations } from "../local_store/schema.ts";
import { runAllInTransaction } from "../local_store/transaction.ts";
import { openSQLiteDatabaseLock } from "../locks/storage_locks.ts";
import { type DatabaseConnection, databaseBackends } from "./needs.ts";
import { type Statement, toQuery } from "./sql.ts";
import { SqliteDatabase } from "./sqlite_database.ts";
import { type RetentionOptions, SqliteServerBackend } from "./sqlite_server_backend.ts";

/** What the database's backend cannot do only logs. */
export interface SqliteDatabaseHandle extends Pick<DatabaseConnection, "getDebugInfo" | "getMemUsage"> {
  db: SqliteDatabase;
  makeBackup(retention?: RetentionOptions): Promise<void>;
  loadChineseFTSTokenizer(): Promise<void>;
  replaceAndLoadDBFromURL(signedURL: string): Promise<void>;
}

/**
 * Filled only after an opening has succeeded, so a failed one is tried again by the next call. The
 * map keeps the order of insertion, on which getOpenDatabases relies.
 */
const handlesByName = new Map<string, SqliteDatabaseHandle>();
/**
 * One lock for each name: openings of the same database wait for each other, those of different
 * ones don't at this point.
 */
const openingLocksByName = new NamedFlagMap("openDatabase");

/** Opens a database with the current schema, once for this thread. */
export async function getOrCreateSQLiteDatabase(
  databaseName: string,
  callerLabel: string,
  extraMigrations: Migration[] = [],
): Promise<SqliteDatabaseHandle> {
  // Stands before the lookup of known handles, so a database that is open already is checked again
  // at each call.
  assertDatabaseStoreEnabled(databaseName, `getOrCreateSQLiteDatabase_${callerLabel}`);
  // A name of spaces only counts as missing too: " " is trimmed to "", which is falsy.
  if (!databaseName?.trim()) {
    const error = new Error("Database name is not present for getOrCreateSQLiteDatabase");
    captureException(error);
    throw error;
  }
  // The usual way once a database is open: neither a job nor the lock is needed.
  const known = handlesByName.get(databaseName);
  if (known) return known;
  // The caller decides what a failure means. As a database error it would keep the next attempt from the lock.
  const options = { errorHandling: "propagate" } as const;
  return runJob(JobCategory.DATABASE, `getOrCreateSQLiteDatabase_${databaseName}`, options, (setDebugState) =>
    openingLocksByName.get(databaseName).withLock(async () => {
      // Has to look again under the lock. If two calls both found nothing above, the first opens
      // the database while the second waits, and without this look the second would open it once
      // more and replace the handle.
      const openedMeanwhile = handlesByName.get(databaseName);
      if (openedMeanwhile) return openedMeanwhile;
      setDebugState("5 - connectingToDatabaseBackend");
      // Only the call that really opens the database has its `extraMigrations` run. Whoever comes
      // later gets the handle as it is, whatever migrations it brings.
      const handle = await open(databaseName, extraMigrations);
      handlesByName.set(databaseName, handle);
      return handle;
    }),
  );
}

/** The rows of one statement on the owner's local database. */
export async function execQuery<T = SqlRow>(owner: string, statement: Statement): Promise<T[]> {
  return (await databaseOfOwner(owner)).query<T>(statement);
}

/** For reading much: nobody else waits for it meanwhile. It sees what is committed. */
export async function readAside<T = SqlRow>(owner: string, statement: Statement): Promise<T[]> {
  // The batch holds one statement, so its rows are the first list of the answer. `T` is only
  // asserted: nothing compares the rows with it.
  const [rows] = await (await databaseOfOwner(owner)).run({ type: "usual", values: [toQuery(statement)], aside: true });
  return rows as T[];
}

/** Runs statements together on the owner's local database: all of them or none. */
export async function execQueries(owner: string, statements: readonly Statement[]): Promise<SqlRow[][]> {
  return runAllInTransaction(await databaseOfOwner(owner), statements.map(toQuery));
}

/** The open databases, in the order in which they were opened. */
export function getOpenDatabases(): ReadonlyMap<string, SqliteDatabaseHandle> {
  // This is the map itself and not a copy, so databases opened later appear in it. Only the type
  // keeps callers from changing it.
  return handlesByName;
}

/** To what runs its SQL, without any look at the database itself. */
function connectToDatabase(databaseName: string): DatabaseConnection {
  // The slot is read at each opening, so filling it later changes nothing for databases that are
  // already open.
  return databaseBackends.slot.value?.connect(databaseName) ?? new SqliteServerBackend(databaseName);
}

/**
 * Opens the database at the first use. The label "execQuery" is the same for all three ways of
 * querying by owner.
 */
async function databaseOfOwner(owner: string): Promise<SqliteDatabase> {
  return (await getOrCreateSQLiteDatabase(getDatabaseName(resolveKnowledgeBaseId(owner)), "execQuery")).db;
}

async function open(databaseName: string, extraMigrations: Migration[]): Promise<SqliteDatabaseHandle> {
  const backend = connectToDatabase(databaseName);
  const db = new SqliteDatabase(databaseName, backend);
  // The migrations of the local schema come first in the list, so extra ones can build on its
  // tables. The lock used here is one for all databases, unlike the locks by name above.
  await runMigrations(db, [...localSchemaMigrations, ...extraMigrations], {
    lockFn: (run) => openSQLiteDatabaseLock.withLock(run),
    onMigrationError: reportMigrationError,
    allowSqrt: true,
  });
  // The replacement logs and then resolves, so a caller that awaits a backup can't tell from this
  // alone that one was made.
  const isMissing = (operation: string) => async () => console.error(`${operation} not supported for such backend`);
  // The methods are taken off the backend, so they must be bound to keep their `this`;
  // debug_info.ts even destructures the handle. The last two stay undefined where the backend
  // lacks them, and callers have to check for that.
  return {
    db,
    makeBackup: backend.makeBackup?.bind(backend) ?? isMissing("Backup"),
    loadChineseFTSTokenizer: backend.loadChineseFTSTokenizer?.bind(backend) ?? isMissing("loadChineseFTSTokenizer"),
    replaceAndLoadDBFromURL: backend.replaceAndLoadDBFromURL?.bind(backend) ?? isMissing("replaceAndLoadDBFromURL"),
    getDebugInfo: backend.getDebugInfo?.bind(backend),
    getMemUsage: backend.getMemUsage?.bind(backend),
  };
}

/**
 * Only reports. The caller still gets the original error by rejection, which here becomes the
 * `cause`. Of 250 applied migrations the last 100 ids are sent, along with the count of 250.
 */
function reportMigrationError(cause: unknown, migration: Migration, appliedIds: number[]): void {
  captureException(new Error("SQLite migration failed", { cause }), {
    tags: { operation: "sqlite-migration" },
    extra: {
      migrationId: migration.id,
      migrationName: migration.name,
      appliedMigrationIds: appliedIds.slice(-100),
      appliedMigrationCount: appliedIds.length,
    },
  });
}
