import * as SQLite from "@journeyapps/wa-sqlite";
import createModule from "@journeyapps/wa-sqlite/dist/wa-sqlite-async.mjs";
import { SQLITE_ROW } from "@journeyapps/wa-sqlite/src/sqlite-constants.js";
import type { NativeOperations } from "#libs/shared/query_runner.ts";
import type { IQuery, SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { BLOCK_SIZE, BlockFile } from "./block_file.ts";
import { BlockVfs } from "./block_vfs.ts";
import type { DatabaseFileLock } from "./file_lock.ts";

/**
 * Upper limit of compiled statements per connection. Each holds engine memory until it is
 * finalized.
 */
const KEPT_STATEMENTS = 100;

export interface WasmDatabaseOptions {
  store: IDBDatabase;
  lock: DatabaseFileLock;
  /** Where the engine's file lies. */
  wasmUrl: string;
  reportFailure(operation: string, error: unknown, resultCode?: number): void;
}

export interface WasmDatabase {
  operations: NativeOperations;
  /** In bytes. */
  memoryUsage(): number;
}

/**
 * Opens a database with an engine of its own: while one waits for the browser's store, it can do nothing else. Nothing of a
 * transaction is stored before its end, so that the journal can stay in memory.
 */
export async function openWasmDatabase({
  store,
  lock,
  wasmUrl,
  reportFailure,
}: WasmDatabaseOptions): Promise<WasmDatabase> {
  const module = await createModule({ locateFile: () => wasmUrl });
  const engine = SQLite.Factory(module);
  const vfs = new BlockVfs(module, new BlockFile(store), lock, reportFailure);
  // Has to come before opening: `true` makes this the default file system, and `open_v2` below
  // names none.
  engine.vfs_register(vfs, true);
  const database = await engine.open_v2("database");
  // Run one after the other, before any query. The page size comes first, as it only takes effect
  // while the database is still empty; being equal to the block size, it lets a page fill exactly
  // one block. A negative cache size counts KiB instead of pages, so -64000 allows about 64 MB.
  for (const pragma of [
    `page_size = ${BLOCK_SIZE}`,
    "journal_mode = MEMORY",
    "temp_store = MEMORY",
    "synchronous = NORMAL",
    "cache_size = -64000",
  ])
    await engine.exec(database, `PRAGMA ${pragma}`);
  return {
    operations: nativeOperations(engine, database, vfs),
    // Looks the array up at each call, because the engine's memory gets a new one when it grows.
    // The length is all memory that the engine has claimed, used or not.
    memoryUsage: () => (module as { HEAPU8: Uint8Array }).HEAPU8.length,
  };
}

function nativeOperations(engine: SQLiteAPI, database: number, vfs: BlockVfs): NativeOperations {
  // A `Map` keeps the order of insertion, which serves here as the order of last use: the first
  // entry is the one unused for longest.
  const statementsByText = new Map<string, number>();

  async function prepare(text: string): Promise<{ statement: number; prepareTime: number }> {
    const startedAt = performance.now();
    const statement = statementsByText.get(text) ?? (await compile(text));
    // Taking the text out and putting it back moves it to the end. Setting alone would leave a
    // known text at its old place, and a statement in constant use could be the next to go.
    statementsByText.delete(text);
    statementsByText.set(text, statement);
    // The 101st text pushes out the first entry. That is never the statement about to be returned,
    // which has just been put last.
    if (statementsByText.size > KEPT_STATEMENTS) {
      const [longestUnused, unused] = statementsByText.entries().next().value!;
      statementsByText.delete(longestUnused);
      await engine.finalize(unused);
    }
    return { statement, prepareTime: performance.now() - startedAt };
  }

  async function compile(text: string): Promise<number> {
    // `unscoped` keeps the statement alive after the loop is left; otherwise the iterator would
    // finalize it on return and the map would hold a dead handle. Only the first statement of a
    // text is compiled.
    for await (const statement of engine.statements(database, text, { unscoped: true })) return statement;
    throw new Error("The SQL text holds no statement");
  }

  /** The rows, or nothing from a statement that has none to return. */
  async function execute(statement: number, values: SqlValue[]): Promise<SqlRow[] | undefined> {
    // SQLite counts parameters from 1, so `values[0]` goes to place 1.
    for (const [index, value] of values.entries()) bind(engine, statement, index + 1, value);
    try {
      const names = engine.column_names(statement);
      const rows: SqlRow[] = [];
      while ((await engine.step(statement)) === SQLITE_ROW) {
        const row = engine.row(statement) as SqlValue[];
        rows.push(Object.fromEntries(names.map((name, index) => [name, row[index]!])));
      }
      // Columns decide, not rows: a SELECT that finds nothing gives an empty array, an UPDATE
      // without RETURNING gives undefined.
      return names.length > 0 ? rows : undefined;
    } finally {
      // Repeats the failure of the last step.
      await engine.reset(statement).catch(() => {});
      // A reset leaves the bound values in place. The statement is used again, and a run with
      // fewer values would otherwise see those of the run before.
      engine.clear_bindings(statement);
    }
  }

  async function timed(statement: number, values: SqlValue[], prepareTime: number) {
    const startedAt = performance.now();
    // The file system only keeps a running total, so the wait of this run is a difference: 40 ms
    // before and 55 ms after make 15 ms.
    const waitedBefore = vfs.lockWaitTime;
    const rows = await execute(statement, values);
    const execTime = performance.now() - startedAt;
    return { rows, performance: { execTime, prepareTime, lockWaitTime: vfs.lockWaitTime - waitedBefore } };
  }

  return {
    async execUsual({ text, values }: IQuery) {
      const { statement, prepareTime } = await prepare(text);
      const { rows = [], performance } = await timed(statement, values, prepareTime);
      return { rows, performance };
    },
    async execPrepared({ text }: IQuery, preparedValues: SqlValue[][]) {
      const { statement, prepareTime } = await prepare(text);
      const results = [];
      for (const values of preparedValues) {
        // The statement is compiled once for all sets of values, so its time is charged to the
        // first result only; later ones report 0. Runs without columns add no result, so the array
        // can be shorter than `preparedValues`.
        const { rows, performance } = await timed(statement, values, results.length === 0 ? prepareTime : 0);
        if (rows) results.push({ rows, performance });
      }
      return results;
    },
    // Deferred: SQLite takes no lock on the file before the first statement that reads.
    beginReadTransaction: async () => void (await engine.exec(database, "BEGIN DEFERRED TRANSACTION")),
    commitTransaction: async () => void (await engine.exec(database, "COMMIT")),
    rollbackTransaction: async () => {
      // Some failures make SQLite roll back by itself. It is then in autocommit mode again, and a
      // further ROLLBACK would fail for want of a transaction. 0 means that one is still open.
      if (engine.get_autocommit(database) === 0) await engine.exec(database, "ROLLBACK");
    },
  };
}

/** Whole numbers as integers of any length: the engine's own choice would make floats of times in milliseconds. */
function bind(engine: SQLiteAPI, statement: number, place: number, value: SqlValue): void {
  // 1700000000000 is bound as a 64-bit integer and 1.5 as a float. Whole numbers beyond 2^53 - 1
  // are not safe integers and go in as floats too.
  if (typeof value === "string") engine.bind_text(statement, place, value);
  else if (value === null) engine.bind_null(statement, place);
  else if (Number.isSafeInteger(value)) engine.bind_int64(statement, place, BigInt(value));
  else engine.bind_double(statement, place, value);
}
