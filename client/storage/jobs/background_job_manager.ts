import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { getPropertyMatchKeys, valueAtPath } from "../documents/nested_fields.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { JobCategory } from "./job_categories.ts";
import { runJob } from "./run_job.ts";

/** How many instance lists start at once. */
const CHUNK_SIZE = 101_000;

type Document = Record<string, any>;

/** Derives fields from others after a change. `S` is what it remembers of the document as it was. */
export interface BackgroundJob<S = any, D = any> {
  /** The property paths that it depends on. */
  readonly properties: readonly string[];
  /** Names the job: instances with equal keys are flushed together. */
  readonly jobMergeKey: string;
  readonly runInFirstWave: boolean;
  /** It writes to other Zibs than the changed one. */
  readonly updatesExternalZib: boolean;
  /** A change that a data upgrade makes concerns only jobs of a later version. */
  readonly upgradeVersion: number;
  /** Documents change in place: copy what is needed. */
  snapshotDataBeforeZibChange(before: Document | undefined): S;
  /** The Zibs to visit again, perhaps others than the changed one, each with data for it. `after` is absent after a removal. */
  getDataBeforeAddToQueue(snapshot: S, zibId: string, after: any): { zibId: string; data: D }[];
  /** Gets everything that was queued for one Zib, in order. It must not flush background jobs: it would wait for itself. */
  runJob(instances: JobInstance<D>[]): unknown;
}

export interface SnapshotStub {
  job: BackgroundJob;
  knowledgeBaseId: KnowledgeBaseId;
  data: unknown;
}

export interface JobInstance<D = any> {
  job: BackgroundJob;
  knowledgeBaseId: KnowledgeBaseId;
  instanceMergeKey: string;
  objectId: string;
  groundTruthZibAfterChanges: any;
  newValueData: D;
}

export interface ChangeContext {
  /** Absent for an insert. */
  before?: Document;
  /** Absent for a removal. */
  changes?: Document;
  /** Only jobs of exactly this property that write to other Zibs. */
  onlyProperty?: string;
  upgradeVersion?: number;
}

const managers: BackgroundJobManager[] = [];
const statisticsByJob = new Map<string, { runs: number; milliseconds: number }>();

/** Collects the jobs that the changes of one collection call for, and runs them in bulk when somebody flushes. */
export class BackgroundJobManager {
  readonly backgroundJobs: BackgroundJob[] = [];
  private readonly jobsByProperty = new Map<string, BackgroundJob[]>();
  /** By job, then by knowledge base and Zib. */
  private queue = new Map<string, Map<string, JobInstance[]>>();
  private readonly flushLock = new WaitableFlag("flushAllBackgroundJobsLock");
  /** For the jobs' own checks against doing the same twice in one flush. */
  dupeBackgroundJobChecker?: Set<unknown>;

  /** Managers with a lower priority number flush first. */
  constructor(
    readonly collectionName: string,
    jobs: readonly (BackgroundJob | undefined)[],
    readonly flushPriority = 0,
  ) {
    managers.push(this);
    managers.sort((a, b) => a.flushPriority - b.flushPriority);
    this.registerJobs(jobs);
  }

  registerJobs(jobs: readonly (BackgroundJob | undefined)[]): void {
    for (const job of jobs) {
      if (!job) continue;
      this.backgroundJobs.push(job);
      for (const key of new Set(job.properties.flatMap(getPropertyMatchKeys))) {
        const others = this.jobsByProperty.get(key);
        if (others) others.push(job);
        else this.jobsByProperty.set(key, [job]);
      }
    }
  }

  /** Before a change: what the jobs that it concerns must remember of the document as it is. */
  createSnapshotStubsBeforeZibChange(knowledgeBaseId: KnowledgeBaseId, change: ChangeContext): SnapshotStub[] {
    const { before } = change;
    return [...this.jobsConcernedBy(change)].map((job) => {
      return { job, knowledgeBaseId, data: job.snapshotDataBeforeZibChange(before) };
    });
  }

  /** After the change: queues what is to be done. */
  finishConstructingJobInstances(
    knowledgeBaseId: KnowledgeBaseId,
    stubs: readonly SnapshotStub[],
    zibId: string,
    after: unknown,
  ): void {
    for (const { job, data: snapshot } of stubs) {
      for (const { zibId: objectId, data } of job.getDataBeforeAddToQueue(snapshot, zibId, after)) {
        this.addJobInstanceToQueue({
          job,
          knowledgeBaseId,
          instanceMergeKey: `${knowledgeBaseId}.${objectId}.${job.jobMergeKey}`,
          objectId,
          groundTruthZibAfterChanges: after,
          newValueData: data,
        });
      }
    }
  }

