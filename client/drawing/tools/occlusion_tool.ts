import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { DrawingItem, ShapeItem } from "../items/drawing_item.ts";
import { isPointOn } from "../items/hit_testing.ts";
import type { Point } from "../items/points.ts";
import { DrawingShapeMode, LEAST_DRAG } from "./insert_tools.ts";

/** A drag covers a part and makes a card of it; a press on a cover moves and sizes that. */
export class DrawingOcclusionMode extends DrawingShapeMode {
  /** A press beside the last cover, where its edge can be taken: only the drag tells whether it is for that. */
  private pressBeside?: DrawingCanvasPointerEvent;

  override onPointerDown(event: DrawingCanvasPointerEvent): void {
    const { selectionMode } = this.options;
    // The words that are covered may still be selected.
    const isOnHandle = selectionMode.isOnHandle(event) && selectionMode.getSelectedItems().every(isCover);
    this.pressBeside = isOnHandle && !this.isOnItem(this.toWorkspace(event)) ? event : undefined;
    if (!this.pressBeside) super.onPointerDown(event);
  }

  override onPointerMove(event: DrawingCanvasPointerEvent): void {
    const { pressBeside: press } = this;
    if (press) {
      if (Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) < LEAST_DRAG) return;
      this.pressBeside = undefined;
      super.onPointerDown(press, !this.coversNextLine(press, event));
    }
    super.onPointerMove(event);
  }

  /** Above or below the cover, along it and not towards it: lines of a list stand closer than its corners reach. */
  private coversNextLine(press: DrawingCanvasPointerEvent, { clientX, clientY }: DrawingCanvasPointerEvent): boolean {
    const frame = this.options.selectionMode.frameOfSelection()!;
    const [from, center] = [this.toWorkspace(press), frame.getCenterPoint()];
    const [right, down] = [clientX - press.clientX, clientY - press.clientY];
    const isWithinWidth = Math.abs(from.x - center.x) < frame.width / 2;
    return (
      Math.abs(from.y - center.y) >= frame.height / 2 &&
      down * (from.y - center.y) >= 0 &&
      Math.abs(right) > Math.abs(down) &&
      (isWithinWidth || right * (center.x - from.x) > 0)
    );
  }

  /** However near to a cover the next one begins. */
  protected override isOnItem(point: Point): boolean {
    const item = this.options.getItemAtPoint(point);
    return !!item && isCover(item) && isPointOn(item, point, 0);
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

const isCover = ({ occlusionCard }: DrawingItem): boolean => !!occlusionCard;
