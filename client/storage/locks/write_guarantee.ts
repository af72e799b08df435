import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { databaseErrorEvent, hasDatabaseError } from "../jobs/database_error.ts";
import { JobCategory } from "../jobs/job_categories.ts";
import { runJob, type SetDebugState } from "../jobs/run_job.ts";
import { graphIndexes, madeChanges } from "./needs.ts";
import { tabWriteSharedLock } from "./storage_locks.ts";
import { isWorker } from "./storage_mode.ts";
import { beginUserEdit, pauseUndoRecording } from "./undo_pause.ts";
import { waitUntilDoneRunningWindowReceivers } from "./window_receivers.ts";

export interface WriteGuaranteeOptions {
  /** Do not wait for the graphs of knowledge bases: for the code that loads them. */
  skipTinyGraphLoad?: boolean;
  /** Do not wait while changes from other windows are being applied. */
  skipWindowSyncBlock?: boolean;
  /** The writes of the body are not recorded for undo and redo. */
  pauseUndoRedo?: boolean;
  /** An edit of the user: it is recorded also while others pause that. */
  isUserEdit?: boolean;
  /** Collections may release documents from memory while this write is open. */
  allowClearingDocsFromMemoryStoreDuringRun?: boolean;
}

export type WriteBody<T> = (setDebugState: SetDebugState) => T | Promise<T>;

/** Writes whose body runs or waits for the write lock. */
let ongoing = 0;
let ongoingWithoutMemoryRelease = 0;
/** When the first of those that overlap has begun: the changes of all of them wait for the last one's end. */
let openSince = 0;
/** Changes on their way to the heavy worker. */
let handOvers = 0;
const runningHandOvers = new Set<Promise<void>>();
/** Set while no write is open and all changes have been handed over. */
const allFinishedFlag = new WaitableFlag("finishedAllWriteGuarantees", true);
const lastEndEvent = new EventHub<void>("lastWriteGuaranteeEnded");
let blockBroadcastAndReload = false;
const MOST_RECENT_WRITES = 50;
const recentWrites: string[] = [];
/** By name, the latest last. */
export const getRecentWrites = (): readonly string[] => recentWrites;

/**
 * Every write to a synced collection runs in the body of one. When the last open one ends, the changes of this thread go
 * to the heavy worker. They may nest and overlap. Never wait for a person inside.
 */
export function writeGuarantee<T>(name: string, body: WriteBody<T>): Promise<T>;
export function writeGuarantee<T>(name: string, options: WriteGuaranteeOptions, body: WriteBody<T>): Promise<T>;
export async function writeGuarantee<T>(
  name: string,
  optionsOrBody: WriteGuaranteeOptions | WriteBody<T>,
  bodyAfterOptions?: WriteBody<T>,
): Promise<T> {
  const [options, body] =
    typeof optionsOrBody === "function"
      ? [{} as WriteGuaranteeOptions, optionsOrBody]
      : [optionsOrBody, bodyAfterOptions!];
  if (!options.skipTinyGraphLoad) await graphIndexes().waitUntilAllTinyGraphLoaded();
  let endOfUndoOption = options.isUserEdit ? await beginUserEdit() : undefined;
  if (!options.skipWindowSyncBlock) await waitUntilDoneRunningWindowReceivers();

  recentWrites.push(name);
  if (recentWrites.length > MOST_RECENT_WRITES) recentWrites.shift();
  const blocksMemoryRelease = !options.allowClearingDocsFromMemoryStoreDuringRun;
  if (ongoing++ === 0) openSince = performance.now();
  if (blocksMemoryRelease) ongoingWithoutMemoryRelease++;
  allFinishedFlag.set(false);
  try {
    if (!isWorker) await holdWriteLock();
    if (options.pauseUndoRedo) endOfUndoOption ??= pauseUndoRecording();
    return await runJob(JobCategory.WRITING, name, { errorHandling: "propagate" }, body);
  } finally {
    endOfUndoOption?.();
    ongoing--;
    if (blocksMemoryRelease) ongoingWithoutMemoryRelease--;
    if (ongoing === 0) void endLast(name);
  }
}

/** Resolves when no write is open and the heavy worker has all changes of this thread. */
export async function waitUntilFinishedAllWriteGuarantees(reason: string): Promise<void> {
  if (allFinishedFlag.triggered) return;
  await runJob(JobCategory.WRITING, `waitUntilFinishedAllWriteGuarantees.${reason}`, () =>
    allFinishedFlag.waitUntilTrue(),
  );
}

/** Resolves when the heavy worker has what was handed over until now. Also inside a write, whose own changes come later. */
export async function waitUntilHandedOver(): Promise<void> {
  if (!hasDatabaseError()) await Promise.allSettled(runningHandOvers);
}

export function getNumOngoingWriteGuarantees(): number {
  return ongoing;
}

/** For how long changes have waited for the end of an open write. */
export function getLongestWriteMs(): number {
  return ongoing > 0 ? performance.now() - openSince : 0;
}

/** Runs once, in the moment when the last open write ends: nothing has changed since. */
export function registerOnNextWriteGuaranteeEndsCallback(callback: () => void): void {
  const remove = lastEndEvent.addListener(() => {
    remove();
    callback();
  });
}

/**
 * For large imports: the open write is not sent to the other windows. The application reloads when it ends, unless it has failed
 * and this is taken back.
 */
export function setBlockBroadcastAndForceReloadAfterEndWriteGuarantee(isBlocked = true): void {
  blockBroadcastAndReload = isBlocked;
}

export function getBlockBroadcastAndForceReloadAfterEndWriteGuarantee(): boolean {
  return blockBroadcastAndReload;
}

/** Whether collections may release documents from memory now. */
export function canClearZibFromReactiveStore(): boolean {
  return ongoingWithoutMemoryRelease === 0;
}

/**
 * For a long write, between steps that can stand alone: hands over what is changed so far. A crash before the end then takes
 * only the rest.
 */
export function handOverWhatIsDone(name: string): void {
  if (!blockBroadcastAndReload) void handOver(name);
}

/**
 * After a database error nothing goes to the heavy worker any more, and no lock is granted: the next page gets what is still
 * written here. So a write that waits for the lock in that moment goes on without it.
 */
async function holdWriteLock(): Promise<void> {
  if (hasDatabaseError()) return;
  let stopListening: (() => void) | undefined;
  const failure = new Promise<void>((resolve) => {
    stopListening = databaseErrorEvent.addListener(resolve);
  });
  await Promise.race([tabWriteSharedLock.acquire({ mode: "shared" }), failure]).finally(stopListening);
}

async function endLast(name: string): Promise<void> {
  lastEndEvent.dispatchEvent();
  await handOver(name);
}

async function handOver(name: string): Promise<void> {
  const options = { reloadAfterwards: blockBroadcastAndReload };
  // The heavy worker lives on after the windows have started anew.
  blockBroadcastAndReload = false;
  handOvers++;
  const running = runJob(JobCategory.WINDOW_SYNCING, `handOver.${name}`, () => madeChanges().handOver(name, options));
  runningHandOvers.add(running);
  try {
    await running;
  } catch {
    // The job has put this thread into the database-error state: no write counts as finished any more.
    return;
  } finally {
    runningHandOvers.delete(running);
  }
  handOvers--;
  // A write that began meanwhile took over the hold; its end looks here again.
  if (ongoing > 0 || handOvers > 0) return;
  if (!isWorker) await tabWriteSharedLock.release();
  if (ongoing === 0 && handOvers === 0) allFinishedFlag.set(true);
}
