/*
 * Checks `RowHeights` on its sums, its lookups and the carrying over of measurements to another
 * count.
 */
import { expect, test } from "vitest";
import { RowHeights } from "./row_heights.ts";

test("rows are found and placed by their measured heights, and by the usual one where none was measured", () => {
  const heights = new RowHeights(1000, 40);
  // Growth is against the last known height: row 2 goes 40, 100, 60, hence 60 and then -40.
  expect([heights.set(2, 100), heights.set(999, 10), heights.set(2, 60), heights.set(3, 40)]).toEqual([
    60, -30, -40, 0,
  ]);
  expect(heights.total).toBe(1000 * 40 + 20 - 30);
  expect([0, 2, 3, 999].map((row) => heights.topOf(row))).toEqual([0, 80, 140, 999 * 40 + 20]);
  const cases = [
    [-50, 0],
    [39, 0],
    [40, 1],
    [139, 2],
    [140, 3],
    [heights.topOf(999), 999],
    [heights.total + 500, 999],
  ];
  for (const [distance, row] of cases) expect(heights.rowAt(distance!), `at ${distance}`).toBe(row);
  expect(new RowHeights(0, 40).rowAt(100)).toBe(0);
  // Five rows drop row 999 with its -30, while 1001 keep both differences.
  expect([5, 1001].map((count) => new RowHeights(count, 40, heights).total)).toEqual([
    5 * 40 + 20,
    1001 * 40 + 20 - 30,
  ]);
});
