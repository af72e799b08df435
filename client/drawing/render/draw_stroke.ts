import { baseSizeOf, getCanvasPathForSquiggle } from "../ink/squiggle_path.ts";
import { getColorToUse } from "../items/colours.ts";
import { type Dashing, isSeeThrough, type SquiggleItem } from "../items/drawing_item.ts";

/** Below so many pixels nobody sees how the width of a stroke changes. */
const THIN_PIXELS = 1.5;

export interface StrokeLook {
  /** Pixels of the screen for one unit. */
  zoom: number;
  isDark: boolean;
  /** It covers, and is not asked for. */
  isOff?: boolean;
}

const OFF_COLOUR = { light: "#cacad9", dark: "#4a4a59" };

/** Draws a stroke where it lies in the workspace. Its ink is the same as in export and in progress. */
export function drawStroke(
  context: CanvasRenderingContext2D,
  item: SquiggleItem,
  { zoom, isDark, isOff }: StrokeLook,
): void {
  context.save();
  context.translate(item.x, item.y);
  if (item.rotation) {
    context.translate(item.width / 2, item.height / 2);
    context.rotate(item.rotation);
    context.translate(-item.width / 2, -item.height / 2);
  }
  context.globalAlpha = item.opacity;
  if (isSeeThrough(item.strokeType)) context.globalCompositeOperation = markerBlending(isDark);
  const color = isOff ? OFF_COLOUR[isDark ? "dark" : "light"] : getColorToUse(item.color, isDark);
  const baseSize = baseSizeOf(item);
  const isThin = baseSize * zoom < THIN_PIXELS;
  const isDashed = (item.dashing ?? "solid") !== "solid";
  if (isThin || isDashed) {
    context.strokeStyle = color;
    context.lineCap = "round";
    context.lineJoin = "round";
    context.lineWidth = Math.max(baseSize, 0.75 / zoom);
    context.setLineDash(dashesOf(item, baseSize));
    context.stroke(middleLine(item, isDashed ? 0 : 1 / zoom));
  } else {
    context.fillStyle = color;
    context.fill(getCanvasPathForSquiggle(item), "nonzero");
  }
  context.restore();
}

/** What was written stays readable below it. */
export const markerBlending = (isDark: boolean) => (isDark ? "lighten" : "multiply");

export function dashesOf({ dashing }: { dashing?: Dashing }, baseSize: number): number[] {
  if (dashing === "dashed") return [baseSize * 4, baseSize * 3];
  return dashing === "dotted" ? [0.01, baseSize * 2.5] : [];
}

/** Points that are nearer to the last one than `leastStep` say nothing: far out, nobody waits for them. */
function middleLine({ p: points, penType }: SquiggleItem, leastStep: number): Path2D {
  const path = new Path2D();
  const hasCorners = penType === "line_segments";
  let [x, y] = points[0]!;
  path.moveTo(x, y);
  for (let i = 1; i < points.length - 1; i++) {
    const [nextX, nextY] = points[i]!;
    if (!hasCorners && Math.hypot(nextX - x, nextY - y) < leastStep) continue;
    if (hasCorners) path.lineTo(nextX, nextY);
    else path.quadraticCurveTo(x, y, (x + nextX) / 2, (y + nextY) / 2);
    [x, y] = [nextX, nextY];
  }
  const [endX, endY] = points.at(-1)!;
  path.quadraticCurveTo(x, y, endX, endY + (points.length === 1 ? 0.01 : 0));
  return path;
}
