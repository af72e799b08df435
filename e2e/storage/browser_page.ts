import wasmUrl from "@journeyapps/wa-sqlite/dist/wa-sqlite-async.wasm?url";
import { runDatabasesInBrowser } from "#client/storage/browser/database_worker_client.ts";
import { DatabaseFileLock } from "#client/storage/browser/file_lock.ts";
import { execQueries, execQuery } from "#client/storage/sqlite/databases.ts";
import { sqliteDebugInfo } from "#client/storage/sqlite/debug_info.ts";
import { sql } from "#client/storage/sqlite/sql.ts";
import { startWindowStorage } from "#client/storage/worker/start_window_storage.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import workerUrl from "#workers/database/main.ts?sharedworker&url";
import heavyWorkerAddress from "./browser_worker.ts?sharedworker&url";
import { notes } from "./notes.ts";

runDatabasesInBrowser({ workerUrl, wasmUrl });
startWindowStorage(heavyWorkerAddress);

export const browserStorage = {
  DatabaseFileLock,
  execQueries,
  execQuery,
  notes,
  sql,
  sqliteDebugInfo,
  waitUntilChangesAreStored,
};

Object.assign(globalThis, { storage: browserStorage, browserStorage });
