/*
 * Joins one line into another and then settles a sound that still names the joined line, so its
 * place has to be found through the merge history.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { settleRecordedFile } from "./recorded_files.ts";
import { recordingQueue } from "./recording_queue.ts";

vi.mock("#client/storage/worker/window_hand_over.ts", () => ({ waitUntilChangesAreStored: async () => {} }));

beforeEach(() => registerBuiltInPowerups([]));

test("a sound comes into the line with which its own was joined during the recording", async () => {
  const zib = await openOutline("above\nrecorded", { above: { key: ["Song ", { i: RichTextElementKind.AUDIO }] } });
  const { owner } = zib("above");
  await zib("above").merge(zib("recorded"));
  vi.spyOn(recordingQueue, "remove").mockResolvedValue();
  // Without shouldAutoTranscribe the entry ends in remove, whichever backend is set, so stubbing
  // that one call is enough.
  const entry = { audioFileName: "a.webm", knowledgeBaseId: owner, startTime: 1 };
  // The length must not be 0, or the sound would be forgotten instead of entered.
  const file = { append: async () => {}, finish: async () => ({ seconds: 3 }), remove: async () => {} };
  await settleRecordedFile({ ...entry, zibToStoreInlineAudioInAfterUpload: "recorded" }, file);
  expect(JSON.stringify(zib("above").key)).toContain("a.webm");
});
