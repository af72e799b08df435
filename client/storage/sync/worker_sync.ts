import { provide } from "#libs/shared/service.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { serverSync } from "../needs.ts";
import type { LinkerRef } from "../worker/gigalink.ts";
import { BackendSync } from "./backend_sync.ts";

/** In the heavy worker, before a knowledge base is opened: starts the exchange, and answers what windows can ask of it. */
export function startSyncInWorker() {
  const sync = new BackendSync();
  provide(serverSync, sync);
  return {
    openForSync: (_window: LinkerRef, owner: KnowledgeBaseId) => sync.openForSync(owner),
    restartSync: (_window: LinkerRef, reason: string) => sync.restartSync(reason),
    syncAll: (_window: LinkerRef, reason: string) => sync.syncAll(reason),
    haveUnsyncedInformation: (_window: LinkerRef, owner: KnowledgeBaseId) => sync.haveUnsyncedInformation(owner),
  };
}

export type SyncCommands = ReturnType<typeof startSyncInWorker>;
