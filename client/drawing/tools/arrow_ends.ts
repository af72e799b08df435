import type { SelectionView } from "../canvas/selection_view.ts";
import type { ArrowItem, DrawingItem } from "../items/drawing_item.ts";
import { DCWorkspaceFrameRect, type Point } from "../items/points.ts";
import { type Anchor, anchorAt, type Edge, nearestEdge } from "../items/shape_paths.ts";
import type { ToolContext } from "./canvas_tool.ts";

export interface ArrowEnd {
  point: Point;
  itemId?: string;
  edge?: Edge;
  /** Instead of an edge. */
  anchor?: Anchor;
}

export type ArrowPart = "tail" | "head";

const EDGE_REACH = 12;

/** Where an arrow ends that is led to the point: on the item there, or free. */
export function arrowEndAt(
  { store, zoomModule }: Pick<ToolContext, "store" | "zoomModule">,
  point: Point,
  { pixels = EDGE_REACH, without }: { pixels?: number; without?: string } = {},
): ArrowEnd {
  const reach = pixels / zoomModule.zoomLevel;
  const around = { x: point.x - reach, y: point.y - reach, width: 2 * reach, height: 2 * reach };
  const candidates = store
    .queryRect(around)
    .filter((item) => item._id !== without && takesArrows(item))
    .filter((item) => DCWorkspaceFrameRect.fromDrawingItem(item).containsPoint(point, reach))
    .map((item) => ({ itemId: item._id, ...endOn(item, point, reach) }))
    .sort((a, b) => a.distance - b.distance);
  const { distance, ...end } = candidates[0] ?? { point, distance: 0 };
  return end;
}

/** On a picture an arrow points at something; on a box it means the box. */
function endOn(item: DrawingItem, point: Point, reach: number): Omit<ArrowEnd, "itemId"> & { distance: number } {
  const nearest = nearestEdge(item, point);
  const hasPlaces = item.type === "image" || item.type === "document_embed";
  const isWithin = DCWorkspaceFrameRect.fromDrawingItem(item).containsPoint(point);
  return hasPlaces && isWithin && nearest.distance > reach
    ? { point, anchor: anchorAt(item, point), distance: nearest.distance }
    : nearest;
}

/** Shows what the ends of an arrow in the hand would hold on to. Nothing once it is put down. */
export function showArrowTargets(
  { store, view }: Pick<ToolContext, "store"> & { view: SelectionView },
  arrow?: ArrowItem,
): void {
  const ids = arrow ? [arrow.snapTailOntoItemId, arrow.snapHeadOntoItemId] : [];
  const items = ids.flatMap((id) => (id && store.getItem(id)) || []);
  view.showTargets(items.map((item) => DCWorkspaceFrameRect.fromDrawingItem(item)));
}

export const takesArrows = ({ type, occlusionCard }: DrawingItem): boolean =>
  !occlusionCard && ["shape", "text", "mindmap", "image", "document_embed"].includes(type);

/** The arrow with one end held there, or free. A field without a value would make two equal records differ. */
export function withEnd(arrow: ArrowItem, part: ArrowPart, { itemId, edge, anchor }: ArrowEnd): ArrowItem {
  const name = part === "tail" ? "Tail" : "Head";
  const fields = { OntoItemId: itemId, Edge: edge, Anchor: anchor };
  const held: Record<string, unknown> = { ...arrow };
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined) delete held[`snap${name}${field}`];
    else held[`snap${name}${field}`] = value;
  }
  return held as unknown as ArrowItem;
}

const ANGLE_STEP = Math.PI / 12;

/** As far away as the point, at the nearest of the angles that an arrow takes with Shift. */
export function onAngleStep(from: Point, to: Point): Point {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  const angle = Math.round(Math.atan2(to.y - from.y, to.x - from.x) / ANGLE_STEP) * ANGLE_STEP;
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length };
}
