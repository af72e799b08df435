import type { HeavyFunction } from "#client/storage/worker/needs.ts";

/** What the functions of `heavyWorkerFunctions` run, by their names. Each module is loaded at the first call. */
export const functionModules: Record<string, () => Promise<HeavyFunction>> = {
  tryRunningConsumerJobsForAllRegisteredKBs: async () =>
    (await import("#client/storage/locks/consumer_runner.ts")).finishConsumerJobs,
};
