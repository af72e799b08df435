/*
 * Feeds incomplete or broken stored items to the reader and checks that it either refuses them or
 * returns something with a finite box and path.
 */
import { expect, test } from "vitest";
import { getSVGPathForSquiggle } from "../ink/squiggle_path.ts";
import { isSquiggleItem, readItem } from "./drawing_item.ts";
import { drawnBox } from "./item_box.ts";

const place = { _id: "a", x: 0, y: 0, width: 10, height: 10 };

// A missing thickness gets the default of 1, but a stored null overrides that default and is
// refused.
test.each([
  ["a shape without a line", { type: "shape" }, true],
  ["a line that is no number", { type: "shape", thickness: null }, false],
  ["a text that is none", { type: "text", text: 5 }, false],
  ["an image without an address", { type: "image" }, false],
  ["a stroke of an unknown pen", { type: "squiggle", p: [[1, 1, 1]], strokeType: "LASER" }, true],
  ["a stroke without points", { type: "squiggle", p: [] }, false],
])("from elsewhere comes %s: what becomes an item can be drawn", (_, fields, isReadable) => {
  const item = readItem({ ...place, ...fields } as never);
  // Refused items end here, since there is nothing to draw.
  expect(item !== undefined).toBe(isReadable);
  if (!item) return;
  expect(Object.values(drawnBox(item)).every(Number.isFinite)).toBe(true);
  if (isSquiggleItem(item)) expect(getSVGPathForSquiggle(item)).not.toContain("NaN");
});
