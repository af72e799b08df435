/*
 * Sets up storage for one window by filling the services that other code calls, in one of two
 * ways. A window that owns the local store flushes its database cache and runs consumer jobs
 * itself. Any other window hands its changes over to the heavy worker, and a flush there means
 * waiting until they are stored. Both kinds reload when a refresh is requested.
 */
import { refreshRequested } from "#client/runtime/window/refresh_other_tabs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { hasDatabaseError, setDatabaseError } from "../jobs/database_error.ts";
import { forceUpdateActiveJobs } from "../jobs/job_tracker.ts";
import { localStore } from "../jobs/needs.ts";
import { runJob } from "../jobs/run_job.ts";
import {
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "../local_store/device_key_value_store.ts";
import { getNumOpenTabs } from "../locks/client_id.ts";
import { tryRunningConsumerJobs } from "../locks/consumer_jobs.ts";
import { runConsumersNextTime } from "../locks/consumer_runner.ts";
import { madeChanges, surroundings } from "../locks/needs.ts";
import { hasTabWriteGuaranteeLockFlag, tabWriteSharedLock } from "../locks/storage_locks.ts";
import { ownsLocalStore } from "../locks/storage_mode.ts";
import { consumerJobs } from "../needs.ts";
import { addSyncHistoryLog, addToSyncHistoryGeneral } from "../sync/sync_history.ts";
import { startSyncInWindow } from "../sync/window_sync.ts";
import { lookForEarlierWorker } from "./bring_up_to_date.ts";
import { getHeavyWorker, heavyWorkerIsStartedFlag, startHeavyWorkerClient } from "./heavy_worker_client.ts";
import { openKnowledgeBases } from "./open_knowledge_bases.ts";
import { TabSyncedSession } from "./tab_synced_session.ts";
import { handOverToWorker, startHandOvers, waitUntilChangesAreStored } from "./window_hand_over.ts";

/**
 * Called once by each window, before anything reads or writes. The address is that of the built worker:
 * `import address from "#workers/heavy/main.ts?sharedworker&url"`.
 */
export function startWindowStorage(heavyWorkerAddress: string): void {
  // The helpers are a constant declared further down, so this function may only be called once the
  // module has been evaluated.
  Object.assign(globalThis, consoleHelpers);
  refreshRequested.addListener((debugName) => {
    surroundings().reloadPage(`broadcastChannel-${debugName}`, { force: true });
    setDatabaseError(`Need to refresh reload broadcast ${debugName}`, undefined, undefined, {
      source: "reload_broadcast",
    });
  });
  if (ownsLocalStore) {
    const flushToDatabaseStore = (reason: string, owners?: readonly KnowledgeBaseId[]) =>
      getDatabaseCache().flushToDatabaseStore(reason, owners);
    provide(localStore, { openKnowledgeBases, flushToDatabaseStore });
    provide(consumerJobs, { runConsumersNextTime });
    // Such a window starts no worker, no hand-over and no sync here, and leaves madeChanges
    // unfilled.
    return;
  }
  // The heavy worker makes the same check before it starts its side of the sync, so both sides
  // agree.
  if (backendBaseUrl) startSyncInWindow();
  // The same service as in the other branch, so callers need not know which kind of window they
  // run in.
  provide(localStore, { openKnowledgeBases, flushToDatabaseStore: waitUntilChangesAreStored });
  // In the heavy worker this service is filled with tellWindows, which goes the other way, from
  // the worker to the windows.
  provide(madeChanges, { handOver: handOverToWorker });
  startHandOvers();
  lookForEarlierWorker();
  // Comes last, so that the services and the hand-overs are in place before the worker is started.
  startHeavyWorkerClient(heavyWorkerAddress);
}

/** For people who look into a window's trouble from its console. */
const consoleHelpers = {
  TabSyncedSession,
  addToSyncHistoryForCollection: addSyncHistoryLog,
  addToSyncHistoryGeneral,
  forceUpdateActiveJobs,
  getDatabaseCache,
  getDatabaseStoreError: hasDatabaseError,
  getHeavyWorker,
  getIndexedDBKeyValue,
  getNumOpenTabs,
  hasTabWriteGuaranteeLockFlag,
  heavyWorkerIsStartedFlag,
  removeIndexedDBKeyValue,
  runJob,
  setDatabaseError,
  setIndexedDBKeyValue,
  tabWriteLock: tabWriteSharedLock,
  tryRunningConsumerJobsForAllRegisteredKBs: tryRunningConsumerJobs,
  waitUntilChangesAreStored,
};
