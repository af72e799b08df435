import { captureException } from "#client/diagnostics/error_reporter.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type { ClientCollection } from "../documents/client_collection.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { DocumentState } from "../documents/merging/document_merge.ts";
import type { SentBefore } from "../documents/stored/server_merge.ts";
import { generateId } from "../ids/document_id.ts";
import { hasDatabaseError } from "../jobs/database_error.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { type StagedRow, type StagedRows, type StagedWrites, stagedRowsOf } from "./staged_rows.ts";
import type { ServerBatch } from "./sync_protocol.ts";

const DOCUMENTS_PER_PAGE = 500;

/**
 * What the backend has sent is first stored as it came, together with the place up to which it reaches, and then merged into
 * the collection page by page. So a large download goes on where it stopped, and every page is in the database before its
 * row counts as applied.
 */
export class StagedChanges {
  private readonly lock: WaitableFlag;
  private readonly rows: StagedRows;
  private waiting = nothing();
  private batch = nothing();

  constructor(private readonly collection: ClientCollection) {
    this.lock = new WaitableFlag(`applyStagedChangesLock.${collection.collectionName}`);
    this.rows = stagedRowsOf(collection.owner, collection.collectionName);
  }

  createTable(): Promise<void> {
    return this.rows.createTable();
  }

  /** The next flush writes it. */
  add({ updateDifs }: ServerBatch): void {
    this.waiting.added.push({
      _id: generateId(),
      time: currentTimeMs(),
      changes: JSON.stringify({ updateDifs }),
      num_updates: updateDifs.length,
      applied_source_pages: 0,
    });
  }

  /** Merges everything that is staged, also what an earlier run has left. */
  async applyAll(sent: SentBefore): Promise<void> {
    await this.lock.withLock(async () => {
      for (let row = await this.rows.oldest(); row; row = await this.rows.oldest()) {
        await this.apply(row, sent);
        this.waiting.applied.push(row._id);
        await getDatabaseCache().flushToDatabaseStore("applyStagedChanges", [this.collection.owner]);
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
    if (countOf(this.batch) > 0) add(this.rows.write(this.batch));
  }

  afterCommit(): void {
    this.batch = nothing();
  }

  private async apply({ _id, changes, applied_source_pages }: StagedRow, sent: SentBefore): Promise<void> {
    const { updateDifs } = JSON.parse(changes) as ServerBatch;
    const numPages = Math.ceil(updateDifs.length / DOCUMENTS_PER_PAGE);
    const { owner, collectionName } = this.collection;
    const done = TabSyncedSession.docsSyncedInCurrentBatchForDisplay(collectionName, owner);
    TabSyncedSession.lastTotalDocsToSyncReactiveVar(collectionName, owner).set(updateDifs.length);
    for (let page = applied_source_pages; page < numPages; page++) {
      const start = page * DOCUMENTS_PER_PAGE;
      done.set(start);
      await this.merge(updateDifs.slice(start, start + DOCUMENTS_PER_PAGE), sent);
      this.waiting.progress.set(_id, page + 1);
    }
    done.set(updateDifs.length);
  }

  /** A document that cannot be merged must not keep back all others, now and after every restart. */
  private async merge(states: DocumentState[], sent: SentBefore): Promise<void> {
    try {
      await this.collection.mergeFromServer(states, sent);
    } catch (error) {
      if (hasDatabaseError()) throw error;
      if (states.length > 1) for (const state of states) await this.merge([state], sent);
      else captureException(error);
    }
  }
}

function nothing(): StagedWrites {
  return { added: [], progress: new Map(), applied: [] };
}

function countOf({ added, progress, applied }: StagedWrites): number {
  return added.length + progress.size + applied.length;
}
