/*
 * These tests drive `MadeVoices` with a `make` that the test finishes by hand, so that every order
 * of asking, giving up and hearing can be played out. The first three look at one shared request:
 * who keeps it alive, what it keeps and what latecomers hear. The last checks how `wordFinder`
 * turns a time into a stretch of the text.
 */
import { expect, test, vi } from "vitest";
import { type MadeVoice, MadeVoices, wordFinder } from "./made_voice.ts";

const voice: MadeVoice = { characterTimesMs: [], durationSeconds: 1 };

/**
 * `requests` holds one entry for each call of `make`. Its promise settles only through `finish`,
 * and an abort leaves it pending, so a load that ends early does so by its own signal.
 */
function makeSlowly() {
  const requests: { signal: AbortSignal; say(sample: number): void; finish(): void }[] = [];
  const make = vi.fn(
    (_text: string, _language: string, signal: AbortSignal, onSamples: (samples: Uint8Array, rate: number) => void) =>
      new Promise<MadeVoice>((resolve) =>
        requests.push({ signal, say: (sample) => onSamples(Uint8Array.of(sample), 1), finish: () => resolve(voice) }),
      ),
  );
  return { voices: new MadeVoices(make), make, requests };
}

test("who asks for the same text shares one voice, which is given up with the last of them", async () => {
  const { voices, make, requests } = makeSlowly();
  const [first, second] = [new AbortController(), new AbortController()];
  const loads = [first, second].map(({ signal }) =>
    voices.load("Cells", "en", signal, () => {}).catch(() => "given up"),
  );
  first.abort();
  expect(await loads[0]).toBe("given up");
  // The count of those waiting went from 2 to 1, which is enough to keep the request.
  expect(requests[0]!.signal.aborted).toBe(false);
  second.abort();
  await loads[1];
  expect(requests[0]!.signal.aborted).toBe(true);
  void voices.load("Cells", "es", new AbortController().signal, () => {});
  expect(make).toHaveBeenCalledTimes(2);
});

test("what was asked for ahead is there later, also when somebody has given up on it", async () => {
  const { voices, make, requests } = makeSlowly();
  voices.prefetch("Cells", "en");
  const impatient = new AbortController();
  const load = voices.load("Cells", "en", impatient.signal, () => {}).catch(() => "given up");
  impatient.abort();
  await load;
  // This sample comes while nobody listens. The entry survives because it was asked for ahead, and
  // it keeps the sample for the load below.
  requests[0]!.say(1);
  requests[0]!.finish();
  const heard: number[] = [];
  const later = voices.load("Cells", "en", new AbortController().signal, ([sample]) => heard.push(sample!));
  expect(await later).toBe(voice);
  expect(heard).toEqual([1]);
  expect(make).toHaveBeenCalledOnce();
});

test("who comes in the middle hears all of it, in order", () => {
  const { voices, requests } = makeSlowly();
  const heard = ["", ""];
  const hear = (who: number) =>
    void voices.load("Cells", "en", new AbortController().signal, ([sample]) => void (heard[who] += sample));
  hear(0);
  requests[0]!.say(1);
  hear(1);
  requests[0]!.say(2);
  expect(heard).toEqual(["12", "12"]);
});

test.each([
  { now: 0, word: "A" },
  { now: 250, word: "🧫cell" },
  { now: 9000, word: "divides" },
])("after $now ms the word is $word", ({ now, word }) => {
  // The emoji is one character in the times but two units in the string. At 250 ms the last time
  // reached is 200, at index 2, and the word runs from 2 to 8.
  const text = "A 🧫cell divides";
  const spoken = wordFinder(
    text,
    [...text].map((_, index) => 100 * index),
  )(now)!;
  expect(text.slice(spoken.start, spoken.end)).toBe(word);
});
