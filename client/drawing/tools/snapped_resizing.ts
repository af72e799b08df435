import type { Box, DCWorkspaceFrameRect, Point } from "../items/points.ts";
import { type Axis, alignmentGuides, type SnapGuide, snapEdge } from "./snapping.ts";
import { type BoxHandle, resizedBox } from "./transforms.ts";

interface ResizeOptions {
  keepsRatio: boolean;
  others: readonly Box[];
  /** From so far away, an edge goes to that of another box. */
  distance: number;
}

/** The box that a handle at `pointer` makes of it, with the edges that move in line with others. */
export function snapResized(
  box: DCWorkspaceFrameRect,
  handle: BoxHandle,
  pointer: Point,
  { keepsRatio, others, distance }: ResizeOptions,
): { frame: DCWorkspaceFrameRect; guides: SnapGuide[] } {
  const sized = resizedBox(box, handle, pointer, keepsRatio);
  if (box.rotation) return { frame: sized, guides: [] };
  const edgeOf = ({ x, y, width, height }: Box) => ({
    x: handle.x > 0 ? x + width : x,
    y: handle.y > 0 ? y + height : y,
  });
  const edge = edgeOf(sized);
  const wayOf = (axis: Axis) => (handle[axis] === 0 ? undefined : snapEdge(edge[axis], others, axis, distance));
  const [x, y] = [wayOf("x"), wayOf("y")];
  const to = { x: edge.x + (x ?? 0), y: edge.y + (y ?? 0) };
  if (keepsRatio && handle.x !== 0 && handle.y !== 0 && (x ?? y) !== undefined) {
    // One edge decides: beyond the anchor, the other one asks for nothing.
    const isAcross = Math.abs(x ?? Number.POSITIVE_INFINITY) <= Math.abs(y ?? Number.POSITIVE_INFINITY);
    if (isAcross) to.y = handle.y > 0 ? box.y : box.y + box.height;
    else to.x = handle.x > 0 ? box.x : box.x + box.width;
  }
  const frame = resizedBox(box, handle, to, keepsRatio);
  const moved = edgeOf(frame);
  const axes = (["x", "y"] as const).filter((axis) => handle[axis] !== 0);
  return { frame, guides: axes.flatMap((axis) => alignmentGuides(frame, others, axis, [moved[axis]])) };
}
