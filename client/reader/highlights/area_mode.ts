/*
 * Turns a drag on the page into a marked area, or passes it on if it began on an area that is
 * already there. `onPointerDown` decides which: it sets either `isMoving`, and the selection mode
 * gets the events that follow, or `start`, and the moves stretch a preview from there. The release
 * hands the last previewed box to `addArea` if it is large enough.
 */
import type { DrawingCanvasPointerEvent } from "#client/drawing/canvas/pointer_input.ts";
import { type Box, boxAround, DCClientPoint, type Point } from "#client/drawing/items/points.ts";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { DrawingCanvasMode } from "#client/drawing/tools/canvas_tool.ts";

/** In pixels of the screen. */
const SMALLEST = 8;

/** A drag marks an area of the page. A press on a marked one moves and sizes it. */
export class PdfAreaMode implements DrawingCanvasMode {
  private readonly preview = document.createElement("div");
  private start?: Point;
  private area?: Box;
  private isMoving = false;

  constructor(
    private readonly canvas: PageCanvas,
    private readonly addArea: (area: Box) => void,
  ) {
    this.preview.className = "pdf-area-preview";
    this.preview.hidden = true;
    canvas.overlay.append(this.preview);
  }

  dispose(): void {
    this.preview.remove();
  }

  getCursor(): string {
    return "crosshair";
  }

  onModeExit(): void {
    // A drag that is still going on ends here without adding an area, and the selection mode is
    // told to give up its own.
    this.onPointerCancel();
    this.canvas.store.selectItems([]);
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    const { store, selectionMode } = this.canvas;
    const point = this.toWorkspace(event);
    const item = selectionMode.getItemAtPoint(point);
    this.isMoving = item?.type === "pdf_area_highlight";
    // A press beside the marked areas clears the selection, also when it hits an item of another
    // type.
    store.selectItems(this.isMoving ? [item!._id] : []);
    if (this.isMoving) selectionMode.onPointerDown(event);
    else this.start = point;
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    // Without `start` no button went down on free ground, so the pointer just passes over and
    // nothing is shown.
    if (this.isMoving) this.canvas.selectionMode.onPointerMove(event);
    else if (this.start) this.show(boxAround([this.start, this.toWorkspace(event)].map(toBox)));
  }

  onPointerUp(event: DrawingCanvasPointerEvent): void {
    if (this.isMoving) this.canvas.selectionMode.onPointerUp(event);
    // Read before `show(undefined)` clears it. After a click without a move it is undefined, and
    // nothing is added.
    const { area } = this;
    this.start = undefined;
    this.show(undefined);
    // The area is in units of the workspace, so the limit shrinks as the zoom grows: at zoom 2 it
    // is 8 / 2 = 4 units. Both sides must be above it, which keeps out a slip of the hand and a
    // thin line.
    const smallest = SMALLEST / this.canvas.zoomModule.zoomLevel;
    if (area && area.width > smallest && area.height > smallest) this.addArea(area);
  }

  onPointerCancel(): void {
    if (this.isMoving) this.canvas.selectionMode.onPointerCancel();
    this.isMoving = false;
    this.start = undefined;
    this.show(undefined);
  }

  private show(area: Box | undefined): void {
    this.area = area;
    this.preview.hidden = !area;
    if (!area) return;
    const { x, y, width, height } = area;
    this.preview.style.cssText = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
  }

  private toWorkspace(event: DrawingCanvasPointerEvent): Point {
    return this.canvas.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  }
}

/**
 * `boxAround` is given boxes, so each end of the drag becomes one without size.
 */
const toBox = ({ x, y }: Point): Box => ({ x, y, width: 0, height: 0 });
