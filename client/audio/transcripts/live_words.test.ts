import { expect, test, vi } from "vitest";
import { LectureRecordingSession as session } from "../recording/recording_session.ts";
import { listenToSegment } from "./live_words.ts";

const dropTranscription = vi.hoisted(() => vi.fn());
const lines = vi.hoisted(() => ({ areOpen: true }));
vi.mock("../recording/recording_queue.ts", () => ({ recordingQueue: { dropTranscription } }));
vi.mock("./written_words.ts", () => ({ keepWords: vi.fn(), markAsWritten: vi.fn(), outlineOf: async () => "" }));
vi.mock("#client/model/zib/zib_lookup.ts", () => ({ getZibCollection: () => ({ findOneAsync: async () => ({}) }) }));
vi.mock("./listening_line.ts", () => ({
  async openListeningLine(_stream: unknown, _language: string, end: AbortSignal, { onReady, onTurn }: any) {
    if (lines.areOpen) onReady();
    onTurn({ transcript: "A cell has a membrane.", turn_order: 0, end_of_turn: true });
    await new Promise((resolve) => end.addEventListener("abort", resolve));
  },
}));

test.each([
  ["is not written down once more when all of it was heard", true, 1],
  ["is written down afterwards when nobody listened", false, 0],
])("what was said live %s", async (_, areOpen, dropped) => {
  const finished = vi.fn();
  vi.stubGlobal("navigator", {
    locks: { request: async (_name: string, run: () => unknown) => finished(await run()) },
  });
  dropTranscription.mockClear();
  lines.areOpen = areOpen;
  const listening = listenToSegment({ audioFileName: "a.webm", stream: {} as MediaStream });
  await listening.stop();
  session.segmentStored.dispatchEvent({ zibId: "recording", revision: 1, fileName: "a.webm", durationSeconds: 60 });
  await expect.poll(() => finished.mock.calls.length).toBe(1);
  expect(dropTranscription).toHaveBeenCalledTimes(dropped);
});
