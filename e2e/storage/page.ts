/*
 * Starts the storage engine in a test window and offers its functions as the global storage, where
 * the functions that tests evaluate find them. A window without the heavy worker first makes
 * itself the only one, then the storage starts with the worker's address. The global is set last,
 * and openWindow of StorageBrowser waits for it, so a test gets its page only when the steps
 * before have run.
 */
import { becomeOnlyWindow } from "#client/storage/browser/only_window.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getFirstDatabaseErrorInfo } from "#client/storage/jobs/database_error.ts";
import { getNumOpenTabs } from "#client/storage/locks/client_id.ts";
import { SharedLock } from "#client/storage/locks/shared_lock.ts";
import { tabWriteSharedLock, tinyGraphInitializeIdsSharedLock } from "#client/storage/locks/storage_locks.ts";
import { useHeavyWorker } from "#client/storage/locks/storage_mode.ts";
import { handOverWhatIsDone, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { refusedDatabases } from "#client/storage/sqlite/refused_writes.ts";
import { setSqliteServerState } from "#client/storage/sqlite/server_state.ts";
import { sql } from "#client/storage/sqlite/sql.ts";
import { BlobStreamReader } from "#client/storage/tinygraph/snapshots/blob_reader.ts";
import { getHeavyWorker } from "#client/storage/worker/heavy_worker_client.ts";
import { startWindowStorage } from "#client/storage/worker/start_window_storage.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import {
  hasUnstoredChanges,
  keepUnstoredChanges,
  keepWaitingChanges,
  waitUntilChangesAreStored,
} from "#client/storage/worker/window_hand_over.ts";
import { notes, writeInWorker } from "./notes.ts";
import heavyWorkerAddress from "./worker.ts?sharedworker&url";

// Without the worker each window would store by itself, so earlier windows have to stop before
// this one starts.
if (!useHeavyWorker) becomeOnlyWindow();
startWindowStorage(heavyWorkerAddress);

/**
 * The tests take the type of their global storage from this object, so a name added here is known
 * to them, too.
 */
export const storage = {
  BlobStreamReader,
  SharedLock,
  TabSyncedSession,
  execQuery,
  getFirstDatabaseErrorInfo,
  getHeavyWorker,
  getNumOpenTabs,
  handOverWhatIsDone,
  hasUnstoredChanges,
  keepUnstoredChanges,
  keepWaitingChanges,
  notes,
  refusedDatabases,
  setCurrentKnowledgeBaseId,
  setSqliteServerState,
  sql,
  tabWriteSharedLock,
  tinyGraphInitializeIdsSharedLock,
  waitUntilChangesAreStored,
  writeGuarantee,
  writeInWorker,
};

Object.assign(globalThis, { storage });
