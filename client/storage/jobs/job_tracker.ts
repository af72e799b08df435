import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import { JobCategory } from "./job_categories.ts";

const REFRESH_MS = 1000;
const INDICATOR_DELAY_MS = 5000;

/** A job whose name ends with this never lights the long-job indicator. */
const DONT_SHOW_SPINNER_FOR_THIS_SUFFIX = "-noSpinner";

/** The jobs that were running at the last refresh, at most a second ago. */
const activeJobsReactiveVar = new ReactiveVar<readonly JobTracker[]>([], undefined, "activeJobs");
export const shouldDisplayLongJobsIndicatorDelayed = new ReactiveVar(
  false,
  undefined,
  "shouldDisplayLongJobsIndicator",
);

const running = new Set<JobTracker>();
let nextId = 0;
let lastRefresh = Date.now();
let refreshInterval: ReturnType<typeof setInterval> | undefined;
/** Since when jobs that deserve the indicator have been listed without a gap. */
let longJobsSince: number | undefined;

/** One running job. */
export class JobTracker {
  /** The time of the last refresh before the job, not of its exact start: after a quiet time it lies far back. */
  readonly startTime = lastRefresh;
  readonly _id = nextId++;
  debugState: unknown;

  constructor(
    readonly category: string,
    readonly name: string,
  ) {}

  setDebugState(state: unknown): void {
    this.debugState = state;
  }

  start(): void {
    running.add(this);
    refreshInterval ??= unreferenced(setInterval(refreshWhileRunning, REFRESH_MS));
  }

  stop(): void {
    running.delete(this);
  }

  nameAndState(): string {
    return this.debugState === undefined ? this.name : `${this.name} State: ${this.debugState}`;
  }
}

/** Running jobs that started before the cut-off. Pass the current time for all of them. */
export function getActiveJobs__SLOW__(cutoff = lastRefresh): JobTracker[] {
  return [...running].filter((job) => job.startTime < cutoff);
}

/** Lists jobs for debug reports, a block for each category, equal lines counted. */
export function debugJobsAsString(jobs: readonly JobTracker[]): string {
  return [...groupedBy(jobs, (job) => job.category)]
    .map(([category, inCategory]) => `${category} \n${describeLines(inCategory)}`)
    .join("\n");
}

/** Seconds since the earliest start, with one decimal. */
function numSecsJobHasBeenRunning(jobs: readonly JobTracker[]): string {
  const earliest = jobs.reduce((time, job) => Math.min(time, job.startTime), lastRefresh);
  return ((lastRefresh - earliest) / 1000).toFixed(1);
}

export function forceUpdateActiveJobs(): void {
  lastRefresh = Date.now();
  const active = getActiveJobs__SLOW__(lastRefresh);
  activeJobsReactiveVar.set(active);
  longJobsSince = active.some(deservesIndicator) ? (longJobsSince ?? lastRefresh) : undefined;
  shouldDisplayLongJobsIndicatorDelayed.set(
    longJobsSince !== undefined && lastRefresh - longJobsSince >= INDICATOR_DELAY_MS,
  );
}

function refreshWhileRunning(): void {
  forceUpdateActiveJobs();
  if (running.size > 0) return;
  clearInterval(refreshInterval);
  refreshInterval = undefined;
}

function deservesIndicator(job: JobTracker): boolean {
  return job.category !== JobCategory.SYNC && !job.name.endsWith(DONT_SHOW_SPINNER_FOR_THIS_SUFFIX);
}

function describeLines(jobs: readonly JobTracker[]): string {
  const smallestId = (group: readonly JobTracker[]) => Math.min(...group.map((job) => job._id));
  return [...groupedBy(jobs, (job) => job.nameAndState())]
    .sort(([, a], [, b]) => smallestId(a) - smallestId(b))
    .map(
      ([text, group]) =>
        ` - ${text} (x${group.length}) (${numSecsJobHasBeenRunning(group)} sec) (#${smallestId(group)})`,
    )
    .join("\n");
}

/** In Node a forgotten interval keeps the process alive. */
function unreferenced<T>(timer: T): T {
  (timer as { unref?(): void }).unref?.();
  return timer;
}
