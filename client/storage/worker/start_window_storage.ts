import { refreshRequested } from "#client/runtime/refresh_other_tabs.ts";
import { provide } from "#libs/shared/service.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { setDatabaseError } from "../jobs/database_error.ts";
import { localStore } from "../jobs/needs.ts";
import { runConsumersNextTime } from "../locks/consumer_runner.ts";
import { madeChanges, surroundings } from "../locks/needs.ts";
import { ownsLocalStore } from "../locks/storage_mode.ts";
import { consumerJobs } from "../needs.ts";
import { startHeavyWorkerClient } from "./heavy_worker_client.ts";
import { openKnowledgeBases } from "./open_knowledge_bases.ts";
import { handOverToWorker, startHandOvers, waitUntilChangesAreStored } from "./window_hand_over.ts";

/**
 * Called once by each window, before anything reads or writes. The address is that of the built worker:
 * `import address from "#workers/heavy/main.ts?sharedworker&url"`.
 */
export function startWindowStorage(heavyWorkerAddress: string): void {
  refreshRequested.addListener((debugName) => {
    surroundings().reloadPage(`broadcastChannel-${debugName}`, { force: true });
    setDatabaseError(`Need to refresh reload broadcast ${debugName}`, undefined, undefined, {
      source: "reload_broadcast",
    });
  });
  if (ownsLocalStore) {
    provide(consumerJobs, { runConsumersNextTime });
    provide(localStore, {
      openKnowledgeBases,
      flushToDatabaseStore: (reason) => getDatabaseCache().flushToDatabaseStore(reason),
    });
    return;
  }
  provide(localStore, { openKnowledgeBases, flushToDatabaseStore: waitUntilChangesAreStored });
  provide(madeChanges, { handOver: handOverToWorker });
  startHandOvers();
  startHeavyWorkerClient(heavyWorkerAddress);
}
