import { distanceToSegment } from "../items/hit_testing.ts";
import { type Box, boxAroundPoints, type Point } from "../items/points.ts";

/** A clean shape. For all but lines and polygons the points are the corners of their box, left above and right below. */
export interface RecognisedShape {
  kind: "line" | "polygon" | "rect" | "ellipse" | "diamond";
  points: readonly Point[];
}

const SAMPLES = 64;
/** Parts of the size of the drawing, from one corner of its box to the other. */
const GAP_OF_CLOSED = 0.2;
const BOW_OF_LINE = 0.06;
const BOW_OF_SIDE = 0.08;
const UNEVENNESS_OF_ELLIPSE = 0.1;
/** Who draws a circle means a circle. */
const ALMOST_ROUND = 1.15;
const ALMOST_UPRIGHT = (12 * Math.PI) / 180;
const ALMOST_LEVEL = (4 * Math.PI) / 180;

/** What somebody meant to draw. Nothing for a scribble or a letter. */
export function recogniseShape(drawn: readonly Point[], smallestSize: number): RecognisedShape | undefined {
  const points = evenlySpaced(drawn, SAMPLES);
  const box = boxAroundPoints(points);
  if (!box) return undefined;
  const size = Math.hypot(box.width, box.height);
  if (size < smallestSize) return undefined;
  const [first, last] = [points[0]!, points.at(-1)!];
  if (points.every((point) => distanceToSegment(point, first, last) < size * BOW_OF_LINE)) {
    return { kind: "line", points: levelLine(first, last) };
  }
  if (distance(first, last) > size * GAP_OF_CLOSED) return undefined;
  const corners = [
    { x: box.x, y: box.y },
    { x: box.x + box.width, y: box.y + box.height },
  ];
  if (unevennessOfEllipse(points, box) < UNEVENNESS_OF_ELLIPSE) return { kind: "ellipse", points: evened(corners) };
  const sides = cornersOfLoop(points, size * BOW_OF_SIDE);
  if (sides.length === 3) return { kind: "polygon", points: sides };
  if (sides.length !== 4) return undefined;
  const directions = sides.map((corner, i) => angleOf(corner, sides[(i + 1) % 4]!));
  if (directions.every((angle) => offStep(angle, Math.PI / 2) < ALMOST_UPRIGHT)) {
    return { kind: "rect", points: evened(corners) };
  }
  return isDiamond(sides, box) ? { kind: "diamond", points: evened(corners) } : { kind: "polygon", points: sides };
}

const distance = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y);
const angleOf = (a: Point, b: Point) => Math.atan2(b.y - a.y, b.x - a.x);
/** How far an angle is from a multiple of the step. */
const offStep = (angle: number, step: number) => Math.abs(angle - Math.round(angle / step) * step);

/** A pen that rests leaves many points in one place, and they would count for more than a whole side. */
function evenlySpaced(points: readonly Point[], count: number): Point[] {
  const lengths = [0];
  for (let i = 1; i < points.length; i++) lengths.push(lengths[i - 1]! + distance(points[i - 1]!, points[i]!));
  const total = lengths.at(-1)!;
  let i = 1;
  return Array.from({ length: count }, (_, n) => {
    const at = (total * n) / (count - 1);
    while (i < points.length - 1 && lengths[i]! < at) i++;
    const [a, b] = [points[i - 1] ?? points[0]!, points[i] ?? points[0]!];
    const part = (at - (lengths[i - 1] ?? 0)) / (lengths[i]! - lengths[i - 1]! || 1) || 0;
    return { x: a.x + (b.x - a.x) * part, y: a.y + (b.y - a.y) * part };
  });
}

/** A line that is almost level or upright becomes so. */
export function levelLine(from: Point, to: Point): [Point, Point] {
  if (offStep(angleOf(from, to), Math.PI / 2) > ALMOST_LEVEL) return [from, to];
  return Math.abs(to.x - from.x) > Math.abs(to.y - from.y)
    ? [from, { x: to.x, y: from.y }]
    : [from, { x: from.x, y: to.y }];
}

function unevennessOfEllipse(points: readonly Point[], { x, y, width, height }: Box): number {
  const [a, b] = [width / 2 || 1, height / 2 || 1];
  const off = points.map((point) => Math.abs(Math.hypot((point.x - x - a) / a, (point.y - y - b) / b) - 1));
  return off.reduce((sum, each) => sum + each, 0) / points.length;
}

/** Equal sides when they almost are. */
function evened([from, to]: readonly Point[]): Point[] {
  const [width, height] = [to!.x - from!.x, to!.y - from!.y];
  if (Math.max(width, height) > Math.min(width, height) * ALMOST_ROUND) return [from!, to!];
  const half = (width + height) / 4;
  const center = { x: (from!.x + to!.x) / 2, y: (from!.y + to!.y) / 2 };
  return [
    { x: center.x - half, y: center.y - half },
    { x: center.x + half, y: center.y + half },
  ];
}

function cornersOfLoop(points: readonly Point[], bow: number): Point[] {
  // It may have begun in the middle of a side. What is farthest from the middle is a corner.
  const middle = { x: mean(points.map(({ x }) => x)), y: mean(points.map(({ y }) => y)) };
  const far = points.reduce(
    (best, point, i) => (distance(point, middle) > distance(points[best]!, middle) ? i : best),
    0,
  );
  const loop = [...points.slice(far), ...points.slice(0, far + 1)];
  const opposite = loop.reduce(
    (best, point, i) => (distance(point, loop[0]!) > distance(loop[best]!, loop[0]!) ? i : best),
    0,
  );
  return [...bends(loop.slice(0, opposite + 1), bow), ...bends(loop.slice(opposite), bow)];
}

const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** The first point and each in which the way turns, without the last (Ramer, Douglas and Peucker). */
function bends(points: readonly Point[], bow: number): Point[] {
  const [first, last] = [points[0]!, points.at(-1)!];
  let [farthest, most] = [0, bow];
  for (const [i, point] of points.entries()) {
    const off = distanceToSegment(point, first, last);
    if (off > most) [farthest, most] = [i, off];
  }
  if (farthest === 0) return [first];
  return [...bends(points.slice(0, farthest + 1), bow), ...bends(points.slice(farthest), bow)];
}

/** Its corners lie near the middles of its box's edges. */
function isDiamond(corners: readonly Point[], { x, y, width, height }: Box): boolean {
  const middles = [
    { x: x + width / 2, y },
    { x: x + width, y: y + height / 2 },
    { x: x + width / 2, y: y + height },
    { x, y: y + height / 2 },
  ];
  const reach = Math.hypot(width, height) * 0.12;
  return middles.every((middle) => corners.some((corner) => distance(corner, middle) < reach));
}
