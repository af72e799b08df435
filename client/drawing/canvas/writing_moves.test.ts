/*
 * Checks where a writing window of 400 by 100 goes on two pages, including the page change and the
 * end.
 */
import { expect, test } from "vitest";
import { moveWritingWindow, type WritingMove } from "./writing_moves.ts";

/**
 * The pages cover 0 to 1100 and 1130 to 2230, so a new page starts at 1130, past the gap of 30.
 */
const pages = [0, 1130].map((y) => ({ x: 0, y, width: 850, height: 1100 }));
const bounds = { type: "fixed", width: 850, height: 2230 } as const;

test.each<[WritingMove, [number, number], [number, number] | undefined]>([
  ["left", [100, 300], [0, 300]],
  ["left", [60, 300], [450, 200]],
  ["left", [0, 50], [450, 0]],
  ["right", [0, 300], [300, 300]],
  ["right", [300, 300], [450, 300]],
  ["right", [400, 300], [0, 400]],
  ["nextLine", [200, 900], [0, 1000]],
  ["nextLine", [200, 950], [0, 1130]],
  ["right", [450, 2130], undefined],
  ["nextLine", [0, 2080], undefined],
  ["down", [200, 2110], [200, 2130]],
])("%s from %j leads to %j", (move, [x, y], to) => {
  const moved = moveWritingWindow({ x, y, width: 400, height: 100 }, bounds, pages, move);
  expect(moved).toEqual(to && { x: to[0], y: to[1] });
});
