import { ValueCell } from "#client/runtime/waiting/value_cell.ts";
import { askUntilAnswered } from "./heavy_worker_client.ts";
import { getWindowSyncModules } from "./window_sync_module.ts";

/** In a window: resolves when everything that the heavy worker has written until now shows here. */
export async function waitForWorkerWrites(): Promise<void> {
  const modules = getWindowSyncModules();
  const { workerWriteBatchCounter, keys } = await askUntilAnswered((worker) =>
    worker.announceWorkerWrites([...modules.keys()]),
  );
  await Promise.all(
    keys.map((key) =>
      modules
        .get(key)!
        .latestInformedBatch.whenAndGet((batch) => (batch >= workerWriteBatchCounter ? true : ValueCell.UNKNOWN)),
    ),
  );
}
