/*
 * Checks that a speed is rounded to hundredths and kept within 0.5 and 3.
 */
import { expect, test } from "vitest";
import { settableSpeed } from "./playback_speed.tsx";

test.each([
  [0.6 - 0.25, 0.5],
  [2.9 + 0.25, 3],
  [1.256, 1.26],
])("a speed of %d becomes %d", (speed, expected) => {
  expect(settableSpeed(speed)).toBe(expected);
});
