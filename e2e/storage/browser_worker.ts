/*
 * Starts a heavy worker that reaches its databases through the windows, with the test collections
 * defined first.
 */
import { reachDatabasesThroughWindows } from "#client/storage/browser/database_worker_client.ts";
import { startHeavyWorker } from "#client/storage/worker/start_heavy_worker.ts";
// These define the collections.
import "./browser_setup.ts";
import "./notes.ts";

reachDatabasesThroughWindows();
startHeavyWorker();
