import { memoizeAsyncOnce } from "#client/runtime/waiting/memoize_async_once.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import {
  tryRunningConsumerJobs,
  tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__,
} from "../locks/consumer_jobs.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "../locks/write_guarantee.ts";
import { type BackgroundJob, type BackgroundJobManager, getBackgroundJobManagers } from "./background_job_manager.ts";
import { JobCategory } from "./job_categories.ts";
import { backgroundJobSets, localStore, type OpenKnowledgeBase } from "./needs.ts";
import { runJob, type SetDebugState } from "./run_job.ts";

const backgroundJobRunOneFlag = new WaitableFlag("backgroundJobRunOneFlag");

/** Everything that features ask of work behind the scenes. */
export const BackgroundJobs = {
  flushAllBackgroundJobs,
  tryRunningConsumerJobs,
  tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__,
  waitUntilFinishedAllWriteGuarantees,
  flushToDatabaseStore: (reason: string) => localStore().flushToDatabaseStore(reason),
};

/**
 * Brings derived fields up to date: runs all queued jobs, or the given ones, until none is left. Never call it from a
 * background job, which would wait for itself.
 */
export async function flushAllBackgroundJobs(
  debugName: string,
  jobs?: readonly BackgroundJob[],
  waitUntilFlushed = true,
): Promise<void> {
  for (const knowledgeBase of localStore().openKnowledgeBases()) {
    // Calls that overlap share a run, which may have been for other jobs than ours: look again afterwards.
    while (isQueued(jobs) && !knowledgeBase.isDeleted()) {
      await writeGuarantee(`flushAllBackgroundJobs.${debugName}`, (setDebugState) =>
        backgroundJobRunOneFlag.runOneSimultaneously(() => runQueued(knowledgeBase, jobs, setDebugState)),
      );
    }
  }
  if (!jobs && waitUntilFlushed) await waitUntilAllBackgroundJobsFlushed();
  tryRunningConsumerJobs();
}

function waitUntilAllBackgroundJobsFlushed(): Promise<void> {
  return runJob(JobCategory.BACKGROUND_JOBS, "waitUntilAllBackgroundJobsFlushed", () =>
    backgroundJobRunOneFlag.waitUntilFalse(),
  );
}

export function backgroundJobsFlushingOrWaiting(): boolean {
  return backgroundJobRunOneFlag.triggered || isQueued();
}

const zibManager = managerOnceEnabled("zibBackgroundJobManagerSingletonFlag", () =>
  backgroundJobSets().createZibBackgroundJobManager(),
);
const cardManager = managerOnceEnabled("cardBackgroundJobManagerSingletonFlag", () =>
  backgroundJobSets().createCardBackgroundJobManager(),
);
export const getZibBackgroundJobManager = zibManager.get;
export const enableZibBackgroundJobManager = zibManager.enable;
export const getCardBackgroundJobManager = cardManager.get;
export const enableCardBackgroundJobManager = cardManager.enable;

function isQueued(jobs?: readonly BackgroundJob[]): boolean {
  return getBackgroundJobManagers().some((manager) => manager.hasQueued(jobs));
}

async function runQueued(
  knowledgeBase: OpenKnowledgeBase,
  jobs: readonly BackgroundJob[] | undefined,
  setDebugState: SetDebugState,
): Promise<void> {
  setDebugState("Load missing");
  await knowledgeBase.waitUntilLoaded();
  for (let iteration = 0; isQueued(jobs) && !knowledgeBase.isDeleted(); iteration++) {
    setDebugState(`Iteration ${iteration}`);
    for (const manager of getBackgroundJobManagers()) await manager.flushAllBackgroundJobsInner(jobs);
  }
}

/** Makes the manager once, when it is first asked for after having been enabled. A failed attempt is forgotten. */
function managerOnceEnabled(flagName: string, create: () => Promise<BackgroundJobManager>) {
  const enabled = new WaitableFlag(flagName);
  const createOnce = memoizeAsyncOnce(create);
  return {
    enable: () => enabled.set(true),
    async get(): Promise<BackgroundJobManager> {
      await enabled.waitUntilTrue();
      return createOnce();
    },
  };
}
