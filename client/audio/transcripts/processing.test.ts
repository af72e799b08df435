/*
 * Checks the estimate of the time left, the status of the steps, and how a page follows processing
 * that another window does. The last test replaces the storage, its events and the locks with
 * fakes, so that one page can play both windows.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  beginProcessing,
  estimateRemainingProcessingMinutes,
  followProcessing,
  processingStateOf,
  type RecordingProcessingState,
  recordingProcessingSteps,
  statusOfStep,
} from "./processing.ts";

// 600 seconds are 10 minutes. At "cleanup" two of four steps are done, which leaves 10 × 0.625 =
// 6.25. A quarter of the 4 minutes passed comes off, and 5.25 is rounded up to 6. After 90 minutes
// the result would be negative, so the minimum of 1 holds.
test.each([
  { seconds: 30, minutesPassed: undefined, left: 1 },
  { seconds: 600, activeStep: "cleanup", minutesPassed: 4, left: 6 },
  { seconds: 600, activeStep: "summary", minutesPassed: 90, left: 1 },
] as const)(
  "$seconds seconds of sound, $minutesPassed minutes later: $left left",
  ({ minutesPassed, left, ...given }) => {
    const startedAtMs = minutesPassed === undefined ? undefined : 0;
    const state = {
      recordingDurationSeconds: given.seconds,
      activeStep: "activeStep" in given ? given.activeStep : undefined,
    };
    expect(estimateRemainingProcessingMinutes({ ...state, startedAtMs }, 60_000 * (minutesPassed ?? 0))).toBe(left);
  },
);

const counts = { saving: 0, transcription: 0, cleanup: 0, summary: 0 };
test.each<[string, Partial<RecordingProcessingState>, string]>([
  ["the active one", { activeStep: "transcription" }, "done current upcoming upcoming"],
  [
    "a later one that is done",
    { activeStep: "transcription", completedSegmentCountByStep: { ...counts, cleanup: 2 } },
    "done current done upcoming",
  ],
  [
    "a failure",
    { activeStep: "cleanup", failure: { step: "cleanup", reason: "" }, status: "failure" },
    "done done failed upcoming",
  ],
  ["success", { status: "success" }, "done done done done"],
  ["nothing begun", {}, "upcoming upcoming upcoming upcoming"],
])("steps with %s", (_, changes, expected) => {
  // With two segments, a count of 2 makes a step done even while an earlier one is still active.
  const state = {
    status: "processing" as const,
    completedSegmentCountByStep: counts,
    totalSegmentCount: 2,
    ...changes,
  };
  expect(recordingProcessingSteps.map((step) => statusOfStep(step, state)).join(" ")).toBe(expected);
});

afterEach(() => vi.unstubAllGlobals());

test("what another window is at counts as interrupted only when that window is gone", async () => {
  const stored = new Map<string, string>();
  const windows = new EventTarget();
  let leave = () => {};
  const otherWindow = new Promise<void>((resolve) => (leave = resolve));
  vi.stubGlobal("document", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  // The other window holds the lock until `leave` is called. Only then does the callback that
  // reports an interruption run.
  vi.stubGlobal("navigator", { locks: { request: (_: string, run: () => unknown) => otherWindow.then(run) } });
  vi.stubGlobal("addEventListener", windows.addEventListener.bind(windows));
  vi.stubGlobal("removeEventListener", windows.removeEventListener.bind(windows));
  const statusOf = (id: string) => processingStateOf(id).status;

  for (const id of ["finished", "left"]) {
    beginProcessing(id, 1, 60);
    followProcessing(id);
  }
  // The entry is found by the id in its value, as the function that builds the keys isn't
  // exported.
  const [key, value] = [...stored].find(([, state]) => state.includes("finished"))!;
  const newValue = JSON.stringify({ ...JSON.parse(value), status: "success" });
  // Browsers send this event only to the other windows, so here it has to be dispatched by hand.
  windows.dispatchEvent(Object.assign(new Event("storage"), { key, newValue }));
  expect(["finished", "left"].map(statusOf)).toEqual(["success", "processing"]);
  // Both callbacks now get the lock. The one for "finished" sees that its state is no longer
  // "processing" and changes nothing.
  leave();
  await vi.waitFor(() => expect(statusOf("left")).toBe("failure"));
  expect(statusOf("finished")).toBe("success");
});
