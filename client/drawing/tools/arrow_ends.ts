import type { DrawingItem } from "../items/drawing_item.ts";
import { DCWorkspaceFrameRect, type Point } from "../items/points.ts";
import { type Edge, nearestEdge } from "../items/shape_paths.ts";
import type { ToolContext } from "./canvas_tool.ts";

export interface ArrowEnd {
  point: Point;
  itemId?: string;
  edge?: Edge;
}

/** Where an arrow ends that is led to the point: on the item there, or free. */
export function arrowEndAt(
  { store, zoomModule }: Pick<ToolContext, "store" | "zoomModule">,
  point: Point,
  pixels = 12,
): ArrowEnd {
  const reach = pixels / zoomModule.zoomLevel;
  const around = { x: point.x - reach, y: point.y - reach, width: 2 * reach, height: 2 * reach };
  const candidates = store
    .queryRect(around)
    .filter((item) => takesArrows(item) && DCWorkspaceFrameRect.fromDrawingItem(item).containsPoint(point, reach))
    .map((item) => ({ itemId: item._id, ...nearestEdge(item, point) }))
    .sort((a, b) => a.distance - b.distance);
  return candidates[0] ?? { point };
}

const takesArrows = ({ type }: DrawingItem) => ["shape", "text", "mindmap", "image", "document_embed"].includes(type);
