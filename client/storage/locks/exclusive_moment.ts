import { JobCategory } from "../jobs/job_categories.ts";
import { runJob } from "../jobs/run_job.ts";
import { tabWriteSharedLock } from "./storage_locks.ts";
import { isWorker } from "./storage_mode.ts";
import { waitUntilDoneRunningWindowReceivers } from "./window_receivers.ts";
import { waitUntilFinishedAllWriteGuarantees } from "./write_guarantee.ts";

/**
 * In the heavy worker: every change that a window stamped before the answered time has been taken in. What is to cover
 * everything up to some moment, such as a sync, goes up to this time less a millisecond.
 */
export async function getExclusiveWriteLockConsumerTimestamp(): Promise<number> {
  if (!isWorker) return Date.now();
  return runJob(JobCategory.LOCK, "getExclusiveWriteLockConsumerTimestamp", async (setDebugState) => {
    setDebugState("1 - lock");
    const time = await tabWriteSharedLock.waitToAcquireExclusiveLockAndImmediatelyRelease(() => Date.now());
    setDebugState("2 - window receivers");
    await waitUntilDoneRunningWindowReceivers();
    setDebugState("3 - write guarantees");
    await waitUntilFinishedAllWriteGuarantees("getExclusiveWriteLockConsumerTimestamp");
    return time;
  });
}
