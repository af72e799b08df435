/*
 * Checks the sending of sound, the measuring of its level and the recognition of the tutor's own
 * words. The first test sets the time through `now` and opens the line by hand, so it needs no
 * microphone or real waiting. Its steps build on each other.
 */
import { expect, test } from "vitest";
import { InputLevelMeter } from "./input_level_meter.ts";
import { isSpokenTextMatch } from "./spoken_match.ts";
import { type TranscriptionLine, VoiceInput } from "./voice_input.ts";

const piece = (value: number) => Int16Array.of(value);

test("the line opens with a voice, and what was said before goes first, without the silence between", async () => {
  let now = 0;
  const sent: (number | string)[] = [];
  const line = {
    bufferedAmount: 32_000,
    send: (sound: Int16Array) => void sent.push(sound[0]!),
    endUtterance: () => void sent.push("end"),
    close: () => void sent.push("closed"),
  };
  const failures: string[] = [];
  const openings: (() => void)[] = [];
  const openLine = () => new Promise<TranscriptionLine>((resolve) => openings.push(() => resolve(line)));
  const listener = { onWords() {}, onFailed: ({ message }: Error) => void failures.push(message) };
  const input = new VoiceInput(openLine, listener, () => now);

  for (let i = 1; i <= 7; i++) input.sendAudio(piece(i), false);
  expect(openings).toHaveLength(0);
  // Only the last five pieces are kept before the line opens, so 4 to 8 remain.
  input.sendAudio(piece(8), true);
  openings[0]!();
  // Lets the code after `await this.openLine` run, which sends 4 at time 0.
  await Promise.resolve();
  await Promise.resolve();
  // At most one each 100 ms.
  for (const at of [0, 50, 100, 200, 300]) {
    now = at;
    input.sendAudio(piece(99), false);
  }
  expect(sent).toEqual([4, 5, 6, 7]);
  input.endUtterance();
  // The end comes after 1 waiting piece + 5 more. At 400 the silence is dropped because 8 still
  // waits; from 500 to 900 it is sent.
  for (now = 400; now < 1000; now += 100) input.sendAudio(piece(0), false);
  expect(sent).toEqual([4, 5, 6, 7, 8, 0, 0, 0, 0, 0, "end"]);

  // Exactly 32,000 waiting bytes still pass; one more fails.
  line.bufferedAmount++;
  input.sendAudio(piece(1), true);
  expect(failures).toEqual(["The connection is too slow for live voice. Please try again."]);
});

// Against 32,768, 103.6 is about -50 dB and 5827 about -15 dB; -32.5 dB lies halfway, hence 0.5.
test.each([
  [3.2768, 0],
  [103.6, 0],
  [32_768 * 10 ** (-32.5 / 20), 0.5],
  [5827, 1],
  [32_767, 1],
])("samples of %d are as loud as %d", (sample, level) => {
  const meter = new InputLevelMeter();
  meter.push(Int16Array.of());
  meter.push(Int16Array.of(sample, -sample));
  expect(meter.levels.slice(0, 4)).toEqual([0, 0, 0, 0]);
  expect(meter.levels[4]).toBeCloseTo(level, 2);
  expect(meter.speaking).toBe(level > 0);
});

test.each([
  ["The PUMP moves, three ions", true],
  ["...", true],
  ["pump", true],
  ["why", false],
  // One of five words may be misheard.
  ["the pomp moves three ions", true],
  ["wait what is an ion", false],
])("%s is the tutor's own voice: %s", (heard, isOwn) => {
  expect(isSpokenTextMatch(heard, "The pump moves three ions out of the cell.")).toBe(isOwn);
});
