/*
 * Drives real managers through the public flush, with one faked open knowledge base and jobs that
 * only write to `done`. `change` plays both halves of a document change, the snapshot before it
 * and the queueing after it, and the order of entries in `done` shows what ran when. Managers
 * enter a list shared by the whole module, so a flush also visits those of earlier tests, whose
 * queues are empty by then.
 */
import { beforeEach, expect, test } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { type BackgroundJob, BackgroundJobManager } from "./background_job_manager.ts";
import { backgroundJobsFlushingOrWaiting, flushAllBackgroundJobs } from "./background_jobs.ts";
import { localStore } from "./needs.ts";

// The flush loops over open knowledge bases: with none open it would run no job.
provide(localStore, {
  openKnowledgeBases: () => [{ owner: "kb", isDeleted: () => false, waitUntilLoaded: async () => {} }],
  flushToDatabaseStore: async () => {},
});

const done: string[] = [];
// Emptied in place, since the jobs push to this same array.
beforeEach(() => void (done.length = 0));

function job(name: string, properties: string[], options: Partial<BackgroundJob> = {}): BackgroundJob {
  return {
    properties,
    jobMergeKey: name,
    runInFirstWave: false,
    updatesExternalZib: false,
    upgradeVersion: 1,
    snapshotDataBeforeZibChange: (before) => before?.text,
    // Data such as "a>b" shows both that the snapshot was taken before the change and that the new
    // text arrived after it.
    getDataBeforeAddToQueue: (snapshot, zibId, after) => [{ zibId, data: `${snapshot}>${after?.text}` }],
    // The pause between the two entries lets jobs that run side by side interleave, so a wave that
    // did not wait would show.
    runJob: async (instances) => {
      done.push(`${name} starts`);
      await new Promise((resolve) => setTimeout(resolve, 1));
      done.push(`${name} ${instances.map(({ newValueData }) => newValueData).join()}`);
    },
    ...options,
  };
}

function change(manager: BackgroundJobManager, before: string, after: string): void {
  const stubs = manager.createSnapshotStubsBeforeZibChange("kb", {
    before: { text: before },
    changes: { text: after },
  });
  manager.finishConstructingJobInstances("kb", stubs, "zib", { text: after });
}

test("many changes of a Zib are one run of each job, first those of the first wave", async () => {
  const manager = new BackgroundJobManager("quanta", [
    job("late", ["text"]),
    job("early", ["text"], { runInFirstWave: true }),
  ]);
  change(manager, "a", "b");
  // Same job, knowledge base and Zib, hence the same merge key: this instance joins the list of
  // the first change, and each job gets both in one call.
  change(manager, "b", "c");
  await flushAllBackgroundJobs("test");
  expect(done).toEqual(["early starts", "early a>b,b>c", "late starts", "late a>b,b>c"]);
});

test("what a job queues while it runs is done too, also for callers that join a flush of other jobs", async () => {
  // No change touches this property, so the job runs only when `first` queues it.
  const second = job("second", ["never"]);
  const first = job("first", ["text"], {
    runJob: ([instance]) => {
      done.push("first");
      manager.addJobInstanceToQueue({ ...instance, job: second, instanceMergeKey: "kb.zib.second" });
    },
  });
  const other = job("other", ["text"]);
  const manager = new BackgroundJobManager("quanta", [first, second, other]);
  change(manager, "a", "b");
  // The overlapping calls may share a run made for `other` alone. The last one must then look
  // again, find `first` still queued, and go on until `second` is done as well.
  await Promise.all([
    flushAllBackgroundJobs("some", [other]),
    flushAllBackgroundJobs("others", [other]),
    flushAllBackgroundJobs("all"),
  ]);
  expect(done).toContain("first");
  // One run leaves two entries, its start and its end, so two means that it ran exactly once.
  expect(done.filter((entry) => entry.startsWith("second "))).toHaveLength(2);
  expect(backgroundJobsFlushingOrWaiting()).toBe(false);
});

test.each([
  ["an insert", { changes: { text: "a" } }, ["text", "external", "new"]],
  ["a removal concerns what had a value", { before: { other: 1 } }, ["other"]],
  ["changes for one property only", { before: {}, changes: { text: "a" }, onlyProperty: "text" }, ["external"]],
  ["a data upgrade", { before: {}, changes: { text: "a" }, upgradeVersion: 1 }, ["new"]],
])("which jobs a change concerns: %s", (_, context, names) => {
  // The job "text" is registered under several keys but expected once. The `undefined` entry
  // stands for a job left out and is skipped.
  const manager = new BackgroundJobManager("quanta", [
    job("text", ["text", "text.inner"]),
    job("external", ["text"], { updatesExternalZib: true }),
    job("new", ["text"], { upgradeVersion: 2 }),
    job("other", ["other"]),
    undefined,
  ]);
  const stubs = manager.createSnapshotStubsBeforeZibChange("kb", context);
  // Names come in the order of registration. For the upgrade from version 1 only "new", with
  // version 2, is greater; the others have 1.
  expect(stubs.map((stub) => stub.job.jobMergeKey)).toEqual(names);
});
