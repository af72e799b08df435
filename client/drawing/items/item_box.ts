import type { DrawingItem } from "./drawing_item.ts";
import { type Box, boxAroundPoints, DCWorkspaceFrameRect } from "./points.ts";
import { arrowPoints } from "./shape_paths.ts";

/** The upright box that holds all of what an item draws, also what its line and arrow heads add to its rectangle. */
export function drawnBox(item: DrawingItem): Box {
  const isArrow = item.type === "arrow";
  const { x, y, width, height } = isArrow
    ? boxAroundPoints(arrowPoints(item))!
    : DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox();
  const margin = isArrow ? 4 * item.thickness + 8 : item.type === "shape" ? item.thickness : 1;
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}
