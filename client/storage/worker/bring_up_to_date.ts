import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";
import { askUntilAnswered } from "./heavy_worker_client.ts";
import { onlyWindow } from "./needs.ts";

/**
 * To be called in a window after its collections listen to the other windows and before they read their rows. The heavy
 * worker writes what it still holds: changes that nobody will tell this window of any more.
 */
export async function bringUpToDate(): Promise<void> {
  if (isWorker) return;
  if (!useHeavyWorker) return onlyWindow().waitUntilAlone();
  await askUntilAnswered((worker) => worker.loadNewTab());
}
