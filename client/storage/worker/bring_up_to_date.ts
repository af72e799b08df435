import { inBackground } from "../documents/in_background.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { getNumOpenTabs, isAnyWorkerAlive } from "../locks/client_id.ts";
import { surroundings } from "../locks/needs.ts";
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
  const isWritten = askUntilAnswered((worker) => worker.loadNewTab(owner)).then(({ electionValue, isImporting }) => {
    if (isImporting) inBackground(beginAnewIfTakenBack(owner, electionValue));
  });
  if (await isFirstThere()) inBackground(isWritten);
  else await isWritten;
}

/** Of an import that fails or is stopped nothing stays but what this window has read. The worker ends with it. */
async function beginAnewIfTakenBack(owner: KnowledgeBaseId, importingWorker: string): Promise<void> {
  // Answered when the import is over.
  const { electionValue } = await askUntilAnswered((worker) => worker.flushToDatabaseStore("import", [owner]));
  if (electionValue !== importingWorker) surroundings().reloadPage("importTakenBack");
}

/** Then nobody can have written, and the rows are read while the heavy worker is still on its way. */
async function isFirstThere(): Promise<boolean> {
  if (await wasAnyWorkerThere) return false;
  return (await getNumOpenTabs()).openOtherTabs === 0 && !heavyWorkerIsStartedFlag.triggered;
}
