/*
 * Checks that the voice and its volume come back as they were before being switched off, and that
 * the chosen microphone is the one requested. The provided `tutorVoice` reads and writes the
 * variables below, so the tests can see what was stored.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { tutorVoice } from "../needs.ts";
import { openMicrophone } from "./microphone.ts";
import { isZibbyVoiceOn, setZibbyVoiceOn, TutorVolume, voiceOutputEnabled } from "./tutor_voice.ts";

let volume = 1;
let readsContentAloud = false;
beforeEach(() => {
  volume = 1;
  provide(tutorVoice, {
    ...tutorVoice(),
    volume: () => volume,
    setVolume: (next) => void (volume = next),
    readsContentAloud: () => readsContentAloud,
    setReadsContentAloud: (next) => void (readsContentAloud = next),
  });
});

test("a voice that is switched on again speaks as it did before", () => {
  setZibbyVoiceOn(true);
  expect([voiceOutputEnabled.get(), readsContentAloud]).toEqual([true, true]);
  voiceOutputEnabled.set(false);
  setZibbyVoiceOn(false);
  // The second call finds both kinds off and must not remember that, or switching on would turn on
  // both.
  setZibbyVoiceOn(false);
  expect(isZibbyVoiceOn()).toBe(false);
  setZibbyVoiceOn(true);
  expect([voiceOutputEnabled.get(), readsContentAloud]).toEqual([false, true]);
});

test("silence ends with the volume from before the slider was drawn down", () => {
  const tutor = new TutorVolume();
  volume = 0.7;
  // Steps 100 ms apart are one drag, so reaching 0 remembers 0.7 from its start and not 0.2.
  [0.5, 0.2, 0].forEach((next, i) => void tutor.setVolume(next, 10_000 + 100 * i));
  tutor.toggleMute();
  expect(volume).toBe(0.7);
  tutor.toggleMute();
  tutor.toggleMute();
  expect(volume).toBe(0.7);
  // A new instance has seen no volume yet and falls back to 1.
  volume = 0;
  new TutorVolume().toggleMute();
  expect(volume).toBe(1);
});

test("the tutor listens with the microphone that the user has chosen", async () => {
  // The rejection ends the opening before it needs `navigator.locks`, which this stub lacks.
  const getUserMedia = vi.fn().mockRejectedValue(new Error("none here"));
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
  provide(tutorVoice, { ...tutorVoice(), microphoneId: async () => "headset" });
  await expect(openMicrophone({ onSamples() {}, onLost() {} })).rejects.toThrow("none here");
  expect(getUserMedia.mock.calls[0]![0].audio.deviceId).toEqual({ ideal: "headset" });
  vi.unstubAllGlobals();
});
