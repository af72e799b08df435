/*
 * Shows the work behind the screens: locks, counters, background jobs and experiments. Most of the
 * figures are plain values that announce no change, so `LocksView` and `PerformanceView` read them
 * again on every timed redraw. Figures that come as promises take another path: the write lock is
 * polled into state, and the worker's times are fetched only for the console. The experiment views
 * also write, through overrides and a flag that affect the running app.
 */
import { type ReactElement, useEffect, useState } from "react";
import { performanceTrackers, VIEW_PREFIX } from "#client/runtime/signals/performance_trackers.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getHeldLockKeys } from "#client/runtime/waiting/named_locks.ts";
import { AB_N_TESTS } from "#client/settings/experiments/ab_tests.ts";
import { EXPERIMENTS } from "#client/settings/experiments/experiment_definitions.ts";
import { type ExperimentKey, ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { forceShowExperimentsFlag, setExperimentOverride } from "#client/settings/experiments/experiment_overrides.ts";
import { getTestExperimentForUser, useIsInExperiment } from "#client/settings/experiments/experiments.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import {
  sortedCountPerBackgroundJobs,
  sortedTimePerBackgroundJobs,
} from "#client/storage/jobs/background_job_manager.ts";
import { tabWriteSharedLock } from "#client/storage/locks/storage_locks.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import type { readWorkTimes } from "#client/storage/worker/worker_report.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ExperimentNameDisplay } from "#client/ui/usage/experiment_views.tsx";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { getHeldFlags } from "#libs/shared/simple_flag.ts";
import { useRedrawing } from "./editor_sections.tsx";

