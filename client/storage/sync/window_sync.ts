import { provide } from "#libs/shared/service.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { waitUntilFinishedAllWriteGuarantees } from "../locks/write_guarantee.ts";
import { serverSync } from "../needs.ts";
import { askUntilAnswered, getHeavyWorker, heavyWorkerReadyEvent } from "../worker/heavy_worker_client.ts";
import { waitForWorkerWrites } from "../worker/wait_for_worker_writes.ts";

const openKnowledgeBases = new Set<KnowledgeBaseId>();

/** In a window, when a backend is configured. The heavy worker does the work; it has to know what is open and when somebody looks. */
export function startSyncInWindow(): void {
  provide(serverSync, {
    isConfigured: true,
    createModule({ owner }) {
      if (!openKnowledgeBases.has(owner)) {
        openKnowledgeBases.add(owner);
        void tellWorker("joinSyncRoom", owner);
      }
      return undefined;
    },
    async syncAll(owner, runAgain, reason) {
      await askUntilAnswered((worker) => worker.syncAllDatabase!(owner, runAgain, reason));
      await waitForWorkerWrites();
    },
    syncAllOnFocusOrReFocusOrReconnect: beginAnew,
    async haveUnsyncedInformationAsync(owner) {
      await waitUntilFinishedAllWriteGuarantees("haveUnsyncedInformationAsync");
      return askUntilAnswered((worker) => worker.haveUnsyncedInformationAsync!(owner));
    },
  });
  heavyWorkerReadyEvent.addListener(() => {
    for (const owner of openKnowledgeBases) void tellWorker("joinSyncRoom", owner);
    // It may still wait for the end of a long pause, as before somebody has signed in again.
    beginAnew("window loaded");
  });
  addEventListener("focus", () => beginAnew("focus"));
}

const beginAnew = (reason: string) => void tellWorker("syncAllOnFocusOrReFocusOrReconnect", reason);

/** A worker that ends meanwhile is told again when the next one is ready. */
async function tellWorker(command: string, argument: string): Promise<void> {
  const worker = await getHeavyWorker();
  await worker[command]!(argument).catch(() => {});
}
