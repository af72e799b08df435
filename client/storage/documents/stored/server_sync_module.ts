import type { TransactionItem } from "../../local_store/client_database_store.ts";

/** What one collection and its flush ask of the exchange with the backend. */
export interface ServerSyncModule {
  /** The user has changed something here or in a window: it is sent soon. */
  noteEdit(): void;

  /** Changes from the backend are stored as they came and applied later. These take part in the flush. */
  numItemsToSave(): number;
  numItemsToSaveThisBatch(): number;
  /** Takes everything that the next transaction is to write. */
  prepareBatch(): void;
  addBatchToTransaction(add: (item: TransactionItem) => void): void;
  cleanupAfterTransactionCommits(): void;
}
