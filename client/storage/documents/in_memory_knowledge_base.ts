/*
 * Sets up and tears down the collections that a knowledge base in memory needs for its settings
 * and missing references. Both sides go by the knowledge base id: creating registers empty
 * collections under it, and unloading clears and unregisters what the collection caches hold for
 * it, then drops its graph and its database entry.
 */
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { inMemoryKnowledgeBases } from "../needs.ts";
import { getAllRegisteredClientCollectionCaches } from "./client_collection_cache.ts";
import { deleteDatabaseForOwner } from "./database.ts";
import { InMemoryCollection } from "./in_memory_collection.ts";
import { type SettingSyncType, setSettingsCollection } from "./settings_stores.ts";

const SETTINGS_IN_MEMORY: SettingSyncType[] = ["LocalKB", "Sync", "SyncKB"];

/** Gives an article that is opened for reading settings of its own, which are gone when it is closed. */
export function createInMemorySettingsStores(knowledgeBaseId: KnowledgeBaseId): void {
  for (const type of SETTINGS_IN_MEMORY) {
    setSettingsCollection(type, knowledgeBaseId, emptyCollection(knowledgeBaseId, ["key"]));
  }
  inMemoryKnowledgeBases().setMissingReferencesCollection(knowledgeBaseId, emptyCollection(knowledgeBaseId, []));
}

export function unloadInMemoryKnowledgeBase(knowledgeBaseId: KnowledgeBaseId): void {
  for (const cache of getAllRegisteredClientCollectionCaches()) {
    // Emptied first, while the cache can still be asked for the collection.
    cache.getIfExists(knowledgeBaseId)?.ReactiveStore.clear();
    cache.closeAndUnregisterFromCache(knowledgeBaseId);
  }
  inMemoryKnowledgeBases().removeTinyGraphForKBFromCache(knowledgeBaseId);
  deleteDatabaseForOwner(knowledgeBaseId);
}

/**
 * The empty list makes the collection count as loaded from the start; settings come in later
 * through `insert`.
 */
function emptyCollection(knowledgeBaseId: KnowledgeBaseId, indexedFields: string[]): InMemoryCollection {
  return new InMemoryCollection({
    knowledgeBaseId,
    indexedFields,
    documents: [],
    transformFunction: (document: StoredDocument) => document,
  });
}
