import { openStorage } from "#client/storage/documents/test_storage.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";

let endings: (() => Promise<void>)[] = [];

/** Before the server stops. */
export async function closeModels(): Promise<void> {
  for (const end of endings) await end();
  endings = [];
}

/** For tests: the model over a real database, as one thread has it. A second call is the application after a restart. */
export async function openModel(server: TestServer, role?: Parameters<typeof openStorage>[1]) {
  await closeModels();
  const storage = await openStorage(server, role);
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  // What follows a write a second later would meet the next test, or a server that has stopped.
  endings.push(() => waitUntilFinishedAllConsumerJobs().then(storage.flush));
  const { provide } = await import("#libs/shared/service.ts");
  const { undoRecorder } = await import("#client/storage/needs.ts");
  const { backgroundJobSets } = await import("#client/storage/jobs/needs.ts");
  const { enableZibBackgroundJobManager } = await import("#client/storage/jobs/background_jobs.ts");
  const { startWindowStorage } = await import("#client/storage/worker/start_window_storage.ts");
  const { createZibBackgroundJobManager } = await import("./zib/derived_fields.ts");
  const { undoHistory } = await import("./undo/undo_history.ts");
  const { registerBuiltInPowerups } = await import("./powerups/registry.ts");
  const zibs = await import("./zib/zib_collection.ts");
  provide(undoRecorder, undoHistory);
  provide(backgroundJobSets, { createZibBackgroundJobManager, createCardBackgroundJobManager: async () => undefined! });
  enableZibBackgroundJobManager();
  registerBuiltInPowerups([]);
  // In Node this one thread does everything, so no worker is started.
  startWindowStorage("");
  return { ...storage, ...zibs, undoHistory };
}
