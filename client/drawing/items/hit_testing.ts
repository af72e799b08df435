/*
 * Tells whether a path, a point or a box meets a canvas item. Each test starts from the item's
 * outline in workspace coordinates, with flags that say whether it is closed and filled. It then
 * checks the inside, where that counts, and the edges one pair at a time. Path tests add half the
 * line's thickness to their reach, while the box test leaves thickness out. No state is kept
 * between calls.
 */
import { baseSizeOf } from "../ink/squiggle_path.ts";
import { type DrawingItem, isSquiggleItem, type SquiggleItem } from "./drawing_item.ts";
import { type Box, boxAroundPoints, DCWorkspaceFrameRect, doBoxesMeet, type Point, turnAbout } from "./points.ts";
import { arrowPoints } from "./shape_paths.ts";

interface Outline {
  /** In the workspace. */
  points: readonly Point[];
  isClosed: boolean;
  /** Its inside belongs to it. */
  isFilled: boolean;
  halfWidth: number;
}

/** The line that can be touched. */
export function outlineOf(item: DrawingItem): Outline {
  if (isSquiggleItem(item)) {
    return { points: strokePoints(item), isClosed: false, isFilled: false, halfWidth: baseSizeOf(item) / 2 };
  }
  if (item.type === "arrow") {
    return { points: arrowPoints(item), isClosed: false, isFilled: false, halfWidth: item.thickness / 2 };
  }
  // A shape with no text, card or note can be met only on its line, so what lies within it stays
  // reachable.
  const isFilled =
    item.type === "shape"
      ? item.shape === "stickynote" || !!item.occlusionCard || !!item.text?.length
      : // What lies in the frame of a group is taken there, not the group.
        item.type !== "group";
  const points = item.type === "shape" ? shapeCorners(item) : DCWorkspaceFrameRect.fromDrawingItem(item).getCorners();
  return { points, isClosed: true, isFilled, halfWidth: item.type === "shape" ? item.thickness / 2 : 0 };
}

export function strokePoints({ p, x, y, width, height, rotation }: SquiggleItem): Point[] {
  const center = { x: x + width / 2, y: y + height / 2 };
  // Stroke points are kept relative to the upright box, so they are shifted first and then turned
  // about its centre.
  return p.map(([px, py]) => turnAbout({ x: x + px, y: y + py }, center, rotation));
}

function shapeCorners(item: Extract<DrawingItem, { type: "shape" }>): Point[] {
  const rect = DCWorkspaceFrameRect.fromDrawingItem(item);
  const { x, y, width: w, height: h, rotation } = rect;
  const center = rect.getCenterPoint();
  const corners =
    item.shape === "ellipse"
      ? Array.from({ length: 32 }, (_, i) => {
          // Steps of 11.25 degrees. The polygon lies slightly within the true curve: at a radius
          // of 100, by about 0.5 at most.
          const angle = (i / 16) * Math.PI;
          return { x: center.x + (Math.cos(angle) * w) / 2, y: center.y + (Math.sin(angle) * h) / 2 };
        })
      : item.shape === "triangle"
        ? [
            { x: x + w / 2, y },
            { x: x + w, y: y + h },
            { x, y: y + h },
          ]
        : item.shape === "diamond"
          ? [
              { x: x + w / 2, y },
              { x: x + w, y: y + h / 2 },
              { x: x + w / 2, y: y + h },
              { x, y: y + h / 2 },
            ]
          : undefined;
  // Corners built above are still upright and need the turn. For any other shape the rectangle
  // returns corners that are already turned, so they must not be turned again.
  return corners?.map((corner) => turnAbout(corner, center, rotation)) ?? rect.getCorners();
}

