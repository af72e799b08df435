/*
 * Tries single points between an entry and its panel.
 */
import { expect, test } from "vitest";
import { HoverSafeArea } from "./hover_safe_area.ts";

const way = new HoverSafeArea({ x: 100, y: 100 }, { left: 200, top: 0, bottom: 400 });

// At 120, 140 the pointer has gone 20 sideways but 40 down, so it isn't held.
test.each([
  ["straight to the panel", 150, 100, true],
  ["down to its lower corner", 150, 145, true],
  ["down more than sideways", 120, 140, false],
  ["back", 90, 100, false],
])("the panel stays open on the way %s: %s, %s", (_, x, y, isHeld) => {
  expect(way.holds({ x, y })).toBe(isHeld);
});