  addJobInstanceToQueue(instance: JobInstance): void {
    const { jobMergeKey } = instance.job;
    let listsOfJob = this.queue.get(jobMergeKey);
    if (!listsOfJob) {
      listsOfJob = new Map();
      this.queue.set(jobMergeKey, listsOfJob);
    }
    const list = listsOfJob.get(instance.instanceMergeKey);
    if (list) list.push(instance);
    else listsOfJob.set(instance.instanceMergeKey, [instance]);
  }

  hasQueued(jobs?: readonly BackgroundJob[]): boolean {
    return jobs ? jobs.some((job) => this.queue.has(job.jobMergeKey)) : this.queue.size > 0;
  }

  /** Runs what is queued, of all jobs or the given ones. What the jobs queue meanwhile waits for the next call. */
  async flushAllBackgroundJobsInner(jobs?: readonly BackgroundJob[]): Promise<void> {
    if (!this.hasQueued(jobs)) return;
    await runJob(JobCategory.BACKGROUND_JOBS, "flushAllBackgroundJobsInner", async (setDebugState) => {
      setDebugState("Get lock");
      await this.flushLock.withLock(async () => {
        const lists = this.takeFromQueue(jobs);
        this.dupeBackgroundJobChecker = new Set();
        try {
          await runInChunks(lists.filter(isFirstWave), setDebugState);
          await runInChunks(
            lists.filter((list) => !isFirstWave(list)),
            setDebugState,
          );
        } finally {
          this.dupeBackgroundJobChecker = undefined;
        }
      });
      setDebugState("Fully Done");
    });
  }

  private jobsConcernedBy({ before, changes, onlyProperty, upgradeVersion }: ChangeContext): Set<BackgroundJob> {
    const concerned = new Set<BackgroundJob>();
    const add = (property: string, isConcerned: (job: BackgroundJob) => boolean) => {
      for (const job of this.jobsByProperty.get(property) ?? []) if (isConcerned(job)) concerned.add(job);
    };
    if (!changes) {
      for (const property of this.jobsByProperty.keys()) {
        if (before && valueAtPath(before, property) !== undefined) add(property, () => true);
      }
    } else if (onlyProperty !== undefined) {
      add(onlyProperty, (job) => job.updatesExternalZib);
    } else {
      const isConcerned = (job: BackgroundJob) => upgradeVersion === undefined || job.upgradeVersion > upgradeVersion;
      for (const property of Object.keys(changes).flatMap(getPropertyMatchKeys)) add(property, isConcerned);
    }
    return concerned;
  }

  private takeFromQueue(jobs?: readonly BackgroundJob[]): JobInstance[][] {
    const keys = jobs ? new Set(jobs.map((job) => job.jobMergeKey)) : [...this.queue.keys()];
    const lists: JobInstance[][] = [];
    for (const key of keys) {
      for (const list of this.queue.get(key)?.values() ?? []) lists.push(list);
      this.queue.delete(key);
    }
    return lists;
  }
}

/** In the order in which they flush. */
export function getBackgroundJobManagers(): readonly BackgroundJobManager[] {
  return managers;
}

/** How often each job ran, most often first. */
export function sortedCountPerBackgroundJobs(): [string, number][] {
  return sortedStatistics("runs");
}

/** How long each job took, waits included. */
export function sortedTimePerBackgroundJobs(): [string, number][] {
  return sortedStatistics("milliseconds");
}

function sortedStatistics(figure: "runs" | "milliseconds"): [string, number][] {
  const figures = [...statisticsByJob].map(([key, statistics]): [string, number] => [key, statistics[figure]]);
  return figures.sort(([, a], [, b]) => b - a);
}

function isFirstWave([first]: JobInstance[]): boolean {
  return first!.job.runInFirstWave;
}

async function runInChunks(lists: JobInstance[][], setDebugState: (state: string) => void): Promise<void> {
  const chunks = Math.ceil(lists.length / CHUNK_SIZE);
  for (let chunk = 0; chunk < chunks; chunk++) {
    if (chunk > 0) console.log("Flushing background jobs. Iteration", chunk, "Total chunks=", chunks);
    setDebugState(`Wait promises ${chunk}`);
    await Promise.all(lists.slice(chunk * CHUNK_SIZE, (chunk + 1) * CHUNK_SIZE).map(runList));
    if (chunk > 0) await waitOneTick();
  }
}

async function runList(instances: JobInstance[]): Promise<void> {
  const { job } = instances[0]!;
  const startedAt = performance.now();
  await runJob(JobCategory.BACKGROUND_JOBS, `backgroundJob- ${job.jobMergeKey}`, () => job.runJob(instances));
  const statistics = statisticsByJob.get(job.jobMergeKey) ?? { runs: 0, milliseconds: 0 };
  statistics.runs++;
  statistics.milliseconds += performance.now() - startedAt;
  statisticsByJob.set(job.jobMergeKey, statistics);
}
