/*
 * Runs `listenToSegment` against a fake listening line and checks what becomes of the heard words
 * once the file is stored. The mocks read two shared objects, `lines` and `notes`, so a case
 * steers the connection and the settings by changing them. The outcome shows in two places: the
 * last argument of `keepWords`, and whether the queued transcription is dropped.
 */
import { expect, test, vi } from "vitest";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LectureRecordingSession as session } from "../recording/recording_session.ts";
import { liveFiles } from "./live_turns.ts";
import { listenToSegment } from "./live_words.ts";
import { keepWords } from "./written_words.ts";

/**
 * The factories given to `vi.mock` run before the imports of this module, so what they use has to
 * come from `vi.hoisted`.
 */
const dropTranscription = vi.hoisted(() => vi.fn());
const stopTranscription = vi.hoisted(() => vi.fn());
const lines = vi.hoisted(() => ({ areOpen: true, begun: 0, ended: 0 }));
/**
 * Starts empty because `ReactiveVar` is not yet imported when this runs. The cases fill it in
 * before they listen.
 */
const notes = vi.hoisted(() => ({}) as { arePrivate: ReactiveVar<boolean>; areForAi: ReactiveVar<boolean> });
vi.mock("#client/settings/ai_features.ts", async (original) => ({
  ...(await original<object>()),
  enableAIFeatures: () => notes.areForAi.get(),
}));
vi.mock("../recording/recording_queue.ts", () => ({ recordingQueue: { dropTranscription } }));
vi.mock("../recording/recording_controller.ts", () => ({ GlobalAudioRecordingController: { stopTranscription } }));
vi.mock("../recording/private_recordings.ts", () => ({
  aboutRecording: async () => "no note",
  // The plain read serves the one check before listening. The reactive read below it is what makes
  // the watch in `listenToSegment` run again.
  isPrivateRecording: async () => notes.arePrivate.getNonReactive(),
  isShownAsPrivate: () => notes.arePrivate.get(),
  whyUnheard: async () => notes.arePrivate.getNonReactive() || !notes.areForAi.getNonReactive(),
}));
vi.mock("./written_words.ts", () => ({ keepWords: vi.fn(), markAsWritten: vi.fn(), outlineOf: async () => "" }));
vi.mock("#client/model/zib/zib_lookup.ts", () => ({ getZibCollection: () => ({ findOneAsync: async () => ({}) }) }));
vi.mock("./listening_line.ts", () => ({
  async openListeningLine(_stream: unknown, _about: unknown, _language: string, end: AbortSignal, given: any) {
    lines.begun++;
    // Without this call `turns.connected` never runs, so the turn below arrives but the file
    // doesn't count as heard as a whole.
    if (lines.areOpen) given.onReady();
    given.onTurn({ transcript: "A cell has a membrane.", turn_order: 0, end_of_turn: true });
    // The line stays open until the signal is aborted. If it returned sooner, `stayConnected`
    // would take that for an interruption and try again.
    await new Promise((resolve) => end.addEventListener("abort", resolve));
    lines.ended++;
  },
}));

// `dropped` also tells whether the words are kept as partial: 1 goes with `false`, 0 with `true`.
test.each([
  { what: "is not written down once more when all of it was heard", areOpen: true, dropped: 1 },
  { what: "is written down afterwards when nobody listened", areOpen: false, dropped: 0 },
  { what: "is all that is kept once the notes are private", areOpen: false, becomesPrivate: true, dropped: 1 },
  { what: "is all that is kept once AI is off", areOpen: false, losesAi: true, dropped: 1 },
  {
    what: "is written down afterwards when the notes were private for a while",
    areOpen: true,
    becomesPrivate: true,
    isOpenAgain: true,
    dropped: 0,
  },
])("what was said live $what", async ({ areOpen, becomesPrivate = false, dropped, isOpenAgain, losesAi = false }) => {
  const finished = vi.fn();
  // Grants the lock at once and calls `finished` only after `finishWords` is through, so waiting
  // for that call waits for all its steps.
  vi.stubGlobal("navigator", {
    locks: { request: async (_name: string, run: () => unknown) => finished(await run()) },
  });
  vi.clearAllMocks();
  Object.assign(lines, { areOpen, begun: 0, ended: 0 });
  Object.assign(notes, { arePrivate: new ReactiveVar(false), areForAi: new ReactiveVar(true) });
  const listening = listenToSegment({ audioFileName: "a.webm", stream: {} as MediaStream });
  await expect.poll(() => lines.begun).toBe(1);
  if (becomesPrivate || losesAi) {
    notes.arePrivate.set(becomesPrivate);
    notes.areForAi.set(!losesAi);
    // Nobody has stopped the recording.
    await expect.poll(() => lines.ended).toBe(1);
    // Opening the notes again doesn't bring the line back. The gap remains, and as the file may be
    // heard again, its transcription stays queued.
    if (isOpenAgain) notes.arePrivate.set(false);
  }
  expect(stopTranscription).toHaveBeenCalledTimes(becomesPrivate || losesAi ? 1 : 0);
  await listening.stop();
  session.segmentStored.dispatchEvent({ zibId: "recording", revision: 1, fileName: "a.webm", durationSeconds: 60 });
  await expect.poll(() => finished.mock.calls.length).toBe(1);
  expect(dropTranscription).toHaveBeenCalledTimes(dropped);
  // What was heard stays to be read until then.
  expect(vi.mocked(keepWords).mock.calls.map((given) => given[4])).toEqual([dropped === 0]);
});

test("what is still being stored stays on screen while the next recording begins", async () => {
  // This lock is never granted, so the first file remains in the state of being stored.
  vi.stubGlobal("navigator", { locks: { request: () => new Promise(() => {}) } });
  Object.assign(lines, { areOpen: true, begun: 0 });
  const first = listenToSegment({ audioFileName: "first.webm", stream: {} as MediaStream });
  await expect.poll(() => lines.begun).toBe(1);
  await first.stop();
  session.segmentStored.dispatchEvent({ zibId: "recording", revision: 1, fileName: "first.webm", durationSeconds: 60 });
  // `stop` comes before the recording is found, so no second line is opened.
  await listenToSegment({ audioFileName: "next.webm", stream: {} as MediaStream }).stop();
  const names = liveFiles.getNonReactive().map(({ fileName }) => fileName);
  expect(names).toEqual(["first.webm", "next.webm"]);
});
