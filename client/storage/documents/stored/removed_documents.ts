import { U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { DocumentState } from "../merging/document_merge.ts";
import { BatchedLookups } from "./batched_lookups.ts";

export type RemovedById = Map<string, Required<DocumentState>>;

/** What is known of documents that were removed from a collection, lately or long ago. Only synced collections need it. */
export class RemovedDocuments {
  private readonly found: RemovedById = new Map();
  /** Many inserts share one look into the store. */
  private readonly lookups = new BatchedLookups<string>(async (ids) => {
    for (const [id, removed] of await this.find(ids)) this.found.set(id, removed);
  });

  constructor(private readonly collection: ClientCollection) {}

  /** Nothing for a document that is new, or that has come back since. */
  async whenWasRemoved(id: string): Promise<number | undefined> {
    const { deletedDocToTimestamp, enableSyncing } = this.collection;
    const removedAt = deletedDocToTimestamp.get(id);
    if (removedAt !== undefined || !enableSyncing) return removedAt;
    return (await this.findOne(id))?.removedAt;
  }

  async findOne(id: string): Promise<Required<DocumentState> | undefined> {
    await this.lookups.ensureFetched(id);
    this.lookups.forget(id);
    const removed = this.found.get(id);
    this.found.delete(id);
    return removed;
  }

  async find(ids: string[]): Promise<RemovedById> {
    const { collection } = this;
    const missing = ids.filter((id) => !collection.findOneRaw(id));
    // A full disk or an import may keep them waiting for long.
    const unstored = collection.flush.unstoredChanges().map(({ removed }) => removed);
    const stored = (await collection.DatabaseDeletedStore?.bulkGet(missing)) ?? [];
    const documents = new Map(stored.map((doc) => [doc._id, doc]));
    const found: RemovedById = new Map();
    for (const id of missing) {
      const doc = unstored.findLast((removed) => removed.has(id))?.get(id) ?? documents.get(id) ?? { _id: id };
      const removedAt = collection.deletedDocToTimestamp.get(id) ?? doc[U_LAST_UPDATE_TIME];
      if (removedAt !== undefined) found.set(id, { doc, removedAt });
    }
    return found;
  }
}
