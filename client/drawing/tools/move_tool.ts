/*
 * Pans the view by the distance between one pointer event and the next. The latest event is the
 * only state; release and cancel clear it, and the cursor depends on it.
 */
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";

/** Drags the view. */
export class DrawingMoveMode implements DrawingCanvasMode {
  private last?: DrawingCanvasPointerEvent;

  constructor(private readonly context: ToolContext) {}

  getCursor(): string {
    return this.last ? "grabbing" : "grab";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    this.last = event;
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    if (this.last) {
      // A pointer going from 100 to 130 pans by -30.
      this.context.zoomModule.panBy(this.last.clientX - event.clientX, this.last.clientY - event.clientY);
    }
    this.last = event;
  }

  onPointerUp(): void {
    this.last = undefined;
  }

  onPointerCancel(): void {
    this.last = undefined;
  }
}