export function LocksView(): ReactElement {
  useRedrawing();
  const [writeLock, setWriteLock] = useState("");
  // The write lock's info arrives as a promise, so it can't be read during render like the keys
  // and flags. It is fetched at once and then every second, while the rest is redrawn by
  // `useRedrawing`.
  useEffect(() => {
    const read = () => void tabWriteSharedLock.getDebugInfo().then(setWriteLock);
    read();
    const timer = setInterval(read, 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <>
      <p>
        Note: This info can be obtained from users by asking them to press the "copy debug info" button on the
        LongWriteIndicator.
      </p>
      <b>Held Lock Keys:</b>
      <JsonViewer src={getHeldLockKeys()} displayArrayKey={false} />
      <b>Held Flags:</b>
      <JsonViewer src={getHeldFlags()} displayArrayKey={false} />
      <pre className="whitespace-pre-wrap text-xs [overflow-wrap:anywhere]">{writeLock}</pre>
    </>
  );
}

/**
 * Adds up the second item of each pair: `[["a", 3], ["b", 2]]` gives 5, and an empty list gives 0.
 */
const sumOf = (entries: readonly [string, number][]) => entries.reduce((sum, [, value]) => sum + value, 0);
/**
 * Held by the module, so it outlives the section being closed and opened again.
 */
let lastPrintedCount = 0;
/**
 * Bound by name: only the type of `readWorkTimes` is imported, so the string has to match the name
 * under which the function is known.
 */
const workTimesOfWorker = registerHeavyFunction<[], ReturnType<typeof readWorkTimes>>("readWorkTimes", {
  atOnce: true,
});

/** Only when something has run since the last time. */
async function printPerformanceToConsole(): Promise<void> {
  const counts = sortedCountPerBackgroundJobs();
  const times = sortedTimePerBackgroundJobs();
  // The total of the counts tells whether a job has run. If it was 5 at the last print and is 5
  // now, nothing is printed.
  if (sumOf(counts) === lastPrintedCount) return;
  // Set before waiting for the worker, so a second press in the meantime returns early and doesn't
  // print the same figures twice.
  lastPrintedCount = sumOf(counts);
  const { saving, syncPhases, consumers } = await workTimesOfWorker();
  console.log("Time saving to database", saving);
  console.log("Time per sync phase", syncPhases);
  const ofOthers = times.filter(([name]) => !name.includes("updating-"));
  // Two totals come before the list: the first without jobs whose name contains `updating-`, the
  // second with all of them. With 30 ms in such jobs and 70 ms in others it prints 70 and 100.
  console.log("Time per background job", sumOf(ofOthers), sumOf(times), times);
  console.log("Count per background job", sumOf(counts), counts);
  console.log("Time per consumer", sumOf(consumers), consumers);
}

export function PerformanceView(): ReactElement {
  useRedrawing();
  const { consoleTimeHierarchyTree, consoleTimePerformanceTrackers } = FastSession;
  const { counts } = performanceTrackers;
  // Splits the counters by prefix in two passes, views first, each sorted with the highest count
  // on top. Spreading the map makes a new array, so sorting doesn't touch the live counters.
  const [ofViews, others] = [true, false].map((isOfView) =>
    [...counts].filter(([name]) => name.startsWith(VIEW_PREFIX) === isOfView).sort(([, a], [, b]) => b - a),
  );
  return (
    <>
      <Checkbox
        label="Performance trace all hierarchy editor times"
        checked={consoleTimeHierarchyTree.useHook()}
        onChange={(isOn) => consoleTimeHierarchyTree.set(isOn)}
      />
      <Checkbox
        label="Performance trackers count"
        checked={consoleTimePerformanceTrackers.useHook()}
        onChange={(isOn) => {
          // Two places must agree: `isCounting` is the switch on the trackers, and the session
          // setting is what the checkbox shows. Setting only one would leave the box and the
          // counting out of step.
          performanceTrackers.isCounting = isOn;
          consoleTimePerformanceTrackers.set(isOn);
        }}
      />
      <TrackerCounts counts={others!} />
      <TrackerCounts counts={ofViews!} />
      <Button size="small" className="self-start" disabled={counts.size === 0} onClick={() => counts.clear()}>
        Clear performance counters
      </Button>
      <b>Reactive readings: a count that only grows is a leak</b>
      <JsonViewer
        src={Object.fromEntries(Tracker.liveComputations().map(({ name, count }) => [name, count]))}
        collapsed
      />
      <b>Time per background job</b>
      <JsonViewer src={Object.fromEntries(sortedTimePerBackgroundJobs())} />
      <b>Count per background job</b>
      <JsonViewer src={Object.fromEntries(sortedCountPerBackgroundJobs())} />
      <Button size="small" className="self-start" onClick={() => void printPerformanceToConsole()}>
        Print to console
      </Button>
    </>
  );
}

/**
 * Draws nothing for an empty list, so no empty box remains after the counters are cleared. The
 * names come from the keys of a map, which makes them unique as React keys.
 */
function TrackerCounts({ counts }: { counts: readonly [name: string, count: number][] }): ReactElement | null {
  if (counts.length === 0) return null;
  return (
    <ul className="max-h-60 overflow-y-auto text-xs">
      {counts.map(([name, count]) => (
        <li key={name}>
          <b>{name}</b> - {count}
        </li>
      ))}
    </ul>
  );
}

export function ExperimentsView(): ReactElement {
  // The flag is no React state, so its value is copied here once and both are set together on each
  // change.
  const [isForced, setForced] = useState(forceShowExperimentsFlag.triggered);
  // `isForced` isn't used in the reading, but as a dependency it makes the reading run again after
  // the flag was switched. A test that gives no experiment for this user is shown as "Not in
  // test".
  const tests = useReactive(
    () =>
      Object.fromEntries(
        Object.keys(AB_N_TESTS).map((name) => [name, getTestExperimentForUser(name) ?? "Not in test"]),
      ),
    [isForced],
    "devToolTests",
  );
  return (
    <>
      <Checkbox
        label="Force show experiments even if not in their active date ranges (must still be checked below)"
        checked={isForced}
        onChange={(next) => {
          // The flag comes first, so that it already has its new value when `setForced` leads to
          // the next reading.
          forceShowExperimentsFlag.set(next);
          setForced(next);
        }}
      />
      <b>Tests</b>
      <JsonViewer src={tests} />
      {Object.values(ExperimentKeys).map((key) => (
        <Experiment key={key} experimentKey={key} />
      ))}
    </>
  );
}

function Experiment({ experimentKey }: { experimentKey: ExperimentKey }): ReactElement {
  const definition = EXPERIMENTS[experimentKey];
  // Must stay above the early return: hooks have to run on each render, also for a key without a
  // definition.
  const isIn = useIsInExperiment(experimentKey);
  if (!definition) return <span>missing</span>;
  const copyLink = async () => {
    // One slash at the end is dropped, because the path below brings its own. If no base remains,
    // the link uses the app's own scheme, whose single slash joins with that of the path to make
    // the usual two.
    const base = webAppBaseUrl.replace(/\/$/, "");
    await navigator.clipboard.writeText(`${base || "kessaro:/"}/try_onboarding/${experimentKey}`);
    // Reached only after the clipboard has taken the text, since the write is awaited.
    toast.info("Link copied to clipboard. It works for who is signed out, and then makes an account.");
  };
  return (
    <div className="flex items-center gap-2">
      <span className="min-w-0 flex-1 truncate">
        <ExperimentNameDisplay experimentKey={experimentKey} /> ({definition.type})
      </span>
      <Checkbox label="Enabled" checked={isIn} onChange={(next) => setExperimentOverride(experimentKey, next)} />
      <Button size="small" kind="quiet" onClick={() => void copyLink()}>
        Copy Link
      </Button>
    </div>
  );
}
