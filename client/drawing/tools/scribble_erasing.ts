import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { swingsOfScribble } from "../ink/scribble.ts";
import { baseSizeOf } from "../ink/squiggle_path.ts";
import {
  type DrawingItem,
  isSeeThrough,
  isSquiggleItem,
  type ShapeItem,
  type SquiggleItem,
  StrokeType,
} from "../items/drawing_item.ts";
import { doesPathTouch, strokePoints } from "../items/hit_testing.ts";
import { type Box, DCWorkspaceFrameRect, type Point } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";

/** A shape goes when so much of it lies below. */
const COVERED_PART_OF_SHAPE = 0.25;
const FEWEST_CROSSINGS = 3;

/** The ids of what a stroke has scribbled out. Nothing for a stroke that is meant as ink, such as one that fills a shape. */
export function scribbledOut(stroke: SquiggleItem, store: DrawingCanvasStore): string[] {
  const points = strokePoints(stroke);
  const swings = swingsOfScribble(points);
  if (!swings) return [];
  const radius = baseSizeOf(stroke) / 2;
  const below = store
    .queryRect(stroke)
    .filter((item) => item._id !== stroke._id && (isSquiggleItem(item) || item.type === "shape"))
    // Their cards would go with them.
    .filter((item) => !item.occlusionCard && !isTape(item));
  // Who fills a shape turns at its edge: only who scribbles it out is still on the way there.
  const middles = swings.map(middleOf);
  const isCrossed = (item: DrawingItem) =>
    middles.filter((middle) => crosses(middle, item, radius)).length >= FEWEST_CROSSINGS;
  if (!below.some(isCrossed)) return [];
  return below
    .filter((item) =>
      item.type === "shape"
        ? coveredPart(item, stroke) >= COVERED_PART_OF_SHAPE && (!hasWords(item) || isCrossed(item))
        : doesPathTouch(item, points, radius),
    )
    .map(({ _id }) => _id);
}

const isTape = (item: DrawingItem) => isSquiggleItem(item) && item.strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE;

/** Who writes on a sticky note and crosses that out doesn't mean the note. */
const hasWords = ({ text = [] }: ShapeItem) => !RichTextStore.empty(RichTextStore.trim(text));

const middleOf = (swing: readonly Point[]): Point[] =>
  swing.slice(Math.floor(swing.length / 4), Math.ceil((swing.length * 3) / 4));

/** People write on markers and on sticky notes. */
function crosses(path: readonly Point[], item: DrawingItem, radius: number): boolean {
  if (isSquiggleItem(item)) return !isSeeThrough(item.strokeType) && doesPathTouch(item, path, radius);
  const rect = DCWorkspaceFrameRect.fromDrawingItem(item);
  return doesPathTouch(item, path, radius) && !path.every((point) => rect.containsPoint(point));
}

function coveredPart(box: Box, by: Box): number {
  const width = Math.min(box.x + box.width, by.x + by.width) - Math.max(box.x, by.x);
  const height = Math.min(box.y + box.height, by.y + by.height) - Math.max(box.y, by.y);
  return (Math.max(0, width) * Math.max(0, height)) / (box.width * box.height);
}
