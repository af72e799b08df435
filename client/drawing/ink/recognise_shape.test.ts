/*
 * Feeds hand-like point lists to `recogniseShape` and checks which become clean shapes, which are
 * refused, and how nearly level or round ones are evened out.
 */
import { expect, test } from "vitest";
import type { Point } from "../items/points.ts";
import { recogniseShape } from "./recognise_shape.ts";

/** Through the corners, with a hand that trembles by two units. */
function drawn(corners: [number, number][]): Point[] {
  return corners.slice(1).flatMap(([x, y], i) => {
    // `slice(1)` shifts the index, so `corners[i]` is where this side starts.
    const [fromX, fromY] = corners[i]!;
    return Array.from({ length: 20 }, (_, n) => ({
      x: fromX + ((x - fromX) * n) / 20 + Math.sin(n * 2 + i) * 2,
      y: fromY + ((y - fromY) * n) / 20 + Math.cos(n * 3 + i) * 2,
    }));
  });
}

const round = (width: number, height: number, from = 0, to = 2 * Math.PI): Point[] =>
  Array.from({ length: 50 }, (_, i) => {
    // Dividing by 49 puts the last of 50 points exactly at `to`; the width and height are radii.
    const angle = from + ((to - from) * i) / 49;
    return { x: Math.cos(angle) * width + Math.sin(i) * 2, y: Math.sin(angle) * height };
  });

// The closed shapes with corners begin in the middle of a side or at a corner, and end a little
// off their start.
test.each([
  [
    "line",
    drawn([
      [0, 0],
      [200, 90],
    ]),
  ],
  [
    "rect",
    drawn([
      [100, 0],
      [200, 4],
      [196, 90],
      [0, 88],
      [3, 2],
      [98, 0],
    ]),
  ],
  [
    "polygon",
    drawn([
      [100, 0],
      [200, 150],
      [0, 160],
      [98, 4],
    ]),
  ],
  [
    "diamond",
    drawn([
      [100, 0],
      [200, 70],
      [104, 140],
      [0, 68],
      [98, 4],
    ]),
  ],
  ["ellipse", round(120, 60)],
  ["ellipse", round(50, 50, 1, 7.1)],
] satisfies [string, Point[]][])("a hand draws: %s", (kind, points) => {
  expect(recogniseShape(points, 40)?.kind).toBe(kind);
});

test("letters, bows and scribbles stay what they are", () => {
  // Half a circle: its ends lie about 120 apart, far more than a fifth of its box's diagonal.
  expect(recogniseShape(round(60, 60, 0, 3), 40)).toBeUndefined();
  expect(
    recogniseShape(
      drawn([
        [0, 0],
        [90, 100],
        [5, 95],
        [100, 5],
        [50, 130],
        [2, 4],
      ]),
      40,
    ),
  ).toBeUndefined();
  // About 31 from corner to corner, so below the smallest size of 40.
  expect(recogniseShape(round(10, 10), 40)).toBeUndefined();
  expect(recogniseShape([{ x: 1, y: 1 }], 40)).toBeUndefined();
});

test("what is almost level or round becomes so", () => {
  const [from, to] = recogniseShape(
    drawn([
      [0, 0],
      [300, 8],
    ]),
    40,
  )!.points;
  // Exact, because `levelLine` copies the y of the first point.
  expect(to!.y).toBe(from!.y);
  const [a, b] = recogniseShape(round(70, 65), 40)!.points;
  expect(b!.x - a!.x).toBeCloseTo(b!.y - a!.y);
});
