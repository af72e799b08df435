import { expect, test } from "vitest";
import { BottomSheetSnapPoints } from "./snap_points.ts";

test("stops may be given in any order, and a sheet between two of them takes the more open one", () => {
  const points = new BottomSheetSnapPoints([1, 0.5, 0.5, 0]);
  expect(points.fractions).toEqual([0, 0.5, 1]);
  expect([-3, 0.25, 0.26, 0.75, 4].map((fraction) => points.indexOfNearest(fraction))).toEqual([0, 0, 1, 1, 2]);
});
