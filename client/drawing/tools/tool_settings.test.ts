/*
 * Checks `penOfKind` with a ball pen whose first size is dashed, on the way to a brush pen and
 * back.
 */
import { expect, test } from "vitest";
import { StrokeType } from "../items/drawing_item.ts";
import { type PenSettings, penOfKind, sizesOf } from "./tool_settings.ts";

test("the ball pen finds its dashes again after another pen, and the same pen keeps its sizes", () => {
  const [small, ...others] = sizesOf(StrokeType.BALL_PEN);
  const dashed = [{ ...small!, dashing: "dashed" as const }, ...others];
  const pen: PenSettings = {
    color: 0,
    strokeType: StrokeType.BALL_PEN,
    strokeConfigs: dashed,
    selectedStrokeIndex: 0,
    snapToShapeEnabled: true,
  };
  expect(penOfKind(pen, StrokeType.BALL_PEN)).toEqual({});
  // The answer holds only some fields, so it is laid over the old pen. `ballPenDashings` travels
  // along in `brush` and is what brings the dashes back below.
  const brush = { ...pen, ...penOfKind(pen, StrokeType.BRUSH_PEN) };
  expect(brush.strokeConfigs).toEqual(sizesOf(StrokeType.BRUSH_PEN));
  expect(penOfKind(brush, StrokeType.BALL_PEN).strokeConfigs).toEqual(dashed);
});
