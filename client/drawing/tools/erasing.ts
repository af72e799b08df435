import { baseSizeOf, inkBox } from "../ink/squiggle_path.ts";
import {
  type DrawingItem,
  isSquiggleItem,
  type SquiggleItem,
  type StrokePoint,
  StrokeType,
} from "../items/drawing_item.ts";
import { distanceToSegment } from "../items/hit_testing.ts";
import { type Point, roundCoordinate, turnAbout } from "../items/points.ts";
import type { EraserSettings } from "./tool_settings.ts";

type Filter = Exclude<keyof EraserSettings, "type" | "radius">;

/** The switch that lets the eraser take an item. Nothing for what is never erased. */
export function eraserFilterOf(item: DrawingItem): Filter | undefined {
  switch (item.type) {
    case "squiggle":
      if (item.strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE) return "eraseTape";
      return item.strokeType === StrokeType.DEFAULT_HIGHLIGHTER ? "eraseHighlighter" : "erasePen";
    case "line_segments":
      return "erasePen";
    case "shape":
      return item.occlusionCard ? "eraseOcclusions" : "eraseShapes";
    case "arrow":
      return "eraseArrows";
    case "image":
      return "eraseImages";
    case "text":
    case "mindmap":
      return "eraseTextBoxes";
    case "pdf_area_highlight":
      return "eraseHighlighter";
    case "document_embed":
      return "eraseDocuments";
    default:
      return undefined;
  }
}

/**
 * What is left of a stroke after an eraser went over it along `path`, or nothing when it did not touch it. The longest piece
 * keeps the id, so that little is written.
 */
export function cutStroke(
  item: SquiggleItem,
  path: readonly Point[],
  radius: number,
  makeId: () => string,
): SquiggleItem[] | undefined {
  const center = { x: item.x + item.width / 2, y: item.y + item.height / 2 };
  const local = path.map((point) => {
    const { x, y } = turnAbout(point, center, -item.rotation);
    return { x: x - item.x, y: y - item.y };
  });
  const distance = ([x, y]: StrokePoint) =>
    Math.min(...local.map((point, i) => distanceToSegment({ x, y }, local[Math.max(0, i - 1)]!, point)));
  // A quick stroke has few points: the eraser could pass between two of them.
  const points = subdivided(item.p, radius / 2);
  const reach = radius + baseSizeOf(item) / 2;
  const pieces: StrokePoint[][] = [[]];
  for (const point of points) {
    if (distance(point) > reach) pieces.at(-1)!.push(point);
    else if (pieces.at(-1)!.length > 0) pieces.push([]);
  }
  if (pieces[0]!.length === points.length) return undefined;
  const own = new Set(item.p);
  const kept = pieces
    .filter((piece) => piece.length > 1)
    // But for its new ends a piece keeps the points that it had, and with them its curves.
    .map((piece) => piece.filter((point, i) => own.has(point) || i === 0 || i === piece.length - 1));
  const longest = kept.reduce((a, b) => (b.length > a.length ? b : a), [] as StrokePoint[]);
  return kept.map((piece) => ({ ...withPoints(item, piece, center), _id: piece === longest ? item._id : makeId() }));
}

function subdivided(points: readonly StrokePoint[], spacing: number): StrokePoint[] {
  return points.flatMap((point, i): StrokePoint[] => {
    const before = points[i - 1];
    if (!before) return [point];
    const steps = Math.ceil(Math.hypot(point[0] - before[0], point[1] - before[1]) / Math.max(spacing, 0.5));
    const between = Array.from({ length: Math.max(0, steps - 1) }, (_, j): StrokePoint => {
      const part = (j + 1) / steps;
      const mix = (k: 0 | 1 | 2) => before[k] + (point[k] - before[k]) * part;
      return [mix(0), mix(1), mix(2)];
    });
    return [...between, point];
  });
}

/** The item around some of its points, each where it was on the page. */
function withPoints(item: SquiggleItem, points: readonly StrokePoint[], center: Point): SquiggleItem {
  const turned = points.map((point): StrokePoint => {
    const { x, y } = turnAbout({ x: item.x + point[0], y: item.y + point[1] }, center, item.rotation);
    return [x, y, point[2]];
  });
  const { x, y, width, height } = inkBox(turned, baseSizeOf(item));
  const [left, top] = [roundCoordinate(x), roundCoordinate(y)];
  return {
    ...item,
    x: left,
    y: top,
    width: roundCoordinate(width),
    height: roundCoordinate(height),
    rotation: 0,
    p: turned.map(([px, py, pressure]) => [
      roundCoordinate(px - left),
      roundCoordinate(py - top),
      roundCoordinate(pressure),
    ]),
  };
}

/** Which strokes can be cut. What makes cards goes as a whole, and so does all that is no stroke. */
export const isCuttable = (item: DrawingItem): item is SquiggleItem => isSquiggleItem(item) && !item.occlusionCard;
