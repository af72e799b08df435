import type { ArrowItem, DrawingItem, ShapeItem } from "./drawing_item.ts";
import { clamp, DCWorkspaceFrameRect, type Point, turnAbout } from "./points.ts";

/** In the order of the menu. */
export const shapeNames = ["rect", "ellipse", "triangle", "diamond", "stickynote"] as const;
export type ShapeName = (typeof shapeNames)[number];

/** The outline of a shape within its rectangle. One that this version does not know is drawn as a rectangle. */
export function shapePath({ shape, width: w, height: h }: Pick<ShapeItem, "shape" | "width" | "height">): string {
  if (shape === "ellipse") {
    return `M0 ${h / 2}A${w / 2} ${h / 2} 0 0 1 ${w} ${h / 2}A${w / 2} ${h / 2} 0 0 1 0 ${h / 2}Z`;
  }
  if (shape === "triangle") return `M${w / 2} 0L${w} ${h}L0 ${h}Z`;
  if (shape === "diamond") return `M${w / 2} 0L${w} ${h / 2}L${w / 2} ${h}L0 ${h / 2}Z`;
  return `M0 0H${w}V${h}H0Z`;
}

/** The tail and the head, in the workspace. An arrow keeps the middle between them, its length and its direction. */
export function arrowEnds({ x, y, width, rotation }: ArrowItem): { tail: Point; head: Point } {
  const [dx, dy] = [(Math.cos(rotation) * width) / 2, (Math.sin(rotation) * width) / 2];
  const middleX = x + width / 2;
  return { tail: { x: middleX - dx, y: y - dy }, head: { x: middleX + dx, y: y + dy } };
}

/** The fields that put an arrow between two points. */
export function arrowBetween(tail: Point, head: Point, thickness: number) {
  const width = Math.hypot(head.x - tail.x, head.y - tail.y);
  return {
    x: (tail.x + head.x) / 2 - width / 2,
    y: (tail.y + head.y) / 2,
    width,
    height: thickness,
    rotation: Math.atan2(head.y - tail.y, head.x - tail.x),
  };
}

export type Edge = "left" | "right" | "top" | "bottom";
const outwards: Record<Edge, Point> = {
  left: { x: -1, y: 0 },
  right: { x: 1, y: 0 },
  top: { x: 0, y: -1 },
  bottom: { x: 0, y: 1 },
};

export const isEdge = (edge: unknown): edge is Edge => typeof edge === "string" && Object.hasOwn(outwards, edge);

/** A place on an item, in parts of its size. */
export interface Anchor {
  x: number;
  y: number;
}

export function anchorPoint(item: DrawingItem, { x, y }: Anchor): Point {
  const rect = DCWorkspaceFrameRect.fromDrawingItem(item);
  const place = { x: rect.x + x * rect.width, y: rect.y + y * rect.height };
  return turnAbout(place, rect.getCenterPoint(), rect.rotation);
}

export function anchorAt(item: DrawingItem, point: Point): Anchor {
  const rect = DCWorkspaceFrameRect.fromDrawingItem(item);
  const { x, y } = turnAbout(point, rect.getCenterPoint(), -rect.rotation);
  const part = (value: number, size: number) => Math.round(clamp(value / Math.max(size, 1e-6), 0, 1) * 1000) / 1000;
  return { x: part(x - rect.x, rect.width), y: part(y - rect.y, rect.height) };
}

/** The middle of an edge, where arrows attach. */
export function edgePoint(item: DrawingItem, edge: Edge): Point {
  const corners = DCWorkspaceFrameRect.fromDrawingItem(item).getCorners();
  const pairs: Record<Edge, [number, number]> = { top: [0, 1], right: [1, 2], bottom: [2, 3], left: [3, 0] };
  const [a, b] = [corners[pairs[edge][0]]!, corners[pairs[edge][1]]!];
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
}

export function nearestEdge(item: DrawingItem, point: Point): { edge: Edge; point: Point; distance: number } {
  const edges = (["left", "right", "top", "bottom"] as const).map((edge) => {
    const at = edgePoint(item, edge);
    return { edge, point: at, distance: Math.hypot(at.x - point.x, at.y - point.y) };
  });
  return edges.reduce((nearest, each) => (each.distance < nearest.distance ? each : nearest));
}

/** The way of an arrow and its heads, in the workspace. */
export function arrowPath(item: ArrowItem): { line: string; heads: string } {
  const { tail, head } = arrowEnds(item);
  const { controls, line } = wayOf(item, tail, head);
  const size = 4 + item.thickness * 3;
  const heads = [
    item.arrowType !== "line" ? headAt(head, controls[1], size) : "",
    item.arrowType === "double" ? headAt(tail, controls[0], size) : "",
  ].join("");
  return { line, heads };
}

