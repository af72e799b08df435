import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { withLaunchFacts } from "#libs/shared/launch_facts.ts";
import { tellsOfMissingNotes } from "#libs/shared/sqlite_wire.ts";
import { currentKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import { getKnowledgeBaseIdFromDatabaseName } from "../ids/database_name.ts";
import { isLocalKnowledgeBase, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { hasDatabaseError, setDatabaseError } from "../jobs/database_error.ts";
import { isAnyWorkerAlive } from "../locks/client_id.ts";
import { isWorker, useHeavyWorker } from "../locks/storage_mode.ts";
import { getSqliteServerState, sqliteServerStateChanged } from "../sqlite/server_state.ts";
import type { HeavyWorkerCommands } from "./heavy_worker_runtime.ts";
import { type CommandHandlers, type CommandsOf, Gigalink } from "./link/gigalink.ts";
import { HEAVY_WORKER_NAME } from "./link/linker_messages.ts";
import { SharedWorkerClientLinker, WorkerGoneError } from "./link/shared_worker_client_linker.ts";
import { markStartupPhase, reportStartupFailure } from "./link/startup_phases.ts";
import { reportWorkerError } from "./link/worker_error_report.ts";
import { currentWorkerName, replaceWorkerThatNeverComes } from "./lost_workers.ts";
import { forgetValuesOfEndedWorker, rebroadcastAllTabSyncedReactiveVars } from "./tab_synced_reactive_var.ts";
import { runTabFunction } from "./window_functions.ts";
import { gatherWorkerFacts } from "./worker_facts.ts";

const RETRY_MS = 100;
/**
 * The browser ends its workers when its network process ends. One that is asked for in that very moment may never get its
 * script, and every later attempt would be linked to that one.
 */
const RESTART_AFTER_MS = 500;
const LOOK_FOR_WORKER_MS = 1000;
const STARTUP_TIMEOUT_MS = 30_000;
/** A worker that gives up more often than this within a minute does not get better by being started again. */
const MAX_RESTARTS_A_MINUTE = 3;
/** Others are ended from outside. Each end of the browser's network process may take several, and harms no note. */
const MAX_SILENT_RESTARTS_A_MINUTE = 12;

/**
 * `extendedLifetime`: when the last window closes, the worker lives on for some seconds and writes what it has just been
 * given. Without it the edits of the last half second would be lost.
 */
const startWorker = (address: string) =>
  new SharedWorker(address, {
    type: "module",
    name: withLaunchFacts(currentWorkerName()),
    extendedLifetime: true,
  } as WorkerOptions);

/** The commands of the heavy worker as functions, and the link below them. */
export type HeavyWorkerClient = CommandsOf<HeavyWorkerCommands> & {
  [command: string]: (...args: any[]) => Promise<any>;
} & { readonly link: Gigalink<HeavyWorkerCommands> };

/** Set once the worker answers. */
export const heavyWorkerIsStartedFlag = new WaitableFlag("heavyWorkerIsStarted");
/** Set once the worker knows what it needs from a window, and at once in threads that start none. */
const heavyWorkerInitFlag = new WaitableFlag("heavyWorkerInitFlag", isWorker || !useHeavyWorker);
/** Told with each worker that this window gets to serve it, the first one too. */
export const heavyWorkerReadyEvent = new EventHub<void>("heavyWorkerReady");
export const heavyWorkerEndedEvent = new EventHub<void>("heavyWorkerEnded");
/** A worker has ended because it found the notes of this knowledge base missing, which this window does not show. */
export const notesMissingEvent = new EventHub<KnowledgeBaseId>("notesMissing");

let heavyWorkerClient: HeavyWorkerClient | undefined;

/** In a window. Waits until `startHeavyWorkerClient` has been called. */
export async function getHeavyWorker(): Promise<HeavyWorkerClient> {
  if (isWorker) throw new Error("Tried getting HeavyWorker in worker. ");
  for (let attempt = 1; !heavyWorkerClient; attempt++) {
    console.log("Couldn't get heavy worker", attempt);
    await sleep(RETRY_MS);
  }
  return heavyWorkerClient;
}

/**
 * For what may be asked twice: when a worker ends before it has answered, the next one is asked. Not for a window whose
 * database has failed: the question may be what the worker ended of, and other windows need the next one.
 */
export async function askUntilAnswered<T>(ask: (worker: HeavyWorkerClient) => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await ask(await getHeavyWorker());
    } catch (error) {
      if (!(error instanceof WorkerGoneError) || hasDatabaseError()) throw error;
    }
  }
}

