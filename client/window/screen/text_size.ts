import { pageBridge } from "#libs/shared/page_bridge.ts";

const [SMALLEST, LARGEST] = [0.25, 5];

/** As "Zoom In" and "Zoom Out" in the menu of the window do it. */
export function changeTextSize(levels: 1 | -1): void {
  const bridge = pageBridge();
  const factor = (bridge?.getZoomFactor() ?? 1) * Math.sqrt(1.2) ** levels;
  void bridge?.setZoomFactor(Math.min(LARGEST, Math.max(SMALLEST, factor)));
}
