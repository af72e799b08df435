/*
 * Checks that turns and gaps share one clock across connections, and that resampling leaves no
 * seams.
 */
import { expect, test } from "vitest";
import { SampleConverter } from "#client/ui/sound/heard_samples.ts";
import { LiveTurns } from "./live_turns.ts";

const sent = (turn_order: number, transcript: string, start: number) => ({
  ...{ turn_order, transcript, end_of_turn: true },
  words: [{ start }],
});

test("over a lost connection the numbers and times of turns go on, and what was missed is a gap", () => {
  const turns = new LiveTurns(1_000_000);
  turns.connected(500);
  turns.add(sent(0, "One", 100));
  turns.add(sent(1, "Tw", 2000));
  // The same number again replaces "Tw".
  turns.add(sent(1, "Two", 2000));
  turns.disconnected(60_000);
  // A gap is open already, so it keeps its start at 60,000.
  turns.disconnected(61_000);
  turns.connected(80_000);
  // Numbers begin anew here: after turns 0 and 1 this becomes 2, at 80,000 + 1000.
  turns.add(sent(0, "Three", 1000));
  expect(turns.all.map(({ turn_order, transcript, words }) => [turn_order, transcript, words[0]!.start])).toEqual([
    [0, "One", 600],
    [1, "Two", 2500],
    [2, "Three", 81_000],
  ]);
  expect(turns.all[2]!.unixTimestampOfStartOfTurn).toBe(1_081_000);
  expect(turns.gaps).toEqual([
    { startMs: 0, endMs: 500 },
    { startMs: 60_000, endMs: 80_000 },
  ]);
  // The gap of 20,000 ms is too long; the first, of 500, would be tolerated.
  expect(turns.isWhole()).toBe(false);
});

test("samples change their rate without a seam between pieces", () => {
  const converter = new SampleConverter(16_000);
  const piece = new Float32Array(100).fill(0.5);
  const converted = [1, 2, 3].flatMap(() => [...converter.convert(piece, 48_000)]);
  // 300 samples at 48,000 make 100 at 16,000, though no single piece of 100 divides by 3.
  expect(converted).toEqual(Array(100).fill(16_384));
});
