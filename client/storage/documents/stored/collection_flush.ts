import { DELETED_AT, type StoredDocument } from "#client/records/document_fields.ts";
import { JobCategory } from "../../jobs/job_categories.ts";
import { runJob } from "../../jobs/run_job.ts";
import type { TransactionItem } from "../../local_store/client_database_store.ts";
import { consumerJobs } from "../../needs.ts";
import type { ClientCollection } from "../client_collection.ts";
import { getDatabaseCache } from "../database_cache.ts";
import { inBackground } from "../in_background.ts";
import type { AddToTransaction } from "../linker.ts";
import { topLevelField } from "../nested_fields.ts";
import type { Changes } from "./change_queue.ts";

interface Batch extends Changes {
  upserts: TransactionItem;
  /** Only some fields of these are written. */
  updatedIds: string[];
  /** Inserted or replaced: a removal that was stored before no longer holds. */
  restoredIds: string[];
}

/** The database answers nobody else meanwhile. */
const IDS_PER_QUESTION = 10_000;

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

  /** What is being written, or failed to be, and then what waits. */
  unstoredChanges(): Changes[] {
    const all = [...(this.batch ? [this.batch] : []), this.collection.storeQueue];
    return all.filter(({ changed, removed }) => changed.size + removed.size > 0);
  }

  numItemsToSave(): number {
    const { storeQueue, syncState, tinyGraphLinker, serverSyncModule, DatabaseStore } = this.collection;
    if (!DatabaseStore) return 0;
    const linked = tinyGraphLinker?.numItemsToSave() ?? 0;
    return storeQueue.size + syncState.numItemsToSave + linked + (serverSyncModule?.numItemsToSave() ?? 0);
  }

  numItemsToSaveThisBatch(): number {
    const { syncState, tinyGraphLinker, serverSyncModule } = this.collection;
    const documents = this.batch ? countOf(this.batch) : 0;
    const linked = tinyGraphLinker?.numItemsToSaveThisBatch() ?? 0;
    return documents + syncState.numItemsToSaveThisBatch + linked + (serverSyncModule?.numItemsToSaveThisBatch() ?? 0);
  }

  /** Must not wait: all collections are taken at one moment. */
  prepare(): void {
    const { collection } = this;
    if (this.batch) {
      throw new Error(`${collection.collectionName} has a batch that was not written: ${countOf(this.batch)}`);
    }
    collection.tinyGraphLinker?.prepFlushToDatabaseStore();
    collection.serverSyncModule?.prepareBatch();
    collection.syncState.prepareBatch();

    const { changed, removed } = collection.storeQueue.take();
    const documents: StoredDocument[] = [];
    const changedFields: (string[] | undefined)[] = [];
    const updatedIds: string[] = [];
    const restoredIds: string[] = [];
    const fieldsByPaths = new Map<string, string[]>();
    for (const [id, paths] of changed) {
      const document = collection.findOneRaw(id);
      if (!document) continue;
      const isWhole = paths === "whole";
      documents.push(document);
      changedFields.push(isWhole ? undefined : sharedFields(paths, fieldsByPaths));
      (isWhole ? restoredIds : updatedIds).push(id);
    }
    const upserts = collection.DatabaseStore!.builder.bulkPut(documents, { changedFields });
    this.batch = { upserts, updatedIds, restoredIds, changed, removed };
  }

  addToTransaction(flushTime: number, add: AddToTransaction): void {
    const { collection } = this;
    const { upserts, restoredIds, removed } = this.batch!;
    this.addRemovals([...removed.values()], flushTime, add);
    add(upserts);
    if (restoredIds.length > 0) add(collection.DatabaseDeletedStore!.builder.bulkDelete(restoredIds));
    collection.serverSyncModule?.addBatchToTransaction(add);
    collection.tinyGraphLinker?.flushToDatabaseStore(add);
  }

  afterCommit(): void {
    const { owner, collectionName, serverSyncModule } = this.collection;
    const batch = this.batch!;
    this.batch = undefined;
    inBackground(this.queueLostRows(batch.updatedIds));
    serverSyncModule?.cleanupAfterTransactionCommits();
    if (countOf(batch) > 0) consumerJobs().runConsumersNextTime(owner, collectionName);
  }

  /** If another program has deleted a row whose fields were to change, the next flush writes the document whole. */
  private async queueLostRows(updatedIds: string[]): Promise<void> {
    const { collectionName, DatabaseStore, ReactiveStore, storeQueue } = this.collection;
    for (let start = 0; start < updatedIds.length; start += IDS_PER_QUESTION) {
      const ids = updatedIds.slice(start, start + IDS_PER_QUESTION);
      const name = `idsWithoutRow.${collectionName}_${ids.length}`;
      for (const id of await runJob(JobCategory.READING, name, () => DatabaseStore!.idsWithoutRow(ids))) {
        if (!ReactiveStore.docs.has(id)) continue;
        storeQueue.addWhole(id);
        getDatabaseCache().startDatabaseStoreTimer();
      }
    }
  }

  /** What has come back since the batch was taken stays: the next batch writes it, and until then its old row is better than none. */
  private addRemovals(documents: StoredDocument[], flushTime: number, add: AddToTransaction): void {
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

function countOf({ updatedIds, restoredIds, removed }: Batch): number {
  return updatedIds.length + restoredIds.length + removed.size;
}

/** Most documents of a large batch have changed alike: they share one list of fields, and so one statement. */
function sharedFields(paths: Set<string>, known: Map<string, string[]>): string[] {
  let key = "";
  for (const path of paths) key += `${path}\n`;
  let fields = known.get(key);
  if (!fields) {
    fields = [...new Set([...paths].map(topLevelField))];
    known.set(key, fields);
  }
  return fields;
}
