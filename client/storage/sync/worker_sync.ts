import { provide } from "#libs/shared/service.ts";
import { getOrCreateDatabaseForOwner } from "../documents/database.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { serverSync } from "../needs.ts";
import type { LinkerRef } from "../worker/link/gigalink.ts";
import { BackendSync } from "./backend_sync.ts";

/** In the heavy worker, before a knowledge base is opened: starts the exchange, and answers what windows can ask of it. */
export function startSyncInWorker() {
  const sync = new BackendSync();
  provide(serverSync, sync);
  return {
    /** Opens the knowledge base here too if only a window has it open: nobody else would fetch what is new. */
    joinSyncRoom: (_window: LinkerRef, owner: KnowledgeBaseId) => void getOrCreateDatabaseForOwner(owner),
    syncAllOnFocusOrReFocusOrReconnect: (_window: LinkerRef, reason: string) =>
      sync.syncAllOnFocusOrReFocusOrReconnect(reason),
    syncAllDatabase: (_window: LinkerRef, owner: KnowledgeBaseId, runAgain: boolean, reason: string) =>
      sync.syncAll(owner, runAgain, reason),
    haveUnsyncedInformationAsync: (_window: LinkerRef, owner: KnowledgeBaseId) =>
      sync.haveUnsyncedInformationAsync(owner),
  };
}
