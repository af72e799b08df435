/*
 * Follows arrows from their fields to their geometry: the path between given edges, the middle
 * handle after a drag, and an end that moves with its item until that item goes. Each test varies
 * one arrow from (0, 0) to (100, 60).
 */
import { expect, test } from "vitest";
import { arrowHandles, bentArrow } from "./arrow_handles.ts";
import { detachedArrow, reattachedArrow } from "./attached_arrows.ts";
import type { ArrowItem } from "./drawing_item.ts";
import { arrowBetween, arrowEnds, arrowPath } from "./shape_paths.ts";
import { box } from "./test_items.ts";

const arrow = (fields: Partial<ArrowItem>): ArrowItem => ({
  _id: "arrow",
  type: "arrow",
  createdAt: 1,
  opacity: 1,
  color: 0,
  thickness: 2,
  arrowType: "single",
  shape: "corner",
  ...arrowBetween({ x: 0, y: 0 }, { x: 100, y: 60 }, 2),
  ...fields,
});

// In the last row both ends face right, so the way runs 24 past the head, to 124, and comes back.
test.each<[string, Partial<ArrowItem>, string]>([
  ["from side to side", { snapTailEdge: "right", snapHeadEdge: "left" }, "M0 0L50 0L50 60L100 60"],
  ["from below to above", { snapTailEdge: "bottom", snapHeadEdge: "top" }, "M0 0L0 30L100 30L100 60"],
  ["from a side to a top", { snapTailEdge: "right", snapHeadEdge: "top" }, "M0 0L100 0L100 60"],
  ["around, from right to right", { snapTailEdge: "right", snapHeadEdge: "right" }, "M0 0L124 0L124 60L100 60"],
])("a way with corners leads %s at right angles", (_, edges, line) => {
  // Only numbers with a decimal point are rounded: 59.9999 becomes 60.
  expect(
    arrowPath(arrow(edges)).line.replace(/-?\d+\.\d+(e-\d+)?/g, (value) => String(Math.round(Number(value)))),
  ).toBe(line);
});

test.each(["curve", "corner"] as const)("the middle of a %s goes where it is dragged", (shape) => {
  // Both places are farther than the snap of 2 from the arrow's own way, or the middle would jump
  // back. For the corner, 20 of 100 gives an elbow at 0.2.
  const to = shape === "curve" ? { x: 40, y: 70 } : { x: 20, y: 30 };
  const middle = arrowHandles(bentArrow(arrow({ shape }), to, 2))[0]!;
  expect(middle).toMatchObject({ handle: "middle", point: { x: expect.closeTo(to.x), y: expect.closeTo(to.y) } });
});

test("an arrow that points at a place in a picture still does when the picture is larger, until it is gone", () => {
  const held = arrow({ snapHeadOntoItemId: "eye", snapHeadAnchor: { x: 0.25, y: 0.5 } });
  // 200 + 0.25 * 400 is 300, and 0.5 * 200 is 100.
  const moved = reattachedArrow(held, () => box("eye", { x: 200, y: 0, width: 400, height: 200 }))!;
  expect(arrowEnds(moved).head).toEqual({ x: expect.closeTo(300), y: expect.closeTo(100) });
  expect(Object.keys(detachedArrow(moved, (id) => id === "eye")!).filter((field) => field.startsWith("snap"))).toEqual(
    [],
  );
});
