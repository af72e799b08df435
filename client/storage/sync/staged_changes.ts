import { captureException } from "#client/diagnostics/error_reporter.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { DocumentState } from "../documents/document_merge.ts";
import { generateId } from "../ids/document_id.ts";
import { hasDatabaseError } from "../jobs/database_error.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import { execQuery } from "../sqlite/databases.ts";
import { type Sql, sql, toQuery } from "../sqlite/sql.ts";
import type { ServerBatch } from "./sync_protocol.ts";

const DOCUMENTS_PER_PAGE = 500;

interface StagedRow {
  _id: string;
  changes: string;
  num_updates: number;
  applied_source_pages: number;
}

interface Unwritten {
  added: Sql[];
  /** By row, how many pages of it are in the collection. */
  progress: Map<string, number>;
  applied: string[];
}

/**
 * What the backend has sent is first stored as it came, together with the place up to which it reaches, and then merged into
 * the collection page by page. So a large download goes on where it stopped, and every page is in the database before its
 * row counts as applied.
 */
export class StagedChanges {
  private readonly lock: WaitableFlag;
  private readonly table: Sql;
  private waiting = nothing();
  private batch = nothing();

  constructor(private readonly collection: ClientCollection) {
    this.lock = new WaitableFlag(`applyStagedChangesLock.${collection.collectionName}`);
    this.table = sql.raw(`staged_${collection.collectionName}`);
  }

  async createTable(): Promise<void> {
    await execQuery(
      this.collection.owner,
      sql`CREATE TABLE IF NOT EXISTS ${this.table} (_id TEXT PRIMARY KEY NOT NULL, time INTEGER NOT NULL,
        changes TEXT NOT NULL, num_updates INTEGER NOT NULL, applied_source_pages INTEGER NOT NULL)`,
    );
  }

  /** The next flush writes it. */
  add({ updateDifs }: ServerBatch): void {
    const values = sql.join([generateId(), currentTimeMs(), JSON.stringify({ updateDifs }), updateDifs.length, 0]);
    this.waiting.added.push(sql`INSERT OR REPLACE INTO ${this.table} VALUES (${values})`);
  }

  /** Merges everything that is staged, also what an earlier run has left. */
  async applyAll(): Promise<void> {
    await this.lock.withLock(async () => {
      for (let row = await this.nextRow(); row; row = await this.nextRow()) {
        await this.apply(row);
        this.waiting.applied.push(row._id);
        await getDatabaseCache().flushToDatabaseStore("applyStagedChanges");
        if (row.num_updates <= DOCUMENTS_PER_PAGE) continue;
        await getDatabaseCache().releaseUnusedDocsFromMemory("applyStagedChanges");
      }
    });
  }

  get numItemsToSave(): number {
    return countOf(this.waiting);
  }

  get numItemsToSaveThisBatch(): number {
    return countOf(this.batch);
  }

  prepareBatch(): void {
    this.batch = this.waiting;
    this.waiting = nothing();
  }

  addBatchToTransaction(add: (item: TransactionItem) => void): void {
    const { table, batch } = this;
    const progress = [...batch.progress].map(
      ([id, pages]) => sql`UPDATE ${table} SET applied_source_pages = ${pages} WHERE _id = ${id}`,
    );
    const removal = sql`DELETE FROM ${table} WHERE _id IN (SELECT value FROM json_each(${JSON.stringify(batch.applied)}))`;
    const statements = [...batch.added, ...progress, ...(batch.applied.length > 0 ? [removal] : [])];
    if (statements.length > 0) add({ type: "sql", queries: statements.map(toQuery) });
  }

  afterCommit(): void {
    this.batch = nothing();
  }

  private async nextRow(): Promise<StagedRow | undefined> {
    const rows = await execQuery<StagedRow>(
      this.collection.owner,
      sql`SELECT _id, changes, num_updates, applied_source_pages FROM ${this.table} ORDER BY time, rowid LIMIT 1`,
    );
    return rows[0];
  }

  private async apply({ _id, changes, applied_source_pages }: StagedRow): Promise<void> {
    const { updateDifs } = JSON.parse(changes) as ServerBatch;
    const numPages = Math.ceil(updateDifs.length / DOCUMENTS_PER_PAGE);
    for (let page = applied_source_pages; page < numPages; page++) {
      const start = page * DOCUMENTS_PER_PAGE;
      await this.merge(updateDifs.slice(start, start + DOCUMENTS_PER_PAGE));
      this.waiting.progress.set(_id, page + 1);
    }
  }

  /** A document that cannot be merged must not keep back all others, now and after every restart. */
  private async merge(states: DocumentState[]): Promise<void> {
    try {
      await this.collection.mergeFromServer(states);
    } catch (error) {
      if (hasDatabaseError()) throw error;
      if (states.length > 1) for (const state of states) await this.merge([state]);
      else captureException(error);
    }
  }
}

function nothing(): Unwritten {
  return { added: [], progress: new Map(), applied: [] };
}

function countOf({ added, progress, applied }: Unwritten): number {
  return added.length + progress.size + applied.length;
}
