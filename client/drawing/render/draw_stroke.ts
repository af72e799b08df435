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
  if (isThin || (item.dashing ?? "solid") !== "solid") {
    context.strokeStyle = color;
    context.lineCap = "round";
    context.lineJoin = "round";
    context.lineWidth = Math.max(baseSize, 0.75 / zoom);
    context.setLineDash(dashesOf(item, baseSize));
    context.stroke(middleLine(item, isThin ? 3 : 1));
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

function middleLine({ p: points }: SquiggleItem, step: number): Path2D {
  const path = new Path2D();
  path.moveTo(points[0]![0], points[0]![1]);
  for (let i = step; i < points.length - 1; i += step) path.lineTo(points[i]![0], points[i]![1]);
  const [x, y] = points.at(-1)!;
  path.lineTo(x, y + (points.length === 1 ? 0.01 : 0));
  return path;
}
