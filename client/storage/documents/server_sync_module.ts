import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";

/** What one collection and its flush ask of the exchange with the backend. */
export interface ServerSyncModule {
  /** Ids of changed documents that still have to be sent. */
  readonly updatesForServerIds: ReadonlySet<string>;
  recordUpdateId(id: string): void;
  deleteItem(document: StoredDocument): void;
  undeleteItem(id: string): void;
  /** Exchanges soon, because the user has changed something. */
  triggerSyncOnEdit(): void;

  /** Runs exchanges until the collection has sent and received everything up to that time. */
  ensureServerSyncedUpToCurrentTimestamp(time: number, options: { dontSendDiffsOnlyFetch: boolean }): Promise<void>;
  applyAllStagedChangesIfNecessaryBeforeSync(): Promise<void>;

  /** Changes from the backend are stored as they came and applied later. These take part in the flush. */
  getStagedChangesCollectionName(): string;
  numItemsToSave(): number;
  numItemsToSaveThisBatch(): number;
  /** Takes everything that the next transaction is to write: rows to add, progress, rows to remove. */
  prepareBatch(): void;
  addBatchToTransaction(add: (item: TransactionItem) => void): void;
  cleanupAfterTransactionCommits(): void;
}
