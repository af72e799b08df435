/*
 * Checks the mind map functions against one small map: a root with two branches on the right, one
 * of which has two children, and one branch on the left. Each test derives its nodes from the
 * items anew, so none relies on another.
 */
import { expect, test } from "vitest";
import type { ArrowItem, DrawingItem } from "./drawing_item.ts";
import { attachmentFor, layOutMindMap, mindMapNodes, neighbourOf, type Way } from "./mind_map.ts";
import { box } from "./test_items.ts";

const node = (_id: string, x: number, y: number) =>
  ({ ...box(_id, { x, y, width: 100, height: 30 }), type: "mindmap" }) as unknown as DrawingItem;
/**
 * Runs from parent to child; an arrow of another type would not join nodes.
 */
const line = (from: string, to: string) =>
  ({
    ...box(`${from}-${to}`),
    type: "arrow",
    arrowType: "line",
    snapTailOntoItemId: from,
    snapHeadOntoItemId: to,
  }) as unknown as ArrowItem;

/**
 * b1 and b2 overlap at first, so the layout has to part them.
 */
const map = [
  node("root", 0, 0),
  node("a", 200, -50),
  node("b", 200, 50),
  node("b1", 400, 40),
  node("b2", 400, 60),
  node("left", -300, 7),
  ...["root a", "root b", "b b1", "b b2", "root left"].map((ends) => line(...(ends.split(" ") as [string, string]))),
];

// The branch of b is 30 + 24 + 30 = 84 high, so the right side takes 30 + 24 + 84 = 138. Centred
// on the root's middle at 15, it starts at -54.
test("branches stand beside their parents on the side where they are, without touching", () => {
  const places = Object.fromEntries(layOutMindMap(mindMapNodes(map).get("root")!));
  expect(places).toEqual({
    a: { x: 164, y: -54 },
    b: { x: 164, y: 27 },
    b1: { x: 328, y: 0 },
    b2: { x: 328, y: 54 },
    left: { x: -164, y: 0 },
  });
});

test("lines that lead in a ring hang no map on itself", () => {
  const nodes = mindMapNodes([...map, line("b1", "root")]);
  expect(nodes.get("root")!.parent).toBeUndefined();
});

// The gap to b1 and b2 is 60 for both; b1 wins because its middle is 4 away, not 16.
test.each([
  ["beside a node, on its outer side", [560, 44], "b1"],
  ["far from everything", [900, 900], undefined],
])("a node that is left %s hangs on it", (_, [x, y], parentId) => {
  const nodes = mindMapNodes([...map, node("new", x!, y!)]);
  expect(attachmentFor(nodes.get("new")!, nodes.values())?.parent.item._id).toBe(parentId);
});

// Gaps of 60 and 150 from b1 fall on either side of the limit of 64. The frame overlaps nodes,
// which rules out attachment.
test.each([
  ["close beside a node", box("new", { x: 560, y: 40 }), "b1"],
  ["somewhat further away", box("new", { x: 650, y: 40 }), undefined],
  ["below a node", box("new", { x: -300, y: 45 }), undefined],
  ["as a frame around the map", box("new", { x: -350, y: -100, width: 900, height: 250 }), undefined],
])("a box that is left %s hangs on %o", (_, item, parentId) => {
  expect(attachmentFor({ item, children: [] }, mindMapNodes(map).values())?.parent.item._id).toBe(parentId);
});

test.each<[string, Way, string | undefined]>([
  ["root", "right", "a"],
  ["root", "left", "left"],
  ["left", "right", "root"],
  ["b", "left", "root"],
  ["b", "right", "b1"],
  ["b", "above", "a"],
  ["a", "above", undefined],
  ["left", "below", undefined],
])("from %s, the arrow to the %s leads to %s", (from, way, to) => {
  expect(neighbourOf(mindMapNodes(map).get(from)!, way)?.item._id).toBe(to);
});
