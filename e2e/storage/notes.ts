/*
 * Defines the collection that the storage tests write to, built by the cache for each owner, and
 * registers the function by which windows let the worker write. Page and worker both import it, so
 * they agree on the collection and on the function's name.
 */
import type { StoredDocument } from "#client/records/document_fields.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { ClientCollectionCache } from "#client/storage/documents/client_collection_cache.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";

/** A small collection of our own, without a graph. */
export const notes = new ClientCollectionCache(
  "notes",
  OwnershipLevel.KNOWLEDGEBASE,
  (owner) =>
    new ClientCollection<StoredDocument>({
      collectionName: "notes",
      owner,
      ownershipLevel: OwnershipLevel.KNOWLEDGEBASE,
      transformFunction: (document) => document,
    }),
);

/** Long work, as windows call it. */
export const writeInWorker = registerHeavyFunction<[owner: string, _id: string], string>("writeInWorker", {
  waitForWorkerWrites: true,
});
