import type { StoredDocument } from "#client/records/document_fields.ts";
import { service } from "#libs/shared/service.ts";
import type { ClientCollection } from "./documents/client_collection.ts";
import type { DocumentCollection } from "./documents/document_collection.ts";
import type { ChangeSet } from "./documents/made_changes.ts";
import type { ServerSyncModule } from "./documents/stored/server_sync_module.ts";
import type { KnowledgeBaseId, KnowledgeBaseRecord } from "./ids/knowledge_base_forms.ts";
import { ownsLocalStore, useHeavyWorker } from "./locks/storage_mode.ts";

/** Only the thread that owns the local store writes to it and syncs. Windows hand their changes to the heavy worker. */
// Filled nowhere
export const storageRole = service<{
  readonly ownsLocalStore: boolean;
  /** Whether other windows, or a heavy worker, have to hear of changes. */
  readonly hasOtherThreads: boolean;
}>("storageRole", { ownsLocalStore, hasOtherThreads: useHeavyWorker });

/** The signed-in account. */
// Filled in client/start/shared_services.ts
export const account = service<{ userId(): string | undefined }>("account", { userId: () => undefined });

/** The knowledge bases that the settings list, reactively. */
// Filled in client/start/shared_services.ts
export const knowledgeBaseLists = service<{
  synced(): KnowledgeBaseRecord[];
  local(): KnowledgeBaseRecord[];
}>("knowledgeBaseLists", { synced: () => [], local: () => [] });

// Filled in client/start/page_services.ts
export const desktopFolders = service<{ home(): string; separator: string }>("desktopFolders", {
  home: () => "",
  separator: "/",
});

/** Remembers writes so that the user can take them back. What it needs of a document it must copy: documents change in place. */
// Filled in client/start/page_services.ts
export const undoRecorder = service<{
  recordInsert(collection: object, id: string, inserted: unknown): void;
  recordUpdate(collection: object, id: string, changes: ChangeSet, before: StoredDocument): void;
  /** Of a document that this thread never read, nothing is given: the heavy worker has it. `set`: what was noted in it as it went. */
  recordRemoval(collection: object, id: string, removed: StoredDocument | undefined, set?: ChangeSet): void;
}>("undoRecorder", { recordInsert() {}, recordUpdate() {}, recordRemoval() {} });

/** The exchange with the backend. Nobody fills it while none is configured: then nothing is sent or asked for. */
// Filled in client/storage/browser/only_window.ts
// Filled in client/storage/sync/window_sync.ts
// Filled in client/storage/sync/worker_sync.ts
export const serverSync = service<{
  readonly isConfigured: boolean;
  createModule(collection: ClientCollection): ServerSyncModule | undefined;
  syncAll(owner: KnowledgeBaseId, runAgain: boolean, reason: string): Promise<void>;
  /** For who looks at the sync: pauses after failures, and exchanges that hang, end at once. */
  syncAllOnFocusOrReFocusOrReconnect(reason: string): void;
  haveUnsyncedInformationAsync(owner: KnowledgeBaseId): Promise<boolean>;
}>("serverSync", {
  isConfigured: false,
  createModule: () => undefined,
  syncAll: async () => {},
  syncAllOnFocusOrReFocusOrReconnect() {},
  haveUnsyncedInformationAsync: async () => false,
});

/** Work that follows after writes, for a whole knowledge base at a time. */
// Filled in client/storage/worker/start_heavy_worker.ts
// Filled in client/storage/worker/start_window_storage.ts
export const consumerJobs = service<{
  runConsumersNextTime(owner: KnowledgeBaseId, collectionName: string, reason?: string): void;
}>("consumerJobs", { runConsumersNextTime() {} });

/** Tells a user who waits for the graph index to be built how far it is. */
// Filled in client/storage/tinygraph/tiny_graph_cache.ts
export const graphMigration = service<{
  /** Asks for the page that shows the progress. */
  show(reason: string): void;
  /** From 0 to 1. */
  reportProgress(progress: number): void;
}>("graphMigration", { show() {}, reportProgress() {} });

/** What belongs to a knowledge base in memory besides its collections. */
// Filled in client/start/shared_services.ts
export const inMemoryKnowledgeBases = service<{
  setMissingReferencesCollection(owner: KnowledgeBaseId, collection: DocumentCollection): void;
  removeTinyGraphForKBFromCache(owner: KnowledgeBaseId): void;
}>("inMemoryKnowledgeBases", { setMissingReferencesCollection() {}, removeTinyGraphForKBFromCache() {} });
