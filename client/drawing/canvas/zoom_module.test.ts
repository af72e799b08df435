/*
 * Checks the lowest zoom and the upper scroll limit with fixed bounds, setting the canvas size
 * directly instead of measuring an element.
 */
import { expect, test } from "vitest";
import { DrawingZoomModule } from "./zoom_module.ts";

// The drawing fits at 900 / 60,000 = 0.015, and 0.9 of that is 0.0135.
test.each([
  ["a drawing", false, 0.0135],
  ["a PDF", true, 0.3],
])("%s of 60 pages can be made so small", (_, hasPdf, lowest) => {
  const zoomModule = new DrawingZoomModule({
    getBounds: () => ({ type: "fixed", width: 600, height: 60_000 }),
    getItemBoxes: () => [],
    getTopOfItems: () => Number.POSITIVE_INFINITY,
    hasPdf: () => hasPdf,
  });
  Object.assign(zoomModule, { canvasWidth: 1000, canvasHeight: 900 });
  expect(zoomModule.boundZoomLevel(0)).toBeCloseTo(lowest);
});

test("what was drawn above the first sheet can be scrolled to", () => {
  const zoomModule = new DrawingZoomModule({
    getBounds: () => ({ type: "fixed", width: 600, height: 2000 }),
    getItemBoxes: () => [],
    getTopOfItems: () => -300,
  });
  Object.assign(zoomModule, { canvasWidth: 1000, canvasHeight: 900 });
  zoomModule.panBy(0, -5000);
  // The root stops at -890, which leaves the top item 40 pixels below the canvas's edge.
  expect(zoomModule.workspaceToCanvasPoint({ x: 0, y: -300 }).canvasY).toBe(40);
});
