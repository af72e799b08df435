import { setUpConsole } from "#client/diagnostics/console.ts";
import { setUpErrorReports } from "#client/diagnostics/error_reporter.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { reportWhoAsksForCurrentKnowledgeBase } from "../ids/current_knowledge_base.ts";
import { getDatabaseErrorDatabaseName } from "../jobs/database_error.ts";
import { localStore, workerLife } from "../jobs/needs.ts";
import { runConsumersNextTime } from "../locks/consumer_runner.ts";
import { madeChanges, surroundings } from "../locks/needs.ts";
import { waitUntilFinishedAllWriteGuarantees } from "../locks/write_guarantee.ts";
import { consumerJobs } from "../needs.ts";
import { startSyncInWorker } from "../sync/worker_sync.ts";
import { makeCommandHandlers } from "./heavy_worker_runtime.ts";
import { standForElection } from "./leader_election.ts";
import { type CommandHandlers, Gigalink } from "./link/gigalink.ts";
import { HEAVY_WORKER_NAME } from "./link/linker_messages.ts";
import { SharedWorkerLinker } from "./link/shared_worker_linker.ts";
import { wasGivenUp } from "./lost_workers.ts";
import { openKnowledgeBases } from "./open_knowledge_bases.ts";
import { setLinkToWindows, type WindowCommands } from "./window_calls.ts";
import { allCollections, broadcastMergedChanges } from "./worker_writes.ts";

/** How long the windows get to hear why the worker ends. */
const FAREWELL_MS = 50;
const LONGEST_WRITE_MS = 2000;

/** Called by the heavy worker's entry in its first task: windows are connecting already. */
export function startHeavyWorker(further: CommandHandlers = {}): void {
  setUpConsole();
  setUpErrorReports();
  reportWhoAsksForCurrentKnowledgeBase();
  const syncCommands = backendBaseUrl ? startSyncInWorker() : {};
  const commands = makeCommandHandlers({ ...syncCommands, ...further });
  const windows = new Gigalink<WindowCommands>(commands, new SharedWorkerLinker(HEAVY_WORKER_NAME));
  setLinkToWindows(windows);

  let isEnding = false;
  const restartHeavyWorker = (message: string, { restartSource }: { restartSource: string }) => {
    if (isEnding) return;
    isEnding = true;
    console.error("The heavy worker ends", message);
    // Windows that do not hear of it notice it by themselves.
    windows.sendToAll.workerEnds(message, restartSource, getDatabaseErrorDatabaseName()).catch(() => {});
    // The windows notice and start another, which gets everything again that this one has not stored.
    setTimeout(() => globalThis.close(), FAREWELL_MS);
  };
  provide(workerLife, { restartHeavyWorker });
  provide(surroundings, {
    reloadPage: (reason) => restartHeavyWorker(reason, { restartSource: "reload" }),
    showErrorToast: (text) => console.error(text),
  });
  provide(consumerJobs, { runConsumersNextTime });
  provide(localStore, {
    openKnowledgeBases,
    flushToDatabaseStore: (reason, owners) => getDatabaseCache().flushToDatabaseStore(reason, owners),
  });
  provide(madeChanges, { handOver: tellWindows });
  void wasGivenUp().then((isNeededNoLonger) => {
    if (isNeededNoLonger) globalThis.close();
    else
      void standForElection(
        () => restartHeavyWorker("Lost the lock of the heavy worker", { restartSource: "lock" }),
        () => void endUnlessLinked(windows),
      );
  });
}

/** A window that has just come would not notice the end, and wait for ever. */
async function endUnlessLinked(windows: Gigalink<WindowCommands>): Promise<void> {
  const isLinked = () => windows.getResponsiveRefs().length > 0;
  if (isLinked()) return;
  // Else half of what belongs together could be stored.
  await orAfter(LONGEST_WRITE_MS, waitUntilFinishedAllWriteGuarantees("neededNoLonger"));
  await getDatabaseCache().flushToDatabaseStore("neededNoLonger");
  if (!isLinked()) globalThis.close();
}

/** The worker's own writes. After a large import the windows read everything anew instead of being told. */
async function tellWindows(name: string, { reloadAfterwards }: { reloadAfterwards: boolean }): Promise<void> {
  if (!reloadAfterwards) return broadcastMergedChanges();
  for (const collection of allCollections()) collection.broadcastQueue.take();
  await getDatabaseCache().flushToDatabaseStore(name, []);
  refreshOtherTabs(`afterWrite.${name}`);
}
