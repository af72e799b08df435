/*
 * Gathers changes to id and number pairs in memory and turns them into writes for one table. `add`
 * and `remove` fill two pending collections; preparing moves these into a batch, and flushing
 * hands the batch to a transaction, through the IndexedDB builder or as SQL. Preparing has to come
 * first, because flushing reads nothing but the batch.
 */
import type { AddToTransaction } from "../../documents/linker.ts";
import type { KnowledgeBaseId } from "../../ids/knowledge_base_forms.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { missingIdsTableOf } from "../../local_store/schema.ts";
import { storageRole } from "../../needs.ts";
import type { IdPair } from "./id_lookup.ts";

/**
 * Keeps the table of documents that others name and that are not here, such as one that has not been synced yet. Their
 * numbers stand in no document, so that a restart would lose whom the links mean.
 */
export class MissingIdStore {
  private readonly missingIdsToUpsert = new Map<string, number>();
  private readonly missingIdsToDelete = new Set<string>();
  private missingIdsToBulkPutThisBatch: IdPair[] = [];
  private missingIdsToDeleteThisBatch: string[] = [];
  private readonly table: string;

  constructor(collectionName: string) {
    this.table = missingIdsTableOf(collectionName);
  }

  add(id: string, numberId: number): void {
    if (!isRecording()) return;
    // The later call wins, so an id is pending in one collection at most: `add("a", 7)` followed
    // by `remove("a")` leaves just the deletion.
    this.missingIdsToUpsert.set(id, numberId);
    this.missingIdsToDelete.delete(id);
  }

  remove(id: string): void {
    if (!isRecording()) return;
    this.missingIdsToDelete.add(id);
    this.missingIdsToUpsert.delete(id);
  }

  numItemsToSave(): number {
    return this.missingIdsToUpsert.size + this.missingIdsToDelete.size;
  }

  numItemsToSaveThisBatch(): number {
    return this.missingIdsToBulkPutThisBatch.length + this.missingIdsToDeleteThisBatch.length;
  }

  /**
   * Replaces the former batch, also by empty lists. Changes recorded from here on wait for the
   * next batch and cannot slip into the one being written.
   */
  prepFlushMissingIdsToDatabaseStore(): void {
    this.missingIdsToBulkPutThisBatch = Array.from(this.missingIdsToUpsert, ([_id, x]) => ({ _id, x }));
    this.missingIdsToDeleteThisBatch = [...this.missingIdsToDelete];
    this.missingIdsToUpsert.clear();
    this.missingIdsToDelete.clear();
  }

  flushMissingIdsToDatabaseStore(owner: KnowledgeBaseId, add: AddToTransaction): void {
    const builder = indexedDbTables().of(owner)?.store(this.table).builder;
    if (builder) {
      add(builder.bulkPut(this.missingIdsToBulkPutThisBatch));
      add(builder.bulkDelete(this.missingIdsToDeleteThisBatch));
      return;
    }
    // An id that has a row already gets the new number in place, so putting the same pair twice
    // does no harm.
    const puts = this.missingIdsToBulkPutThisBatch.map(({ _id, x }) => ({
      text: `INSERT INTO ${this.table} (_id, x) VALUES (?, ?) ON CONFLICT(_id) DO UPDATE SET x = excluded.x`,
      values: [_id, x],
    }));
    const deletions = this.missingIdsToDeleteThisBatch.map((id) => ({
      text: `DELETE FROM ${this.table} WHERE _id = ?`,
      values: [id],
    }));
    if (puts.length + deletions.length > 0) add({ type: "sql", queries: [...puts, ...deletions] });
  }
}

/** Only the thread that writes the local store has to remember. */
function isRecording(): boolean {
  return storageRole().ownsLocalStore;
}
