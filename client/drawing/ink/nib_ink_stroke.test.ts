/*
 * Checks the points and half widths of built strokes for dots, flicks, pressure and awkward
 * samples, and that their outline is valid SVG text.
 */
import { expect, test } from "vitest";
import { buildNibInkStroke, type NibInkStrokeOptions, type StrokeInputPoint } from "./nib_ink_stroke.ts";
import { outlineInk, SvgPathSink } from "./stroke_outline.ts";

const pen: NibInkStrokeOptions = {
  baseSize: 2,
  hasRealPressure: true,
  completionTaperProgress: 1,
  sharpness: 0.1,
  flatness: 1,
  pressureSensitivity: 0.3,
  stabilization: 0.5,
};
/**
 * A sample given without a pressure gets 0.5.
 */
const at = (...places: [number, number, number?][]): StrokeInputPoint[] =>
  places.map(([x, y, pressure = 0.5]) => ({ x, y, pressure }));
const widest = (points: StrokeInputPoint[], options = pen) =>
  Math.max(...buildNibInkStroke(points, options).halfWidths);

test("a dot has the width of a line, and so has a comma drawn in a moment", () => {
  const dot = widest(at([0, 0]));
  // Half of size 2 is 1, and pressure 0.5 gives a factor of about 0.99, so the dot comes out near
  // 0.99.
  expect(dot).toBeGreaterThan(0.8);
  expect(widest(at([0, 0], [1, 5])) / dot).toBeCloseTo(1, 1);
});

test("the ink ends where the pen is, also while it is calmed", () => {
  const { points } = buildNibInkStroke(at([0, 0], [10, 3], [20, -3], [30, 0]), { ...pen, stabilization: 1 });
  expect(points.at(-1)).toMatchObject({ x: 30, y: 0 });
});

test("a quick flick thins out, a slow end stays blunt, and one in progress has no end yet", () => {
  const brush = { ...pen, sharpness: 0.8 };
  const line = (step: number) => at(...Array.from({ length: 30 }, (_, i): [number, number] => [i * step, 0]));
  const tip = (points: StrokeInputPoint[], options = brush) => buildNibInkStroke(points, options).halfWidths.at(-1)!;
  // Steps of 6 are beyond the fast limit of 4 for this size, so a sharpness of 0.8 leaves a fifth
  // of the width. Steps of 0.5 are below the slow limit of 1.2 and taper nothing.
  expect(tip(line(6))).toBeLessThan(0.3);
  expect(tip(line(0.5))).toBeGreaterThan(0.8);
  expect(tip(line(6), { ...brush, completionTaperProgress: 0 })).toBeGreaterThan(0.8);
});

test("pressure makes ink wider, and none of its numbers is missing however odd the points are", () => {
  expect(widest(at([0, 0, 1], [9, 0, 1]))).toBeGreaterThan(widest(at([0, 0, 0.1], [9, 0, 0.1])) * 1.2);
  // Repeated points, a tiny step and long jumps back and forth would show up a division by zero.
  const odd = at([0, 0, 0], [0, 0], [0, 0], [1e-9, 0], [500, 0], [0, 0], [0, 300]);
  for (const flatness of [1, 0.3]) {
    const sink = new SvgPathSink();
    outlineInk(buildNibInkStroke(odd, { ...pen, flatness }), { ...pen, flatness }, sink);
    expect(sink.text).toMatch(/^M/);
    expect(sink.text).not.toMatch(/NaN|Infinity/);
  }
});
