import type { Box } from "../items/points.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

/** A sheet over the items for what is drawn anew in each frame: the stroke in progress, the eraser, a lasso. */
export class InkOverlay {
  readonly element = document.createElement("canvas");
  private readonly context = this.element.getContext("2d")!;
  private dirty?: Box;

  constructor(
    private readonly zoomModule: DrawingZoomModule,
    /** On another view of the same canvas. It shows the same. */
    private readonly mirror?: InkOverlay,
  ) {
    this.element.className = "pointer-events-none absolute left-0 top-0";
  }

  /** Also clears it. */
  updateSize(): void {
    const { canvasWidth, canvasHeight } = this.zoomModule;
    const ratio = devicePixelRatio || 1;
    this.element.width = Math.round(canvasWidth * ratio);
    this.element.height = Math.round(canvasHeight * ratio);
    this.element.style.width = `${this.element.width / ratio}px`;
    this.element.style.height = `${this.element.height / ratio}px`;
    this.dirty = undefined;
  }

  clear(): void {
    this.mirror?.clear();
    if (!this.dirty) return;
    const { x, y, width, height } = this.dirty;
    this.context.setTransform(1, 0, 0, 1, 0, 0);
    this.context.clearRect(x, y, width, height);
    this.dirty = undefined;
    this.element.style.mixBlendMode = "";
  }

  /** Replaces what was there. `box` holds all that is drawn; both speak of workspace units. */
  draw(box: Box, draw: (context: CanvasRenderingContext2D) => void, blending = ""): void {
    this.clear();
    this.mirror?.draw(box, draw, blending);
    const ratio = devicePixelRatio || 1;
    const scale = this.zoomModule.zoomLevel * ratio;
    const { canvasX, canvasY } = this.zoomModule.workspaceToCanvasPoint(box);
    const margin = 2 * ratio;
    this.dirty = {
      x: Math.floor(canvasX * ratio - margin),
      y: Math.floor(canvasY * ratio - margin),
      width: Math.ceil(box.width * scale + 2 * margin),
      height: Math.ceil(box.height * scale + 2 * margin),
    };
    const origin = this.zoomModule.workspaceToCanvasPoint({ x: 0, y: 0 });
    // On whole pixels, as the finished ink is: the stroke must not jump when it is done.
    this.context.setTransform(
      scale,
      0,
      0,
      scale,
      Math.round(origin.canvasX * ratio),
      Math.round(origin.canvasY * ratio),
    );
    this.element.style.mixBlendMode = blending;
    this.context.save();
    draw(this.context);
    this.context.restore();
  }
}
