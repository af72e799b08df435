/*
 * Answers text-to-speech calls with silence: the plain call gives the address of a sound file, the
 * stream gives audio sized to the text, then the character times.
 */
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

const SAMPLES_A_SECOND = 8000;
const CHARACTERS_A_SECOND = 15;

/** Voices that say nothing, as long as a person would speak. */
export const speechAnswers = (backend: TestBackend): Answers => ({
  "/ai/text_to_speech": () => ({
    body: { url: `${backend.url}/stand_in/silence.wav`, fromCache: false, costInMillicents: 1 },
  }),
  "/ai/text_to_speech_stream": ({ body }) => ({ events: silenceFor(body.text) }),
});

export function* silenceFor(text: string): Generator<StreamEvent> {
  const characters = [...text];
  const durationSeconds = characters.length / CHARACTERS_A_SECOND;
  // Zero bytes, two to a sample. 30 characters last 2 seconds, so 16,000 samples in 32,000 bytes;
  // empty text gives no bytes.
  const data = Buffer.alloc(2 * Math.ceil(durationSeconds * SAMPLES_A_SECOND)).toString("base64");
  yield { t: "audio", data, sampleRate: SAMPLES_A_SECOND };
  const characterTimesMs = characters.map((_, index) => (1000 * index) / CHARACTERS_A_SECOND);
  yield { t: "done", characterTimesMs, durationSeconds };
}
