/*
 * Checks the arithmetic of `placeBeside` on plain boxes, without a DOM: each row pairs an anchor
 * and a wanted side with the position that must come out.
 */
import { expect, test } from "vitest";
import { type PlacementOptions, placeBeside } from "./placement.ts";

const window = { width: 800, height: 600 };
/**
 * In the third row neither side holds 300: 268 above, 288 below. The larger stays, and the height
 * is cut to 288.
 */
const popup = { width: 200, height: 300 };

// In the first row maxHeight is 600 - 50 - 20 - 4 - 8 = 518.
test.each<
  [string, PlacementOptions["placement"], { left: number; top: number; width: number; height: number }, object]
>([
  ["below", "bottom-start", { left: 100, top: 50, width: 80, height: 20 }, { left: 100, top: 74, maxHeight: 518 }],
  ["above where there is more room", "bottom", { left: 300, top: 400, width: 80, height: 20 }, { left: 240, top: 96 }],
  [
    "where it was wanted when neither side holds it",
    "bottom",
    { left: 300, top: 280, width: 80, height: 20 },
    { top: 304 },
  ],
  ["moved to stay in the window", "bottom-start", { left: 760, top: 50, width: 30, height: 20 }, { left: 592 }],
  [
    "on the other side, as a submenu at the edge",
    "right-start",
    { left: 500, top: 50, width: 180, height: 30 },
    { left: 296, top: 50 },
  ],
  [
    "up, as a submenu low in the window",
    "right-start",
    { left: 10, top: 500, width: 180, height: 30 },
    { left: 194, top: 292 },
  ],
])("a popup stands %s", (_, placement, anchor, expected) => {
  // Compares only the keys that a row names; a row without `left` leaves it unchecked.
  expect(placeBeside(anchor, popup, window, { placement, gap: 4 })).toMatchObject(expected);
});
