import { expect, test } from "vitest";
import { directionOf } from "./swipe_direction.ts";

test.each([
  [-130, 0, undefined],
  [-131, 0, "left"],
  [131, 10, "right"],
  [200, -140, "up"],
  [-200, 140, "down"],
])("%i to the right and %i down is %s", (x, y, direction) => {
  expect(directionOf({ x, y })).toBe(direction);
});
