/*
 * Keeps arrows in step with the items that their ends are attached to: one function moves the ends
 * after the items, the other drops the attachment when an item goes. Both leave the given arrow as
 * it is and return a new one, or undefined when there is nothing to store.
 */
import type { ArrowItem, DrawingItem } from "./drawing_item.ts";
import type { Point } from "./points.ts";
import { type Anchor, anchorPoint, arrowBetween, arrowEnds, edgePoint, isEdge, nearestEdge } from "./shape_paths.ts";

/** The arrow with its ends on the items that it is attached to, as they lie now. Nothing when it need not move. */
export function reattachedArrow(
  arrow: ArrowItem,
  getItem: (id: string) => DrawingItem | undefined,
): ArrowItem | undefined {
  const ends = arrowEnds(arrow);
  const [onTail, onHead] = [arrow.snapTailOntoItemId, arrow.snapHeadOntoItemId].map((id) =>
    id ? getItem(id) : undefined,
  );
  // An end without an item, or whose item is not found, stays where it is. Each end is aimed at
  // the place where the other was before this call.
  const tail = onTail ? endOn(onTail, arrow.snapTailAnchor, arrow.snapTailEdge, ends.head) : ends.tail;
  const head = onHead ? endOn(onHead, arrow.snapHeadAnchor, arrow.snapHeadEdge, ends.tail) : ends.head;
  // Rounding in the stored geometry must not count as a move.
  const isSame = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) < 0.01;
  if (isSame(tail, ends.tail) && isSame(head, ends.head)) return undefined;
  return { ...arrow, ...arrowBetween(tail, head, arrow.thickness) };
}

function endOn(item: DrawingItem, anchor: unknown, edge: string | undefined, towards: Point): Point {
  // An exact place in the item wins over a named edge; with neither, the edge is chosen by where
  // the other end lies.
  if (isAnchor(anchor)) return anchorPoint(item, anchor);
  return isEdge(edge) ? edgePoint(item, edge) : nearestEdge(item, towards).point;
}

const isAnchor = (anchor: unknown): anchor is Anchor =>
  typeof anchor === "object" && anchor !== null && "x" in anchor && Number.isFinite(anchor.x) && "y" in anchor;

/** The arrow without what held it on items that go. */
export function detachedArrow(arrow: ArrowItem, isGone: (id: string) => boolean): ArrowItem | undefined {
  const isHeldBy = (id: string | undefined) => id !== undefined && isGone(id);
  const [isTailFree, isHeadFree] = [isHeldBy(arrow.snapTailOntoItemId), isHeldBy(arrow.snapHeadOntoItemId)];
  if (!isTailFree && !isHeadFree) return undefined;
  // Goes by the prefix, so the id, edge and anchor of an end leave together, while the other end
  // keeps its own.
  const kept = Object.entries(arrow).filter(
    ([field]) => !(isTailFree && field.startsWith("snapTail")) && !(isHeadFree && field.startsWith("snapHead")),
  );
  return Object.fromEntries(kept) as unknown as ArrowItem;
}
