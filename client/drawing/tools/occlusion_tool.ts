import { generateId } from "#client/storage/ids/document_id.ts";
import type { ShapeItem } from "../items/drawing_item.ts";
import type { Point } from "../items/points.ts";
import { DrawingShapeMode } from "./insert_tools.ts";

/** A drag covers a part and makes a card of it; a press on a cover moves and sizes that. */
export class DrawingOcclusionMode extends DrawingShapeMode {
  protected override isOnItem(point: Point): boolean {
    return !!this.options.getItemAtPoint(point)?.occlusionCard;
  }

  /** A mere press covers nothing. */
  protected override placed(): undefined {
    return undefined;
  }

  protected override shapeAt(place: Pick<ShapeItem, "x" | "y" | "width" | "height">): ShapeItem {
    const cId = this.item?.occlusionCard?.cId ?? generateId();
    return { ...super.shapeAt(place), shape: "rect", color: 0, thickness: 1, occlusionCard: { cId } };
  }
}
