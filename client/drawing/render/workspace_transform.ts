import type { DrawingZoomModule } from "../canvas/zoom_module.ts";

/** For an element whose pixels are workspace units. It begins on a whole pixel, so that lines stay sharp. */
export function workspaceTransform(zoomModule: DrawingZoomModule): string {
  const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint({ x: 0, y: 0 });
  return `translate(${onPixel(canvasX)}px,${onPixel(canvasY)}px) scale(${zoomModule.zoomLevel})`;
}

export function onPixel(value: number): number {
  const ratio = devicePixelRatio || 1;
  return Math.round(value * ratio) / ratio;
}
