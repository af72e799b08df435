/*
 * Decides which items a bulk selection takes, by two separate tests. One maps an item to the
 * filters that concern it and asks the settings whether they are all on; the other measures how
 * much of the item's outline lies within a drawn lasso. Neither changes the item or keeps state.
 */
import { type DrawingItem, StrokeType } from "../items/drawing_item.ts";
import { isInside, outlineOf } from "../items/hit_testing.ts";
import type { Point } from "../items/points.ts";
import type { SelectionFilter, ToolSettings } from "./tool_settings.ts";

/** Whether a box, a lasso or "Select all" takes the item. A click takes what these leave out. */
export function isTakenInBulk(item: DrawingItem, settings: ToolSettings["selection"]): boolean {
  if (item.type === "viewable_occlusion_area") return false;
  // An item to which no filter applies is taken, since `every` holds for an empty list.
  return filtersOf(item).every((filter) => settings[filter]);
}

function filtersOf(item: DrawingItem): SelectionFilter[] {
  switch (item.type) {
    case "squiggle":
      if (item.strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE) return ["selectTape"];
      return [item.strokeType === StrokeType.DEFAULT_HIGHLIGHTER ? "selectHighlighter" : "selectPenSquiggles"];
    case "line_segments":
      return ["selectPenSquiggles"];
    case "arrow":
      return ["selectArrows"];
    case "shape": {
      const isNote = item.shape === "stickynote";
      // A sticky note with an occlusion card needs both filters on; one that is off leaves it out.
      if (item.occlusionCard) return isNote ? ["selectOcclusions", "selectStickyNotes"] : ["selectOcclusions"];
      return [isNote ? "selectStickyNotes" : "selectShapes"];
    }
    case "image":
      return ["selectImages"];
    case "text":
    case "mindmap":
      return ["selectTextBoxes"];
    default:
      return [];
  }
}

/** Nobody draws exactly around what is meant. */
const LEAST_PART_INSIDE = 0.7;

export function isInLasso(item: DrawingItem, lasso: readonly Point[]): boolean {
  if (lasso.length < 3) return false;
  const { points } = outlineOf(item);
  const inside = points.filter((point) => isInside(point, lasso));
  // Of 4 outline points, 3 must be inside, as 0.7 * 4 = 2.8; with 2 the item stays out.
  return inside.length >= LEAST_PART_INSIDE * points.length;
}
