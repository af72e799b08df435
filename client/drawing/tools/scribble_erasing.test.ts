/*
 * Checks which items a scribble takes out by passing synthetic strokes to `scribbledOut` together
 * with a filled canvas store. `drawn` turns corner points into a dense stroke, `zigzag` and its
 * mirrored form build the scribbles, and the table pairs the items present with the ids expected
 * back. The two box cases differ just in how far the scribble reaches, 130 against 120, and so
 * fall on either side of the limit.
 */
import { expect, test } from "vitest";
import { type DrawingItem, type StrokePoint, StrokeType } from "../items/drawing_item.ts";
import { box, stroke } from "../items/test_items.ts";
import { DrawingCanvasStore } from "../store/canvas_store.ts";
import { scribbledOut } from "./scribble_erasing.ts";

/** Through the corners, as quick as a hand that scribbles. */
function drawn(_id: string, corners: readonly (readonly [number, number])[]) {
  const points = corners.slice(1).flatMap(([x, y], i) => {
    // `slice(1)` shifts the index by one, so `corners[i]` is the corner before `[x, y]`.
    const [fromX, fromY] = corners[i]!;
    // Steps 0 to 9 leave out the end of a leg, which the next leg adds as its start. The last
    // corner is not reached: ten corners give 90 points.
    return Array.from({ length: 10 }, (_, n) => [fromX + ((x - fromX) * n) / 10, fromY + ((y - fromY) * n) / 10]);
  });
  const [left, top] = [Math.min(...points.map(([x]) => x!)), Math.min(...points.map(([, y]) => y!))];
  return stroke(_id, {
    x: left,
    y: top,
    width: Math.max(...points.map(([x]) => x!)) - left,
    height: Math.max(...points.map(([, y]) => y!)) - top,
    p: points.map(([x, y]): StrokePoint => [x! - left, y! - top, 0.5]),
  });
}

/** To and fro between two sides, while it goes on across. */
const zigzag = (from: number, to: number, start: number, gap: number, count = 10) =>
  drawn(
    "zigzag",
    Array.from({ length: count }, (_, i) => [i % 2 ? to : from, start + i * gap] as const),
  );
const upright = (item: ReturnType<typeof zigzag>) => ({
  ...item,
  x: item.y,
  y: item.x,
  width: item.height,
  height: item.width,
  p: item.p.map(([x, y, pressure]): StrokePoint => [y, x, pressure]),
});

const word = drawn("word", [
  [100, 100],
  [120, 130],
  [140, 100],
  [160, 130],
  [180, 100],
]);
/**
 * 29 / 4.6 is about 6.3, just over a full turn, so the ring closes. The scribble in its test turns
 * inside, about 7 units short of it at the nearest.
 */
const circle = drawn(
  "circle",
  Array.from({ length: 30 }, (_, i) => [150 + 50 * Math.cos(i / 4.6), 150 + 50 * Math.sin(i / 4.6)] as const),
);

test.each<[string, DrawingItem[], ReturnType<typeof zigzag>, string[]]>([
  ["a word", [word], zigzag(90, 190, 98, 4), ["word"]],
  ["a word, with strokes across it", [word], upright(zigzag(90, 140, 95, 10)), ["word"]],
  ["a box of which a quarter lies below", [box("box", { x: 100, y: 100 })], zigzag(60, 130, 95, 6), ["box"]],
  ["no box of which less lies below", [box("box", { x: 100, y: 100 })], zigzag(60, 120, 95, 6), []],
  ["no circle that is filled", [circle], zigzag(115, 185, 125, 5), []],
  ["no sticky note that is drawn on", [box("note", { shape: "stickynote" })], zigzag(10, 90, 5, 4), []],
  ["no axis of a wave", [stroke("axis", { x: 0, y: 95 })], upright(zigzag(80, 120, 0, 20)), []],
  [
    "a word on a sticky note, but neither the note nor a cover there",
    [
      box("note", { shape: "stickynote", text: ["typed"], x: 50, y: 50, width: 180, height: 120 }),
      box("cover", { x: 150, y: 95, occlusionCard: { cId: "card" } }),
      stroke("tape", { x: 120, y: 110, strokeType: StrokeType.DEFAULT_OCCLUSION_TAPE }),
      word,
    ],
    zigzag(90, 190, 98, 4),
    ["word"],
  ],
  ["nothing beside it", [word], zigzag(90, 190, 140, 4), []],
])("a scribble takes %s", (_, items, scribble, gone) => {
  const store = new DrawingCanvasStore({ type: "infinite" });
  // The scribble lies in the store too, so the expected lists also prove that it doesn't name
  // itself.
  store.addItems([...items, scribble]);
  expect(scribbledOut(scribble, store)).toEqual(gone);
});
