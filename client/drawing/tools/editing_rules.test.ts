/*
 * Checks the geometry behind erasing, snapping, resizing and turning with small boxes and strokes,
 * without a canvas or a store.
 */
import { expect, test } from "vitest";
import { DCWorkspaceFrameRect } from "../items/points.ts";
import { stroke } from "../items/test_items.ts";
import { cutStroke } from "./erasing.ts";
import { snapResized } from "./snapped_resizing.ts";
import { snapBox } from "./snapping.ts";
import { resizedBox, turnedItem } from "./transforms.ts";

test("the eraser cuts a stroke, also between two of its points, and the longer piece keeps its name", () => {
  const line = stroke("line", { x: 200 });
  const pieces = cutStroke(
    line,
    [
      { x: 230, y: -20 },
      { x: 230, y: 20 },
    ],
    4,
    () => "new",
  )!;
  // The eraser crosses at x = 230. The right piece is the longer one and keeps the id, the left
  // one gets a made one.
  expect(pieces.map(({ _id, x, width }) => [_id, Math.round(x), Math.round(x + width)])).toEqual([
    ["new", 200, 226],
    ["line", 235, 300],
  ]);
  // Undefined means untouched, while the empty list below means that nothing is left. The eraser
  // tool relies on this difference.
  expect(cutStroke(line, [{ x: 230, y: 40 }], 4, () => "new")).toBeUndefined();
  expect(
    cutStroke(
      line,
      [
        { x: 200, y: 5 },
        { x: 300, y: 5 },
      ],
      4,
      () => "new",
    ),
  ).toEqual([]);
});

const box = (x: number, width: number, y = 0) => ({ x, y, width, height: 10 });

// In the second case the neighbors end at 0 and begin at 100. A box of 40 leaves 30 on both sides,
// so it goes from 34 to 30.
test.each([
  ["to the edge of another", box(103, 30, 50), [box(100, 50)], -3],
  ["to the middle between two", box(34, 40), [box(-80, 80), box(100, 80)], -4],
  ["nowhere from far away", box(60, 7, 50), [box(100, 50)], 0],
])("a dragged box goes %s", (_, moved, others, by) => {
  expect(snapBox(moved, others, 8).by.x).toBeCloseTo(by);
});

test.each([
  ["a side", { x: 1, y: 0 }, false, [100, 50]],
  ["a side, to nothing near", { x: 1, y: 0 }, false, [80, 50]],
  ["a corner of a picture, which keeps its form", { x: 1, y: 1 }, true, [100, 100]],
] as const)("what is pulled goes to the edge of another box: %s", (_, handle, keepsRatio, [width, height]) => {
  const frame = new DCWorkspaceFrameRect(0, 0, 50, 50);
  const options = { keepsRatio, others: [box(0, 100, 300)], distance: 8 };
  // At 96 the side is 4 away from the edge at 100 and snaps; at 80 it is 20 away, beyond the
  // distance of 8. With the ratio kept, the height follows to 100 although the pointer is at 60.
  const resized = snapResized(frame, handle, { x: width === 80 ? 80 : 96, y: 60 }, options);
  expect(resized.frame).toMatchObject({ width, height });
  expect(resized.guides).toHaveLength(width === 80 ? 0 : 1);
});

test("what lies opposite the handle stays on its place, in a turned box too", () => {
  const frame = new DCWorkspaceFrameRect(0, 0, 100, 40, 0.7);
  const resized = resizedBox(frame, { x: 1, y: 1 }, { x: 150, y: 170 }, false);
  // Compares the corner opposite the pulled handle before and after.
  const [before, after] = [frame.getCorners()[0]!, resized.getCorners()[0]!];
  expect([after.x, after.y]).toEqual([expect.closeTo(before.x), expect.closeTo(before.y)]);
});

test("an item that is turned about a point goes around it", () => {
  // Half a turn about (0, 5) brings the middle from (50, 5) to (-50, 5), so the box begins at
  // -100.
  expect(turnedItem(stroke("a"), { x: 0, y: 5 }, Math.PI)).toMatchObject({ x: -100, y: 0, rotation: Math.PI });
});
