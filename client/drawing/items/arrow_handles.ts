import type { ArrowItem } from "./drawing_item.ts";
import { clamp, type Point } from "./points.ts";
import { arrowEnds, arrowPoints, elbowAxisOf } from "./shape_paths.ts";

export type ArrowHandle = "tail" | "head" | "middle";

/** What a selected arrow can be taken by: its ends, and the middle of a way that is not straight. */
export function arrowHandles(arrow: ArrowItem): { handle: ArrowHandle; point: Point }[] {
  const { tail, head } = arrowEnds(arrow);
  const middle = middleOf(arrow);
  return [
    ...(middle ? [{ handle: "middle" as const, point: middle }] : []),
    { handle: "tail", point: tail },
    { handle: "head", point: head },
  ];
}

/** Where its label stands. */
export function labelPoint(arrow: ArrowItem): Point {
  return middleOf(arrow) ?? { x: arrow.x + arrow.width / 2, y: arrow.y };
}

function middleOf(arrow: ArrowItem): Point | undefined {
  const points = arrowPoints(arrow);
  if (arrow.shape === "curve") return points[points.length >> 1];
  if (arrow.shape !== "corner" || points.length < 4) return undefined;
  const [a, b] = [points[1]!, points[2]!];
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
}

/** The arrow whose middle was dragged there. Close to the way that it would take by itself, it takes that. */
export function bentArrow(arrow: ArrowItem, to: Point, snap: number): ArrowItem {
  const { tail, head } = arrowEnds(arrow);
  if (arrow.shape === "corner") {
    const axis = elbowAxisOf(arrow, tail, head) ?? "x";
    const length = head[axis] - tail[axis];
    const isMiddle = Math.abs(to[axis] - (tail[axis] + head[axis]) / 2) <= snap;
    return { ...arrow, elbowPosition: isMiddle || Math.abs(length) < 1 ? 0.5 : (to[axis] - tail[axis]) / length };
  }
  const length = Math.max(arrow.width, 1);
  const [ux, uy] = [(head.x - tail.x) / length, (head.y - tail.y) / length];
  const [dx, dy] = [to.x - tail.x, to.y - tail.y];
  const bend = dy * ux - dx * uy;
  const along = (dx * ux + dy * uy) / length;
  // The curve is half as far along its chord as what pulls it.
  const bendPosition = clamp(0.5 + 2 * (along - 0.5), 0, 1);
  return { ...arrow, bend: Math.abs(bend) <= snap ? 0 : bend, bendPosition };
}

export const hasOwnRoute = ({ shape, elbowPosition = 0.5, bend = 0 }: ArrowItem): boolean =>
  (shape === "corner" && elbowPosition !== 0.5) || (shape === "curve" && bend !== 0);
