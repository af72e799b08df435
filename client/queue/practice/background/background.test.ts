/*
 * Checks that typed hex colours are trimmed, lowercased and cut to six digits, or refused as
 * undefined, and that angleTo undoes endOfGradient at both ends.
 */
import { expect, test } from "vitest";
import { angleTo, colorOfTyping, endOfGradient } from "./background_input.ts";

test.each([
  [" #A1B2C3 ", "#a1b2c3"],
  ["a1b2c3ff", "#a1b2c3"],
  ["#a1b2c", undefined],
  ["red", undefined],
])("typed %j is %s", (text, color) => expect(colorOfTyping(text)).toBe(color));

test.each([0, 45, 160, 359])("a handle at the end of a gradient of %i degrees leaves it as it is", (angle) => {
  expect([true, false].map((isStart) => angleTo(endOfGradient(angle, isStart), isStart))).toEqual([angle, angle]);
});
