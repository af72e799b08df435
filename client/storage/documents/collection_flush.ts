import { DELETED_AT, type StoredDocument } from "#client/records/document_fields.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import { deletedTableOf, missingIdsTableOf } from "../local_store/schema.ts";
import { consumerJobs } from "../needs.ts";
import type { ClientCollection } from "./client_collection.ts";
import { topLevelField } from "./nested_fields.ts";

interface Batch {
  upserts: TransactionItem;
  upsertedIds: string[];
  /** Of these only some fields are written. */
  updatedIds: string[];
  /** Inserted or replaced: a removal that was stored before no longer holds. */
  restoredIds: string[];
  removed: Map<string, StoredDocument>;
}

type Add = (item: TransactionItem) => void;

/**
 * The part of one collection in a flush. First it takes everything that has changed, frozen as it is at that moment.
 * That goes into the transaction of its knowledge base; changes made meanwhile wait for the next one.
 */
export class CollectionFlush {
  private batch?: Batch;

  constructor(private readonly collection: ClientCollection) {}

  get hasBatch(): boolean {
    return this.batch !== undefined;
  }

  numItemsToSave(): number {
    const { storeQueue, syncState, tinyGraphLinker, serverSyncModule, DatabaseStore } = this.collection;
    if (!DatabaseStore) return 0;
    const linked = tinyGraphLinker?.numItemsToSave() ?? 0;
    return storeQueue.size + syncState.numItemsToSave + linked + (serverSyncModule?.numItemsToSave() ?? 0);
  }

  numItemsToSaveThisBatch(): number {
    const { syncState, tinyGraphLinker, serverSyncModule } = this.collection;
    const documents = this.batch ? this.batch.upsertedIds.length + this.batch.removed.size : 0;
    const linked = tinyGraphLinker?.numItemsToSaveThisBatch() ?? 0;
    return documents + syncState.numItemsToSaveThisBatch + linked + (serverSyncModule?.numItemsToSaveThisBatch() ?? 0);
  }

  /** Must not wait: all collections are taken at one moment. */
  prepare(): void {
    const { collection } = this;
    if (this.batch) {
      throw new Error(
        `${collection.collectionName} has a batch that was not written: ${this.batch.upsertedIds.length}`,
      );
    }
    collection.tinyGraphLinker?.prepFlushToDatabaseStore();
    collection.serverSyncModule?.prepareBatch();
    collection.syncState.prepareBatch();

    const { changed, removed } = collection.storeQueue.take();
    const changedFieldsById = new Map<string, string[]>();
    const fieldsByPaths = new Map<string, string[]>();
    const restoredIds: string[] = [];
    for (const [id, paths] of changed) {
      if (paths === "whole") restoredIds.push(id);
      else changedFieldsById.set(id, sharedFields(paths, fieldsByPaths));
    }
    const documents = [...changed.keys()].map((id) => collection.findOneRaw(id)!);
    const upserts = collection.DatabaseStore!.builder.bulkPut(documents, { changedFieldsById });
    this.batch = {
      upserts,
      upsertedIds: [...changed.keys()],
      updatedIds: [...changedFieldsById.keys()],
      restoredIds,
      removed,
    };
  }

  addToTransaction(flushTime: number, add: Add): void {
    const { collection } = this;
    const { upserts, upsertedIds, restoredIds, removed } = this.batch!;
    this.addRemovals([...removed.values()], flushTime, add);
    if (upsertedIds.length > 0) add(upserts);
    if (restoredIds.length > 0) add(collection.DatabaseDeletedStore!.builder.bulkDelete(restoredIds));
    collection.serverSyncModule?.addBatchToTransaction(add);
    collection.tinyGraphLinker?.flushToDatabaseStore(add);
  }

  async afterCommit(): Promise<void> {
    const { owner, collectionName, serverSyncModule } = this.collection;
    const { upsertedIds, updatedIds, removed } = this.batch!;
    await this.queueLostRows(updatedIds);
    this.batch = undefined;
    serverSyncModule?.cleanupAfterTransactionCommits();
    if (upsertedIds.length + removed.size > 0) consumerJobs().runConsumersNextTime(owner, collectionName);
  }

  /** If another program has deleted a row whose fields were to change, the next flush writes the document whole. */
  private async queueLostRows(updatedIds: string[]): Promise<void> {
    const { DatabaseStore, ReactiveStore, storeQueue } = this.collection;
    if (updatedIds.length === 0) return;
    for (const id of await DatabaseStore!.idsWithoutRow(updatedIds)) {
      if (ReactiveStore.docs.has(id)) storeQueue.addWhole(id);
    }
  }

  tables(): string[] {
    const { collectionName, options, serverSyncModule } = this.collection;
    const tables = [collectionName, deletedTableOf(collectionName)];
    if (options.constructTinyGraphLinker) tables.push(missingIdsTableOf(collectionName));
    if (serverSyncModule) tables.push(serverSyncModule.getStagedChangesCollectionName());
    return tables;
  }

  /** What has come back since the batch was taken stays: the next batch writes it, and until then its old row is better than none. */
  private addRemovals(documents: StoredDocument[], flushTime: number, add: Add): void {
    const { collection } = this;
    const gone = documents.filter(({ _id }) => collection.isStagedForDeletion(_id));
    if (gone.length === 0) return;
    if (collection.options.storeDeletedDocuments ?? true) {
      const kept = gone.map((document) => ({ ...document, [DELETED_AT]: flushTime }));
      add(collection.DatabaseDeletedStore!.builder.bulkPut(kept));
    }
    add(collection.DatabaseStore!.builder.bulkDelete(gone.map(({ _id }) => _id)));
  }
}

/** Most documents of a large batch have changed alike: they share one list of fields. */
function sharedFields(paths: Set<string>, known: Map<string, string[]>): string[] {
  const key = [...paths].join("\n");
  let fields = known.get(key);
  if (!fields) {
    fields = [...new Set([...paths].map(topLevelField))];
    known.set(key, fields);
  }
  return fields;
}
