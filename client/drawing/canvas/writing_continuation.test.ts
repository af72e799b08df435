/*
 * Feeds the detector strokes with a pan before each one, and checks only its last answer.
 */
import { expect, test } from "vitest";
import { WritingContinuationDetector } from "./writing_continuation.ts";

/** Ends 50 pixels before the right edge, and begins anew where it has ended. */
const strokeAt = (time: number, left: number) => ({
  zoom: 1,
  view: { x: left, y: 0, width: 600, height: 400 },
  start: { x: left + 100, y: 200 },
  end: { x: left + 550, y: 200 },
  timeMs: 1000 * time,
});

// Views 450 apart make each stroke start exactly where the last ended. The jump to 3000 leaves a
// gap of 2100, far over the allowed 240.
test.each([
  ["twice", [0, 450, 900], true],
  ["once", [0, 450], false],
  ["and then somewhere else", [0, 450, 3000], false],
])("who moves the page and writes on %s", (_, places, isFound) => {
  const detector = new WritingContinuationDetector();
  const answers = places.map((left, i) => {
    detector.onPan();
    return detector.onStroke(strokeAt(i, left));
  });
  expect(answers.at(-1)).toBe(isFound);
});