/** Links this window to the worker that serves all windows, and to another one whenever that ends. */
export function startHeavyWorkerClient(address: string): void {
  markStartupPhase("client-module-evaluated");
  const restarts = new RestartLimit();
  let connections = 0;
  const handlers: CommandHandlers = {
    runTabFunction: (_sender, routeKey, name, args) => runTabFunction(routeKey, name, args),
    workerEnds: (_sender, message, restartSource, databaseName) =>
      restarts.noteReason({ message, restartSource, databaseName }),
  };
  const linker = new SharedWorkerClientLinker(HEAVY_WORKER_NAME, () => startWorker(address), {
    onConnected: () => {
      connections++;
      initialize().catch((error) => {
        // The next worker is initialised anew.
        if (!(error instanceof WorkerGoneError)) reportStartupFailure(error, linker.missedHeartbeats);
      });
    },
    onLog: (entry) => void reportWorkerError(HEAVY_WORKER_NAME, entry),
    onError(text) {
      addInMemoryLog("recent_worker_errors", text, { source: "worker_linker", workerName: HEAVY_WORKER_NAME });
      if (!heavyWorkerIsStartedFlag.triggered) reportStartupFailure(new Error(text), linker.missedHeartbeats);
    },
  });
  const link = new Gigalink<HeavyWorkerCommands>(handlers, linker);

  async function initialize(): Promise<void> {
    markStartupPhase("connected");
    heavyWorkerIsStartedFlag.set(true);
    const { lifeLock } = await restartingIfLost(link.send.initialize(gatherWorkerFacts(), getSqliteServerState()));
    markStartupPhase("initialized");
    // A new worker does not know what windows had set before.
    rebroadcastAllTabSyncedReactiveVars();
    heavyWorkerInitFlag.set(true);
    heavyWorkerReadyEvent.dispatchEvent();
    // The worker holds this lock for its whole life: we get it in the moment in which the worker is gone.
    await navigator.locks.request(lifeLock, { mode: "shared" }, () => {});
    heavyWorkerEndedEvent.dispatchEvent();
    forgetValuesOfEndedWorker();
    await sleep(RESTART_AFTER_MS);
    if (restarts.mayRestart()) restart("The worker ended");
  }

  function restart(reason: string): void {
    linker.restart(reason);
    awaitWorker();
  }

  function awaitWorker(): void {
    const before = connections;
    const hasCome = () => connections > before;
    void replaceWorkerThatNeverComes(hasCome, () => linker.restart("The worker never came"));
  }

  /** Until a worker has named its lock, only this notices its end. */
  async function restartingIfLost<T>(answer: Promise<T>): Promise<T> {
    let isAnswered = false;
    let wasMissing = false;
    const watch = setInterval(async () => {
      const isMissing = !(await isAnyWorkerAlive());
      // Twice: one that has just started may not hold its lock yet.
      if (isMissing && wasMissing && !isAnswered) {
        clearInterval(watch);
        if (restarts.mayRestart()) restart("The worker ended while it started");
      }
      wasMissing = isMissing;
    }, LOOK_FOR_WORKER_MS);
    return answer.finally(() => {
      isAnswered = true;
      clearInterval(watch);
    });
  }

  awaitWorker();
  heavyWorkerClient = Object.create(link.send, { link: { value: link } });
  // A command that its worker's end overtakes is not missed: the next worker learns everything at its start.
  const ignore = () => {};
  sqliteServerStateChanged.addListener((state) => void link.send.setSqliteServerState(state).catch(ignore));
  const tellFacts = () => void link.send.setWorkerFacts(gatherWorkerFacts()).catch(ignore);
  Tracker.runOnDepsChange(gatherWorkerFacts, tellFacts, "workerFacts");
  setTimeout(() => {
    if (heavyWorkerIsStartedFlag.triggered) return;
    reportStartupFailure(new Error(`Failed to start worker after ${STARTUP_TIMEOUT_MS} ms`), linker.missedHeartbeats);
  }, STARTUP_TIMEOUT_MS);
}

class RestartLimit {
  private ends: { time: number; isSilent: boolean }[] = [];
  /** Of the end that is under way. */
  private source?: string;
  private reason = { message: "The heavy worker keeps ending", restartSource: "ended", databaseName: "" };

  noteReason(reason: RestartLimit["reason"]): void {
    this.reason = reason;
    this.source = reason.restartSource;
  }

  mayRestart(): boolean {
    const { source } = this;
    this.source = undefined;
    // By that an import is taken back.
    if (source === "import") return true;
    const isSilent = source === undefined;
    if (!isSilent && this.areShownNotesMissing()) return this.giveUp();
    this.ends = [...this.ends.filter(({ time }) => Date.now() - time < 60_000), { time: Date.now(), isSilent }];
    const numSilent = this.ends.filter((end) => end.isSilent).length;
    if (this.ends.length - numSilent <= MAX_RESTARTS_A_MINUTE && numSilent <= MAX_SILENT_RESTARTS_A_MINUTE) return true;
    return this.giveUp();
  }

  /** Their disk may have been taken away. The next worker gets nothing more to write to it, and other windows go on. */
  private areShownNotesMissing(): boolean {
    const { message, databaseName } = this.reason;
    if (!databaseName || !tellsOfMissingNotes(message)) return false;
    const owner = getKnowledgeBaseIdFromDatabaseName(databaseName);
    if (owner === currentKnowledgeBaseId()) return true;
    if (isLocalKnowledgeBase(owner)) notesMissingEvent.dispatchEvent(owner);
    return false;
  }

  private giveUp(): false {
    const { message, restartSource, databaseName } = this.reason;
    setDatabaseError(`Need to restart tab. ${message}`, databaseName, undefined, {
      workerRestartSource: restartSource,
    });
    return false;
  }
}
