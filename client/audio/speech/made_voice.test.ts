import { expect, test, vi } from "vitest";
import { type MadeVoice, MadeVoices, wordFinder } from "./made_voice.ts";

const voice: MadeVoice = { wav: new Blob(), characterTimesMs: [], durationSeconds: 1 };

function makeSlowly() {
  const requests: { signal: AbortSignal; finish(): void }[] = [];
  const make = vi.fn(
    (_text: string, _language: string, signal: AbortSignal) =>
      new Promise<MadeVoice>((resolve) => requests.push({ signal, finish: () => resolve(voice) })),
  );
  return { voices: new MadeVoices(make), make, requests };
}

test("who asks for the same text shares one voice, which is given up with the last of them", async () => {
  const { voices, make, requests } = makeSlowly();
  const [first, second] = [new AbortController(), new AbortController()];
  const loads = [first, second].map(({ signal }) => voices.load("Cells", "en", signal).catch(() => "given up"));
  first.abort();
  expect(await loads[0]).toBe("given up");
  expect(requests[0]!.signal.aborted).toBe(false);
  second.abort();
  await loads[1];
  expect(requests[0]!.signal.aborted).toBe(true);
  void voices.load("Cells", "es", new AbortController().signal);
  expect(make).toHaveBeenCalledTimes(2);
});

test("what was asked for ahead is there later, also when somebody has given up on it", async () => {
  const { voices, make, requests } = makeSlowly();
  voices.prefetch("Cells", "en");
  const impatient = new AbortController();
  const load = voices.load("Cells", "en", impatient.signal).catch(() => "given up");
  impatient.abort();
  await load;
  requests[0]!.finish();
  expect(await voices.load("Cells", "en", new AbortController().signal)).toBe(voice);
  expect(make).toHaveBeenCalledOnce();
});

test.each([
  { now: 0, word: "A" },
  { now: 250, word: "🧫cell" },
  { now: 9000, word: "divides" },
])("after $now ms the word is $word", ({ now, word }) => {
  const text = "A 🧫cell divides";
  const spoken = wordFinder(
    text,
    [...text].map((_, index) => 100 * index),
  )(now)!;
  expect(text.slice(spoken.start, spoken.end)).toBe(word);
});
