/*
 * Builds plain drawing items for tests, with defaults that a test overrides field by field.
 */
import { type ShapeItem, type SquiggleItem, type StrokePoint, StrokeType } from "./drawing_item.ts";

/** For tests: a stroke through these points, measured from its corner. */
export function stroke(_id: string, fields: Partial<SquiggleItem> & { p?: readonly StrokePoint[] } = {}): SquiggleItem {
  // The given fields are spread last, so they win over the defaults. The default points run from x
  // 1 to 99 at y 5, inside the box of 100 by 10.
  return {
    _id,
    type: "squiggle",
    createdAt: 1,
    x: 0,
    y: 0,
    width: 100,
    height: 10,
    rotation: 0,
    opacity: 1,
    zIndex: 1,
    p: [
      [1, 5, 0.5],
      [50, 5, 0.5],
      [99, 5, 0.5],
    ],
    color: 0,
    thickness: 0.5,
    dashing: "solid",
    penType: "ink",
    strokeType: StrokeType.BALL_PEN,
    hasRealPressure: false,
    ...fields,
  };
}

export function box(_id: string, fields: Partial<ShapeItem> = {}): ShapeItem {
  // As with strokes, x and y place the corner, so a test moves the box without touching its size.
  return {
    _id,
    type: "shape",
    shape: "rect",
    createdAt: 1,
    x: 0,
    y: 0,
    width: 100,
    height: 50,
    rotation: 0,
    opacity: 1,
    zIndex: 1,
    color: 0,
    thickness: 2,
    ...fields,
  };
}
