import { expect, test } from "vitest";
import { DrawingZoomModule } from "./zoom_module.ts";

test.each([
  ["a drawing", false, 0.0135],
  ["a PDF", true, 0.3],
])("%s of 60 pages can be made so small", (_, hasPdf, lowest) => {
  const zoomModule = new DrawingZoomModule({
    getBounds: () => ({ type: "fixed", width: 600, height: 60_000 }),
    getItemBoxes: () => [],
    hasPdf: () => hasPdf,
  });
  Object.assign(zoomModule, { canvasWidth: 1000, canvasHeight: 900 });
  expect(zoomModule.boundZoomLevel(0)).toBeCloseTo(lowest);
});