/** Points along the way, close enough together to tell what it touches. */
export function arrowPoints(item: ArrowItem): Point[] {
  const { tail, head } = arrowEnds(item);
  const { controls, line } = wayOf(item, tail, head);
  if (item.shape === "corner") return [tail, ...cornersOf(item, tail, head), head];
  if (!line.includes("C") && !line.includes("Q")) return [tail, head];
  const [a, b] = line.includes("C")
    ? controls
    : // The same curve with two controls.
      [tail, head].map((end) => ({
        x: end.x + ((controls[0].x - end.x) * 2) / 3,
        y: end.y + ((controls[0].y - end.y) * 2) / 3,
      }));
  return Array.from({ length: 17 }, (_, i) => {
    const t = i / 16;
    const [w0, w1, w2, w3] = [(1 - t) ** 3, 3 * t * (1 - t) ** 2, 3 * t * t * (1 - t), t ** 3];
    const mix = (axis: "x" | "y") => w0 * tail[axis] + w1 * a![axis] + w2 * b![axis] + w3 * head[axis];
    return { x: mix("x"), y: mix("y") };
  });
}

/** Room around an item for a way that leaves and enters on the same side. */
const WAY_AROUND = 24;

const isUpright = (edge: string | undefined) => edge === "top" || edge === "bottom";

/** Along which axis the part between the corners can be moved. Nothing for a way with one corner. */
export function elbowAxisOf({ snapTailEdge, snapHeadEdge }: ArrowItem, tail: Point, head: Point): Axis | undefined {
  // A free end takes the way that the other one wants.
  const isSteep = Math.abs(head.y - tail.y) > Math.abs(head.x - tail.x);
  const leavesUpright = snapTailEdge ? isUpright(snapTailEdge) : snapHeadEdge ? isUpright(snapHeadEdge) : isSteep;
  const entersUpright = snapHeadEdge ? isUpright(snapHeadEdge) : leavesUpright;
  return leavesUpright === entersUpright ? (leavesUpright ? "y" : "x") : undefined;
}

type Axis = "x" | "y";

/** It leaves and enters at right angles, with three parts at most. */
function cornersOf(item: ArrowItem, tail: Point, head: Point): Point[] {
  const axis = elbowAxisOf(item, tail, head);
  if (!axis) return [isUpright(item.snapTailEdge) ? { x: tail.x, y: head.y } : { x: head.x, y: tail.y }];
  const { elbowPosition = 0.5, snapTailEdge: edge } = item;
  const isAround = elbowPosition === 0.5 && edge !== undefined && edge === item.snapHeadEdge;
  const at = !isAround
    ? tail[axis] + (head[axis] - tail[axis]) * elbowPosition
    : edge === "right" || edge === "bottom"
      ? Math.max(tail[axis], head[axis]) + WAY_AROUND
      : Math.min(tail[axis], head[axis]) - WAY_AROUND;
  return [
    { ...tail, [axis]: at },
    { ...head, [axis]: at },
  ];
}

/** With the points from which the way leaves the tail and reaches the head. */
function wayOf(item: ArrowItem, tail: Point, head: Point): { line: string; controls: [Point, Point] } {
  const start = `M${tail.x} ${tail.y}`;
  if (item.shape === "curve" && !item.bend) {
    const from = outwards[(item.snapTailEdge as Edge) ?? facingEdge(tail, head)] ?? outwards.right;
    // Towards what lies ahead it bends once; to get behind itself it needs more room.
    const ahead = (head.x - tail.x) * from.x + (head.y - tail.y) * from.y;
    const reach = ahead > 0 ? Math.max(12, ahead / 2) : Math.max(40, Math.hypot(head.x - tail.x, head.y - tail.y) / 2);
    const to = outwards[(item.snapHeadEdge as Edge) ?? facingEdge(head, tail)] ?? outwards.left;
    const [a, b] = [
      { x: tail.x + from.x * reach, y: tail.y + from.y * reach },
      { x: head.x + to.x * reach, y: head.y + to.y * reach },
    ];
    return { line: `${start}C${a.x} ${a.y} ${b.x} ${b.y} ${head.x} ${head.y}`, controls: [a, b] };
  }
  if (item.shape === "curve") {
    const at = item.bendPosition ?? 0.5;
    const length = item.width || 1;
    const [nx, ny] = [-(head.y - tail.y) / length, (head.x - tail.x) / length];
    // A quadratic curve reaches half as far as its control point.
    const control = {
      x: tail.x + (head.x - tail.x) * at + nx * item.bend! * 2,
      y: tail.y + (head.y - tail.y) * at + ny * item.bend! * 2,
    };
    return { line: `${start}Q${control.x} ${control.y} ${head.x} ${head.y}`, controls: [control, control] };
  }
  if (item.shape === "corner") {
    const way = [tail, ...cornersOf(item, tail, head), head];
    const line = `M${way.map(({ x, y }) => `${x} ${y}`).join("L")}`;
    // Where the last part has no length, the one before it tells the direction.
    const isApart = (from: Point) => (point: Point) => Math.hypot(point.x - from.x, point.y - from.y) >= 1;
    return { line, controls: [way.find(isApart(tail)) ?? head, way.findLast(isApart(head)) ?? tail] };
  }
  return { line: `${start}L${head.x} ${head.y}`, controls: [head, tail] };
}

const facingEdge = (from: Point, to: Point): Edge => (to.x >= from.x ? "right" : "left");

function headAt(tip: Point, from: Point, size: number): string {
  const angle = Math.atan2(tip.y - from.y, tip.x - from.x);
  const wing = (turn: number) => `${tip.x - size * Math.cos(angle + turn)} ${tip.y - size * Math.sin(angle + turn)}`;
  return `M${wing(0.5)}L${tip.x} ${tip.y}L${wing(-0.5)}`;
}
