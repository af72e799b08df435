/*
 * Runs hearAnswer against a fake recognizer and fake timers. The helper starts one round of
 * listening and hands out the listeners it was given, so that a test can play the recognizer's
 * part and move the time by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { type SpeechRecognizer, speechRecognition } from "#client/ui/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { hearAnswer } from "./heard_answer.ts";

type Listeners = Parameters<SpeechRecognizer>[2];

let takeBack: () => void;
afterEach(() => {
  takeBack();
  vi.useRealTimers();
});

function hear(signal = new AbortController().signal) {
  vi.useFakeTimers();
  let listeners!: Listeners;
  const stop = vi.fn();
  takeBack = provide(speechRecognition, {
    listen(_language, _about, given) {
      listeners = given;
      return { stop };
    },
  });
  // The order of the properties matters: hearAnswer calls listen at once, and only then is there a
  // value in listeners to return.
  return { answer: hearAnswer("no note", signal), listeners, stop };
}

test("an answer ends with a pause, not with a sentence", async () => {
  const { answer, listeners, stop } = hear();
  listeners.onResults("", "The nucleus. ");
  vi.advanceTimersByTime(1000);
  listeners.onResults("It holds", "");
  // Unfinished words extend the wait to 10000 ms, so 5000 ms of silence doesn't end the answer,
  // though a pause of 1500 ms would after finished ones.
  vi.advanceTimersByTime(5000);
  expect(stop).not.toHaveBeenCalled();
  listeners.onResults("", "It holds the DNA. ");
  vi.advanceTimersByTime(1500);
  expect(await answer).toBe("The nucleus. It holds the DNA.");
  expect(stop).toHaveBeenCalled();
});

test("who stops it keeps what was heard so far, and who says nothing isn't waited for", async () => {
  const end = new AbortController();
  const stopped = hear(end.signal);
  stopped.listeners.onResults("mito", "");
  end.abort();
  expect(await stopped.answer).toBe("mito");
  const silent = hear();
  vi.advanceTimersByTime(10_000);
  expect(await silent.answer).toBeUndefined();
});
