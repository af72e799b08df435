import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { RunStore } from "./run_store.ts";

/** One run of a pipeline, as developers look into it. */
export interface RecentRun {
  pipelineId: string;
  startedAt: number;
  store: RunStore;
}

/** Each keeps its whole output. */
const MOST_RUNS = 20;

/** The latest of this page, the newest first. There are none before the developer panel is opened. */
export const recentRuns = new ReactiveVar<readonly RecentRun[]>([], Object.is, "recentPipelineRuns");

export function recordRun(pipelineId: string, store: RunStore): void {
  const runs = recentRuns.getNonReactive();
  if (!Tracker.nonreactive(() => UserDataStore.devToolsOpen.get()) || runs.some((run) => run.store === store)) return;
  recentRuns.set([{ pipelineId, startedAt: currentTimeMs(), store }, ...runs].slice(0, MOST_RUNS));
}
