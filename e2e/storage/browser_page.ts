/*
 * Starts the storage of a page that exists for tests, and hands its functions to them as a global.
 * The databases run in one worker and the heavy work goes to another, built from
 * `browser_worker.ts`. The collections come from the setup that this page has in common with that
 * worker.
 */
import wasmUrl from "@journeyapps/wa-sqlite/dist/wa-sqlite-async.wasm?url";
import { runDatabasesInBrowser } from "#client/storage/browser/database_worker_client.ts";
import { DatabaseFileLock } from "#client/storage/browser/file_lock.ts";
import { becomeOnlyWindow } from "#client/storage/browser/only_window.ts";
import { getFirstDatabaseErrorInfo, setDatabaseError } from "#client/storage/jobs/database_error.ts";
import { useHeavyWorker } from "#client/storage/locks/storage_mode.ts";
import { execQueries, execQuery } from "#client/storage/sqlite/databases.ts";
import { sqliteDebugInfo } from "#client/storage/sqlite/debug_info.ts";
import { sql } from "#client/storage/sqlite/sql.ts";
import { getTinygraphForCurrentKB, waitUntilAllTinyGraphLoaded } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { startWindowStorage } from "#client/storage/worker/start_window_storage.ts";
import { keepUnstoredChanges, waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import workerUrl from "#workers/database/main.ts?sharedworker&url";
import { zibs } from "./browser_setup.ts";
import heavyWorkerAddress from "./browser_worker.ts?sharedworker&url";
import { notes } from "./notes.ts";

runDatabasesInBrowser({ workerUrl, wasmUrl });
if (!useHeavyWorker) becomeOnlyWindow();
startWindowStorage(heavyWorkerAddress);

/** As the graph has them. */
async function childrenOf(owner: string, id: string): Promise<unknown[]> {
  // Called for its effect alone: the collection must exist before the wait below can include its
  // graph.
  zibs.lookup(owner);
  await waitUntilAllTinyGraphLoaded();
  const { graph, zibIdToNumberIdMapper: ids } = getTinygraphForCurrentKB(owner);
  const parent = await ids.getPresentNumberIdAsync(id);
  // A parent that the graph does not know has no children here, instead of being an error. The
  // graph gives them in no particular order, so they are sorted to be comparable with a fixed
  // list.
  return parent ? (await ids.getPresentStringIdsAsync(graph.forest.unorderedChildren(parent), "test")).sort() : [];
}

export const browserStorage = {
  DatabaseFileLock,
  childrenOf,
  execQueries,
  execQuery,
  getFirstDatabaseErrorInfo,
  keepUnstoredChanges,
  notes,
  setDatabaseError,
  sql,
  sqliteDebugInfo,
  waitUntilChangesAreStored,
  zibs,
};

// Functions given to `evaluate` cannot import modules, so they reach the storage through the
// global object.
Object.assign(globalThis, { storage: browserStorage, browserStorage });
