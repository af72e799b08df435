import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { ShapeItem } from "../items/drawing_item.ts";
import { DrawingShapeMode, type InsertOptions } from "./insert_tools.ts";
import type { DrawingSelectionMode } from "./select_tool.ts";

/** A drag covers a part and makes a card of it; a press on a cover moves and sizes that. */
export class DrawingOcclusionMode extends DrawingShapeMode {
  private isSelecting = false;

  constructor(
    options: InsertOptions,
    private readonly selectionMode: DrawingSelectionMode,
  ) {
    super(options);
  }

  override onPointerDown(event: DrawingCanvasPointerEvent): void {
    const item = this.options.getItemAtPoint(this.toWorkspace(event));
    this.isSelecting = !!item?.occlusionCard;
    if (this.isSelecting) this.selectionMode.onPointerDown(event);
    else {
      this.options.store.selectItems([]);
      super.onPointerDown(event);
    }
  }

  override onPointerMove(event: DrawingCanvasPointerEvent): void {
    if (this.isSelecting) this.selectionMode.onPointerMove(event);
    else super.onPointerMove(event);
  }

  override onPointerUp(event: DrawingCanvasPointerEvent): void {
    if (this.isSelecting) this.selectionMode.onPointerUp(event);
    else super.onPointerUp();
  }

  override onPointerCancel(): void {
    if (this.isSelecting) this.selectionMode.onPointerCancel();
    else super.onPointerCancel();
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
