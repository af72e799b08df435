import { type SquiggleItem, StrokeType } from "../items/drawing_item.ts";
import type { Box } from "../items/points.ts";
import { buildNibInkStroke, type NibInk } from "./nib_ink_stroke.ts";
import { getStrokeBaseSize, StrokeConfigTable } from "./stroke_config.ts";
import { CanvasPathSink, outlineInk, type PathSink, SvgPathSink } from "./stroke_outline.ts";

type InkFields = Pick<
  SquiggleItem,
  "p" | "penType" | "strokeType" | "thickness" | "hasRealPressure" | "hasResizedThickness" | "nibInk"
>;

/** By the points, which are shared by all records of one stroke: a stroke that is moved keeps its path. */
const pathsByPoints = new WeakMap<SquiggleItem["p"], { key: string; path: Path2D }>();

/** The ink of a stored stroke, measured from its item's corner. */
export function getCanvasPathForSquiggle(item: InkFields): Path2D {
  const key = `${typeOf(item)} ${item.thickness} ${item.hasRealPressure} ${item.nibInk ? JSON.stringify(item.nibInk) : ""}`;
  const known = pathsByPoints.get(item.p);
  if (known?.key === key) return known.path;
  const path = buildCanvasPath(item);
  pathsByPoints.set(item.p, { key, path });
  return path;
}

/** Of a stroke in progress, which will be another one in the next frame. */
export function buildCanvasPath(item: InkFields, completionTaperProgress = 1): Path2D {
  const sink = new CanvasPathSink();
  outline(item, completionTaperProgress, sink);
  return sink.path;
}

export function getSVGPathForSquiggle(item: InkFields): string {
  const sink = new SvgPathSink();
  outline(item, 1, sink);
  return sink.text;
}

export const baseSizeOf = (item: Pick<SquiggleItem, "thickness">): number => getStrokeBaseSize(item.thickness);

/** The rectangle of the ink around a stroke's points, half its width wider on each side: a dot has a size too. */
export function inkBox(points: SquiggleItem["p"], baseSize: number): Box {
  let [left, top, right, bottom] = [points[0]![0], points[0]![1], points[0]![0], points[0]![1]];
  for (const [x, y] of points) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x);
    bottom = Math.max(bottom, y);
  }
  const margin = baseSize / 2;
  return { x: left - margin, y: top - margin, width: right - left + baseSize, height: bottom - top + baseSize };
}

const typeOf = ({ penType, strokeType }: InkFields): StrokeType =>
  penType === "line_segments" ? StrokeType.DEFAULT_LINE_SEGMENTS : strokeType;

function outline(item: InkFields, completionTaperProgress: number, sink: PathSink): void {
  const type = typeOf(item);
  const nib =
    (item.nibInk as NibInk | undefined) ?? StrokeConfigTable[type]?.nibInk ?? StrokeConfigTable.BALL_PEN.nibInk;
  const baseSize = baseSizeOf(item);
  const points = item.p.map(([x, y, pressure = 1]) => ({ x, y, pressure }));
  if (type === StrokeType.DEFAULT_LINE_SEGMENTS) {
    // Each on its own: one outline would round the corners.
    const halfWidths = [baseSize / 2, baseSize / 2];
    const ends = points.length === 1 ? [...points, ...points] : points;
    for (const [i, end] of ends.slice(1).entries()) outlineInk({ points: [ends[i]!, end], halfWidths }, nib, sink);
    return;
  }
  const line = buildNibInkStroke(points, {
    ...nib,
    baseSize,
    hasRealPressure: item.hasRealPressure,
    completionTaperProgress,
  });
  outlineInk(line, nib, sink);
}
