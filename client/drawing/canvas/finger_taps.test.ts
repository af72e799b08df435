/*
 * Plays two taps of two fingers into a FingerTaps, each pair being the times of press and release,
 * and compares the finger counts it reports.
 */
import { expect, test } from "vitest";
import { FingerTaps } from "./finger_taps.ts";

// The pause counts from release to release: 350 - 100 is under 400, 650 - 100 is not.
test.each([
  [
    "two quick taps with two fingers",
    [
      [0, 100],
      [300, 350],
    ],
    0,
    [2],
  ],
  [
    "a slow first tap",
    [
      [0, 500],
      [600, 650],
    ],
    0,
    [],
  ],
  [
    "a long pause between them",
    [
      [0, 100],
      [600, 650],
    ],
    0,
    [],
  ],
  [
    "fingers that move the page",
    [
      [0, 100],
      [300, 350],
    ],
    40,
    [],
  ],
])("%s", (_, taps, moved, heard) => {
  const doubleTaps: number[] = [];
  const fingers = new FingerTaps((count) => doubleTaps.push(count));
  for (const [down, up] of taps) {
    fingers.onDown(down!, 1);
    fingers.onDown(down! + 5, 2);
    fingers.onMove(moved);
    fingers.onAllUp(up!);
  }
  expect(doubleTaps).toEqual(heard);
});
