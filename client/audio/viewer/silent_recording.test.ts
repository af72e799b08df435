/*
 * Takes one recording through a plain failure, a silent one and a further file, and asks after
 * each whether it counts as silent.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { appendAudioFileToRecordingDocument as append } from "../recording/recording_document.ts";
import { beginProcessing, failProcessing } from "../transcripts/processing.ts";
import { isKnownAsSilent } from "./silent_recording.ts";

test("a recording counts as silent only while a server has listened to all of its files", async () => {
  await registerBuiltInPowerups([]);
  const recording = (await openOutline("lecture"))("lecture");
  await append(recording, "one", 1000);
  beginProcessing("lecture", 1, 60);
  failProcessing("lecture", "The server is away.");
  // A failure that is not marked as silent says nothing about the sound.
  expect(isKnownAsSilent(recording)).toBe(false);
  failProcessing("lecture", "Nobody speaks.", "transcription", true);
  expect(isKnownAsSilent(recording)).toBe(true);
  await append(recording, "two", 2000);
  // The silent failure still stands, but it was for 1 file and the recording now has 2.
  expect(isKnownAsSilent(recording)).toBe(false);
});
