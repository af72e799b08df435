import type { Database } from "../documents/database.ts";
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
export async function bringUpToDate(database: Database): Promise<void> {
  if (isWorker) return;
  if (!useHeavyWorker) return onlyWindow().waitUntilAlone();
  const { owner, hasStarted } = database;
  const isWritten = askUntilAnswered((worker) => worker.loadNewTab(owner)).then(({ electionValue, isImporting }) => {
    // The window that imports may need further collections for that.
    if (isImporting && !hasStarted) inBackground((database.importEnd = endOfImport(owner, electionValue)));
  });
  if (await isFirstThere()) inBackground(isWritten);
  else await isWritten;
}

async function endOfImport(owner: KnowledgeBaseId, importingWorker: string): Promise<void> {
  const { electionValue } = await askUntilAnswered((worker) => worker.flushToDatabaseStore("import", [owner]));
  if (electionValue === importingWorker) return;
  // It was taken back, for which its worker has ended. Nothing may follow from what this window has read.
  surroundings().reloadPage("importTakenBack");
  await new Promise(() => {});
}

/** Then nobody can have written, and the rows are read while the heavy worker is still on its way. */
async function isFirstThere(): Promise<boolean> {
  if (await wasAnyWorkerThere) return false;
  return (await getNumOpenTabs()).openOtherTabs === 0 && !heavyWorkerIsStartedFlag.triggered;
}