/** Whether a path with this half width, such as that of an eraser, meets the item. One point is a path too. */
export function doesPathTouch(item: DrawingItem, path: readonly Point[], radius: number): boolean {
  const { points, isClosed, isFilled, halfWidth } = outlineOf(item);
  const reach = radius + halfWidth;
  // The path needs at least one point, since there is no box around nothing. Growing by the full
  // reach keeps this quick rejection from losing a near hit.
  const area = grown(boxAroundPoints(path)!, reach);
  if (!doBoxesMeet(area, boxAroundPoints(points)!)) return false;
  // A path wholly within a filled item may be far from every edge.
  if (isFilled && path.some((point) => isInside(point, points))) return true;
  return edgesOf(points, isClosed).some(([a, b]) => {
    if (!doBoxesMeet(area, boxAroundPoints([a, b])!)) return false;
    return edgesOf(path, false).some(([c, d]) => distanceOfSegments(a, b, c, d) <= reach);
  });
}

export const isPointOn = (item: DrawingItem, point: Point, tolerance: number): boolean =>
  doesPathTouch(item, [point], tolerance) ||
  (item.type === "group" && DCWorkspaceFrameRect.fromDrawingItem(titleOfGroup(item)).containsPoint(point));

const TITLE_HEIGHT = 30;

/** The strip in which its title stands. */
const titleOfGroup = ({ x, y, width }: Box): Box => ({ x, y, width, height: TITLE_HEIGHT });

const grown = ({ x, y, width, height }: Box, by: number): Box => ({
  x: x - by,
  y: y - by,
  width: width + 2 * by,
  height: height + 2 * by,
});

function edgesOf(points: readonly Point[], isClosed: boolean): [Point, Point][] {
  // An edge without length lets a single point pass through the same distance test as a path.
  if (points.length === 1) return [[points[0]!, points[0]!]];
  const edges = points.slice(1).map((point, i): [Point, Point] => [points[i]!, point]);
  return isClosed ? [...edges, [points.at(-1)!, points[0]!]] : edges;
}

export function isInside({ x, y }: Point, polygon: readonly Point[]): boolean {
  let isIn = false;
  for (const [i, a] of polygon.entries()) {
    const b = polygon.at(i - 1)!;
    // Counts edges to the right of the point; an odd count means inside. Comparing both ends the
    // same way counts a shared corner once and skips level edges, which would divide by zero.
    if (a.y > y !== b.y > y && x < ((b.x - a.x) * (y - a.y)) / (b.y - a.y) + a.x) isIn = !isIn;
  }
  return isIn;
}

export function distanceToSegment(point: Point, a: Point, b: Point): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length = dx * dx + dy * dy;
  // Clamping keeps the nearest place on the segment. From (0,0) to (10,0), the point (13,4) gives
  // 1.3, cut to 1, hence a distance of 5.
  const part = length === 0 ? 0 : Math.min(1, Math.max(0, ((point.x - a.x) * dx + (point.y - a.y) * dy) / length));
  return Math.hypot(a.x + dx * part - point.x, a.y + dy * part - point.y);
}

function distanceOfSegments(a: Point, b: Point, c: Point, d: Point): number {
  const turns = (p: Point, q: Point, r: Point) => (r.y - p.y) * (q.x - p.x) > (q.y - p.y) * (r.x - p.x);
  // They cross when each segment's ends lie on different sides of the other. Otherwise the
  // shortest distance starts at one of the four ends, which also covers touching ends and segments
  // without length.
  if (turns(a, c, d) !== turns(b, c, d) && turns(a, b, c) !== turns(a, b, d)) return 0;
  return Math.min(
    distanceToSegment(a, c, d),
    distanceToSegment(b, c, d),
    distanceToSegment(c, a, b),
    distanceToSegment(d, a, b),
  );
}

/** Whether its line crosses the box or lies in it. */
export function touchesBox(item: DrawingItem, { x, y, width, height }: Box): boolean {
  const { points, isClosed, isFilled } = outlineOf(item);
  const corners = [
    { x, y },
    { x: x + width, y },
    { x: x + width, y: y + height },
    { x, y: y + height },
  ];
  if (points.some((point) => point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height))
    return true;
  // Catches a box that lies wholly inside a filled item, where no outline point or edge reaches
  // it.
  if (isFilled && corners.some((corner) => isInside(corner, points))) return true;
  return edgesOf(points, isClosed).some(([a, b]) =>
    edgesOf(corners, true).some(([c, d]) => distanceOfSegments(a, b, c, d) === 0),
  );
}
