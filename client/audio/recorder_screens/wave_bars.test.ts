/*
 * Checks the rounded heights of the bars against worked cases.
 */
import { expect, test } from "vitest";
import { barsOf } from "./wave_bars.ts";

/**
 * A width of 31 with gaps of 4 holds (31 + 4) / 7 = 5 bars, and a height of 66 leaves 60 for the
 * loudest.
 */
const sizes = (amplitudes: number[], maxAmplitude = Math.max(0, ...amplitudes)) =>
  barsOf({ amplitudes, maxAmplitude, isActive: true }, 31, 66, 4).map(({ size }) => Math.round(size));

test.each([
  { sound: "silence", amplitudes: [0, 0, 0], bars: [4, 4, 4] },
  { sound: "a whisper, which fills a sixth at most", amplitudes: [0.01], bars: [10] },
  { sound: "one louder than the loudest", amplitudes: [0.5, 1], maxAmplitude: 0.5, bars: [60, 60] },
  { sound: "more than there is room for", amplitudes: [0, 1, 0, 0, 0, 0, 0, 0, 0, 0.5], bars: [60, 4, 4, 4, 30] },
])("the bars of $sound", ({ amplitudes, maxAmplitude, bars }) => {
  expect(sizes(amplitudes, maxAmplitude)).toEqual(bars);
});
