import { captureException } from "#client/diagnostics/error_reporter.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** Loads with the first look: the first screen doesn't wait for the rules of goals. */
const counting = new ReactiveVar<typeof import("./todays_count.ts") | undefined>(undefined, Object.is, "counting");
let isLoading = false;

export interface QueueCount {
  /** Cards to practise until today's goal is reached, and then until the next one. */
  toGoal: number;
  /** The same, but 0 once today's goal is reached. */
  remainingToDailyTarget: number;
  /** Today's cards. */
  due: number;
  /** With those beyond the day's limits that the user may want. */
  available: number;
  /** Until they are counted, all of this is 0. */
  isCounted: boolean;
}

const notCounted: QueueCount = { toGoal: 0, remainingToDailyTarget: 0, due: 0, available: 0, isCounted: false };

/** For the sidebar. */
export function useQueueCount(): QueueCount {
  return useTrackerReactive(readQueueCount, [], "queueCount");
}

/** Reactive. */
export function readQueueCount(): QueueCount {
  if (!isLoading) setTimeout(load, 0);
  isLoading = true;
  return counting.get()?.countQueue(currentKnowledgeBaseId()) ?? notCounted;
}

const LONGEST_COUNT_MS = 500;

/** Some may have become due since they were counted. During a long write the last count stands. */
export async function countAgain(): Promise<QueueCount> {
  await orAfter(LONGEST_COUNT_MS, counting.getNonReactive()?.recount());
  return Tracker.nonreactive(readQueueCount);
}

function load(): void {
  import("./todays_count.ts").then(counting.set.bind(counting), captureException);
}
