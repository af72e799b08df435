/*
 * Checks how far lines go left for a given reading height, with 25 pixels as both the indent step
 * and the margin.
 */
import { expect, test } from "vitest";
import { shiftsOfLines } from "./line_shifts.ts";

/** Lines of 20 pixels, by their indents. */
const linesAt = (...indents: number[]) => indents.map((indent, at) => ({ top: 20 * at, indent }));

// Name, indents, `readAt`, shifts. Reading at 30 is halfway between tops 20 and 40, so needs of 25
// and 75 give 50.
test.each<[string, number[], number, number[]]>([
  ["at the top nothing moves", [0, 25, 50], -5, [0, 0, 0]],
  ["what is read has room, and what stands around it goes along", [0, 25, 50, 75, 100], 60, [0, 25, 50, 50, 50]],
  ["between two lines it glides", [0, 50, 100], 30, [0, 50, 50]],
  ["lines behind a less deep one stay", [0, 50, 100, 0, 50, 100], 40, [0, 50, 75, 0, 0, 0]],
  ["the last line counts when all are above", [0, 50, 75], 500, [0, 50, 50]],
])("%s", (_, indents, readAt, shifts) => {
  expect(shiftsOfLines(linesAt(...indents), readAt, 25)).toEqual(shifts);
});
