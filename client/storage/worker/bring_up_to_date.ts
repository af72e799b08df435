import { inBackground } from "../documents/in_background.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { getNumOpenTabs, isAnyWorkerAlive } from "../locks/client_id.ts";
import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";
import { askUntilAnswered, heavyWorkerIsStartedFlag } from "./heavy_worker_client.ts";
import { onlyWindow } from "./needs.ts";

let wasAnyWorkerThere: Promise<boolean> = Promise.resolve(true);

/** Called once, when a window starts, before it asks for the heavy worker. */
export function lookForEarlierWorker(): void {
  wasAnyWorkerThere = isAnyWorkerAlive();
}

/**
 * To be called in a window after its collections listen to the other windows and before they read their rows. The heavy
 * worker writes what it still holds: changes that nobody will tell this window of any more.
 */
export async function bringUpToDate(owner: KnowledgeBaseId): Promise<void> {
  if (isWorker) return;
  if (!useHeavyWorker) return onlyWindow().waitUntilAlone();
  const isWritten = askUntilAnswered((worker) => worker.loadNewTab(owner));
  if (await isFirstThere()) inBackground(isWritten);
  else await isWritten;
}

/** Then nobody can have written, and the rows are read while the heavy worker is still on its way. */
async function isFirstThere(): Promise<boolean> {
  if (await wasAnyWorkerThere) return false;
  return (await getNumOpenTabs()).openOtherTabs === 0 && !heavyWorkerIsStartedFlag.triggered;
}
