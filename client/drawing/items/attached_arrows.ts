import type { ArrowItem, DrawingItem } from "./drawing_item.ts";
import type { Point } from "./points.ts";
import { arrowBetween, arrowEnds, type Edge, edgePoint, nearestEdge } from "./shape_paths.ts";

/** The arrow with its ends on the items that it is attached to, as they lie now. Nothing when it need not move. */
export function reattachedArrow(
  arrow: ArrowItem,
  getItem: (id: string) => DrawingItem | undefined,
): ArrowItem | undefined {
  const ends = arrowEnds(arrow);
  const [onTail, onHead] = [arrow.snapTailOntoItemId, arrow.snapHeadOntoItemId].map((id) =>
    id ? getItem(id) : undefined,
  );
  const tail = onTail ? endOn(onTail, arrow.snapTailEdge as Edge | undefined, ends.head) : ends.tail;
  const head = onHead ? endOn(onHead, arrow.snapHeadEdge as Edge | undefined, ends.tail) : ends.head;
  const isSame = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) < 0.01;
  if (isSame(tail, ends.tail) && isSame(head, ends.head)) return undefined;
  return { ...arrow, ...arrowBetween(tail, head, arrow.thickness) };
}

const endOn = (item: DrawingItem, edge: Edge | undefined, towards: Point): Point =>
  edge ? edgePoint(item, edge) : nearestEdge(item, towards).point;

/** The arrow without what held it on items that go. */
export function detachedArrow(arrow: ArrowItem, isGone: (id: string) => boolean): ArrowItem | undefined {
  const isTailFree = arrow.snapTailOntoItemId !== undefined && isGone(arrow.snapTailOntoItemId);
  const isHeadFree = arrow.snapHeadOntoItemId !== undefined && isGone(arrow.snapHeadOntoItemId);
  if (!isTailFree && !isHeadFree) return undefined;
  const {
    snapTailOntoItemId,
    snapTailEdge,
    snapTailAnchor,
    snapHeadOntoItemId,
    snapHeadEdge,
    snapHeadAnchor,
    ...rest
  } = arrow;
  return {
    ...rest,
    ...(!isTailFree && snapTailOntoItemId && { snapTailOntoItemId, snapTailEdge, snapTailAnchor }),
    ...(!isHeadFree && snapHeadOntoItemId && { snapHeadOntoItemId, snapHeadEdge, snapHeadAnchor }),
  };
}
