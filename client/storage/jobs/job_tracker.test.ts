/*
 * Checks the text list of running jobs and the delayed indicator under fake timers. Advancing the
 * clock fires the one-second refresh, which moves on both the listed durations and the indicator.
 * The tests share the tracker's module state, so each stops its jobs and lets one more refresh
 * pass.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { JobCategory } from "./job_categories.ts";
import {
  debugJobsAsString,
  forceUpdateActiveJobs,
  getActiveJobs__SLOW__,
  JobTracker,
  shouldDisplayLongJobsIndicatorDelayed,
} from "./job_tracker.ts";

beforeAll(() => {
  vi.useFakeTimers();
  // A job counts from the last refresh before it.
  forceUpdateActiveJobs();
});
afterAll(() => void vi.useRealTimers());

test("jobs are listed by category, equal ones counted", () => {
  const jobs = ["load", "load", "save"].map((name) => new JobTracker("Disk", name));
  jobs.push(new JobTracker("Net", "load"));
  // The state becomes part of the line's text, so the two equal names no longer fall into one
  // group.
  jobs[1].setDebugState("2");
  for (const job of jobs) job.start();
  vi.advanceTimersByTime(3000);
  const first = jobs[0]._id;
  expect(debugJobsAsString(getActiveJobs__SLOW__(Date.now()))).toBe(
    [
      "Disk ",
      ` - load (x1) (3.0 sec) (#${first})`,
      ` - load State: 2 (x1) (3.0 sec) (#${first + 1})`,
      ` - save (x1) (3.0 sec) (#${first + 2})`,
      "Net ",
      ` - load (x1) (3.0 sec) (#${first + 3})`,
    ].join("\n"),
  );
  for (const job of jobs) job.stop();
  vi.advanceTimersByTime(1000);
});

test.each([
  ["Disk", "load", true],
  ["Disk", "load-noSpinner", false],
  [JobCategory.SYNC, "load", false],
])("the indicator for long jobs: %s, %s", (category, name, isShown) => {
  const job = new JobTracker(category, name);
  job.start();
  vi.advanceTimersByTime(4000);
  expect(shouldDisplayLongJobsIndicatorDelayed.get()).toBe(false);
  // The refresh at 1 s starts the count: at 4 s it stands at 3 s, at 6 s it reaches the 5 s
  // needed.
  vi.advanceTimersByTime(3000);
  expect(shouldDisplayLongJobsIndicatorDelayed.get()).toBe(isShown);
  job.stop();
  // Stopping alone leaves the indicator as it is; the next refresh updates it.
  vi.advanceTimersByTime(1000);
  expect(shouldDisplayLongJobsIndicatorDelayed.get()).toBe(false);
});
