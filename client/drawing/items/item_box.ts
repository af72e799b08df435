import type { DrawingItem } from "./drawing_item.ts";
import { type Box, DCWorkspaceFrameRect } from "./points.ts";

/** The upright box that holds all of what an item draws, also what its line and arrow heads add to its rectangle. */
export function drawnBox(item: DrawingItem): Box {
  const { x, y, width, height } = DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox();
  const margin = marginAround(item);
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}

function marginAround(item: DrawingItem): number {
  if (item.type === "arrow") return 4 * item.thickness + 8 + Math.abs(item.bend ?? 0);
  return item.type === "shape" ? item.thickness : 1;
}
