/*
 * Keeps backend answers in one table per collection until they are applied, in IndexedDB when the
 * owner has tables there and otherwise in SQLite. In SQLite, `createTable` must have run before
 * rows are read or written. `write` changes nothing itself: it describes the changes as one
 * transaction item for the caller to run.
 */
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import { indexedDbTables } from "../local_store/needs.ts";
import { execQuery } from "../sqlite/databases.ts";
import { sql, toQuery } from "../sqlite/sql.ts";

/** One answer of the backend, as it came. */
export interface StagedRow {
  _id: string;
  time: number;
  changes: string;
  num_updates: number;
  applied_source_pages: number;
}

export interface StagedWrites {
  added: StagedRow[];
  /** By row, how many pages of it are in the collection. */
  progress: Map<string, number>;
  applied: string[];
}

/** The table in which the answers for one collection wait. */
export interface StagedRows {
  createTable(): Promise<void>;
  oldest(): Promise<StagedRow | undefined>;
  write(writes: StagedWrites): TransactionItem;
}

export function stagedRowsOf(owner: KnowledgeBaseId, collectionName: string): StagedRows {
  const table = `staged_${collectionName}`;
  return indexedDbTables().of(owner)?.stagedRows(table) ?? inSqlite(owner, table);
}

function inSqlite(owner: KnowledgeBaseId, tableName: string): StagedRows {
  const table = sql.raw(tableName);
  return {
    async createTable() {
      await execQuery(
        owner,
        sql`CREATE TABLE IF NOT EXISTS ${table} (_id TEXT PRIMARY KEY NOT NULL, time INTEGER NOT NULL,
          changes TEXT NOT NULL, num_updates INTEGER NOT NULL, applied_source_pages INTEGER NOT NULL)`,
      );
    },
    // Equal times are settled by `rowid`: of two new rows with time 5, the one inserted first
    // comes out. An empty table gives undefined.
    oldest: async () =>
      (await execQuery<StagedRow>(owner, sql`SELECT * FROM ${table} ORDER BY time, rowid LIMIT 1`))[0],
    write({ added, progress, applied }) {
      const inserts = added.map(({ _id, time, changes, num_updates, applied_source_pages }) => {
        const values = sql.join([_id, time, changes, num_updates, applied_source_pages]);
        return sql`INSERT OR REPLACE INTO ${table} VALUES (${values})`;
      });
      const updates = [...progress].map(
        ([id, pages]) => sql`UPDATE ${table} SET applied_source_pages = ${pages} WHERE _id = ${id}`,
      );
      const removal = sql`DELETE FROM ${table} WHERE _id IN (SELECT value FROM json_each(${JSON.stringify(applied)}))`;
      // The order matters when an id is in several lists: progress reaches a row added in the same
      // write, and an applied row ends up gone even if just added.
      return { type: "sql", queries: [...inserts, ...updates, ...(applied.length > 0 ? [removal] : [])].map(toQuery) };
    },
  };
}
