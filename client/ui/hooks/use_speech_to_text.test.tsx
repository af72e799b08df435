/*
 * Tests how heard words are joined to a text, and how the hook treats silence. A provided fake
 * recognizer hands its listeners to the test, which then plays the speaker while fake timers stand
 * for the waiting.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { type SpeechListeners, speechRecognition } from "../needs.ts";
import { stubDocument } from "./fake_document.ts";
import { appendSpeech, useSpeechToText } from "./use_speech_to_text.ts";

test("what was heard takes the place of what it was first taken for", () => {
  let heard = { text: "Note: ", extra: "" };
  const texts = [
    ["hel", ""],
    ["hello wor", ""],
    ["", "hello world"],
  ].map(([interim, final]) => {
    // The result goes in again: "hel" is cut from "Note: hel" before "hello wor" is added, and the
    // final words leave an empty `extra`.
    heard = appendSpeech(heard, interim!, final!);
    return heard.text;
  });
  expect(texts).toEqual(["Note: hel", "Note: hello wor", "Note: hello world"]);
});

test("who says nothing more is told of it once, and speaking again in time prevents it", async () => {
  stubDocument();
  vi.useFakeTimers();
  let recognizer!: Required<SpeechListeners>;
  const stop = vi.fn();
  provide(speechRecognition, {
    listen(_language, _about, listeners) {
      recognizer = listeners as Required<SpeechListeners>;
      return { stop };
    },
  });
  const onNoSpeech = vi.fn();
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Listener isListening onNoSpeech={onNoSpeech} />));
  recognizer.onSpeechEnd();
  vi.advanceTimersByTime(9000);
  // Speaking after 9 of the 10 seconds clears the timer. The next 9 seconds count from the second
  // end, so 18 seconds pass without a call.
  recognizer.onSpeechStart();
  recognizer.onSpeechEnd();
  vi.advanceTimersByTime(9000);
  expect(onNoSpeech).not.toHaveBeenCalled();
  // The timer runs out after one more second and is not armed again, so the other 59 add no second
  // call.
  vi.advanceTimersByTime(60_000);
  expect(onNoSpeech).toHaveBeenCalledOnce();
  await act(async () => root.render(<Listener isListening={false} onNoSpeech={onNoSpeech} />));
  expect(stop).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

function Listener({ isListening, onNoSpeech }: { isListening: boolean; onNoSpeech(): void }) {
  useSpeechToText(isListening, "no note", { onResults() {}, onNoSpeech });
  return null;
}
