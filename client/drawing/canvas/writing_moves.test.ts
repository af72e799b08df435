import { expect, test } from "vitest";
import { moveWritingWindow, type WritingMove } from "./writing_moves.ts";

const page = { type: "fixed", width: 850, height: 1100 } as const;

test.each<[WritingMove, [number, number], [number, number]]>([
  ["left", [100, 300], [0, 300]],
  ["left", [60, 300], [450, 200]],
  ["left", [0, 50], [450, 0]],
  ["right", [0, 300], [300, 300]],
  ["right", [300, 300], [450, 300]],
  ["right", [400, 300], [0, 400]],
  ["nextLine", [200, 950], [0, 1000]],
  ["down", [200, 980], [200, 1000]],
])("%s from %j leads to %j", (move, [x, y], [toX, toY]) => {
  expect(moveWritingWindow({ x, y, width: 400, height: 100 }, page, move)).toEqual({ x: toX, y: toY });
});
