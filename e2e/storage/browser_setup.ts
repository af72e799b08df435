/*
 * Prepares one collection, "quanta", together with its graph, and registers what the storage code
 * expects from the application around it. It works through its import alone and has to run in the
 * page as well as in the worker, because each has its own globals.
 */
import type { StoredDocument } from "#client/records/document_fields.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { keepDocumentsInIndexedDb } from "#client/storage/browser/indexed_db/indexed_db_tables.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { ClientCollectionCache } from "#client/storage/documents/client_collection_cache.ts";
import { setZibCollectionGetter } from "#client/storage/documents/collection_accessors.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";
import { account } from "#client/storage/needs.ts";
import { numberIdFunctions } from "#client/storage/tinygraph/numbers/heavy_worker_ids.ts";
import { copyTinyGraph } from "#client/storage/tinygraph/snapshots/worker_graph.ts";
import { createZibLinker } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { heavyFunctionModules } from "#client/storage/worker/needs.ts";
import { provide } from "#libs/shared/service.ts";

// What the page and its heavy worker have alike: notes with their graph.
const collectionName = "quanta";
const ownershipLevel = OwnershipLevel.KNOWLEDGEBASE;
export const zibs = new ClientCollectionCache(
  collectionName,
  ownershipLevel,
  (owner) =>
    new ClientCollection<StoredDocument>({
      collectionName,
      owner,
      ownershipLevel,
      constructTinyGraphLinker: createZibLinker,
      lazyLoadFromDatabaseStore: true,
      transformFunction: (document) => document,
    }),
);
// Code that has only an owner at hand gets the same cached collection as the tests do.
setZibCollectionGetter((owner) => zibs.lookup(owner));

// The owner's name decides where notes are kept: "indexedUser" goes to IndexedDB, "sqliteUser" to
// SQLite.
keepDocumentsInIndexedDb((owner) => owner.startsWith("indexed"));
// Looked up at each call, so that a sign-in that comes later counts too; it is undefined while
// nobody is signed in.
provide(account, { userId: () => SignInStore.get()?.user._id });
const functions = Object.entries({ ...numberIdFunctions, copyTinyGraph });
// Each function is wrapped in an asynchronous loader under its own name, since they are asked for
// as modules that load on demand.
provide(heavyFunctionModules, Object.fromEntries(functions.map(([name, run]) => [name, async () => run])));
