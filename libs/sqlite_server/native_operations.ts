import type { Database, Statement } from "better-sqlite3";
import type { NativeOperations } from "#libs/shared/query_runner.ts";
import type { SqlRow, SqlValue } from "#libs/shared/sqlite_wire.ts";

const KEPT_STATEMENTS = 100;

/** SQL on one connection, for its query runner. */
export function nativeOperations(database: Database): NativeOperations {
  // Preparing an insert takes four times as long as running it, and a batch often holds the same text many times.
  const statementsByText = new Map<string, Statement>();

  function prepare(text: string): { statement: Statement; prepareTime: number } {
    const startedAt = Date.now();
    const statement = statementsByText.get(text) ?? database.prepare(text);
    statementsByText.delete(text);
    statementsByText.set(text, statement);
    if (statementsByText.size > KEPT_STATEMENTS) {
      const [longestUnused] = statementsByText.keys();
      statementsByText.delete(longestUnused);
    }
    return { statement, prepareTime: Date.now() - startedAt };
  }

  return {
    execUsual({ text, values }) {
      const { statement, prepareTime } = prepare(text);
      const startedAt = Date.now();
      const rows = execute(statement, values) ?? [];
      return { rows, performance: { execTime: Date.now() - startedAt, prepareTime } };
    },
    execPrepared({ text }, preparedValues) {
      const { statement, prepareTime } = prepare(text);
      const results = [];
      for (const values of preparedValues) {
        const startedAt = performance.now();
        const rows = execute(statement, values);
        if (!rows) continue;
        const execTime = performance.now() - startedAt;
        results.push({ rows, performance: { execTime, prepareTime: results.length === 0 ? prepareTime : 0 } });
      }
      return results;
    },
    beginReadTransaction: () => void database.exec("BEGIN DEFERRED TRANSACTION"),
    commitTransaction: () => void database.exec("COMMIT"),
    rollbackTransaction: () => {
      if (database.open && database.inTransaction) database.exec("ROLLBACK");
    },
  };
}

/** The rows, or nothing from a statement that has none to return. */
function execute(statement: Statement, values: SqlValue[]): SqlRow[] | undefined {
  const bound = values.map(toBindable);
  if (statement.reader) return statement.all(bound) as SqlRow[];
  statement.run(bound);
  return undefined;
}

/** The driver binds every number as a float: in a text column 5 would become "5.0", and commands of full-text tables would fail. */
export function toBindable(value: SqlValue): SqlValue | bigint {
  return Number.isSafeInteger(value) ? BigInt(value as number) : value;
}
