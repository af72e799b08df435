import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import { type Box, clamp, DCClientPoint } from "../items/points.ts";
import type { DrawingCanvasMode } from "../tools/canvas_tool.ts";

interface CropOptions {
  zoomModule: DrawingZoomModule;
  size: { width: number; height: number };
  /** What was left of the picture so far. */
  crop?: Box;
  /** With nothing when the whole picture is to be seen. */
  onCrop(crop?: Box): void;
}

/** From the edge that stays to the other one, which goes with the pointer while it is held. */
interface Span {
  from: number;
  to: number;
  isHeld: boolean;
}

/** In pixels of the screen. */
const REACH = 10;
const LEAST_SIDE = 8;

/** A drag chooses the part of a picture that stays; one that begins at an edge of it moves that. A mere press brings all back. */
export class PictureCropMode implements DrawingCanvasMode {
  /** Lies over the picture and darkens the rest. */
  readonly element = document.createElement("div");
  private readonly frame = this.element.appendChild(document.createElement("div"));
  private spans?: { x: Span; y: Span };
  private crop: Box;

  constructor(private readonly options: CropOptions) {
    const { crop, size } = options;
    this.crop = crop ?? { x: 0, y: 0, ...size };
    this.element.className = "picture-crop";
    Object.assign(this.element.style, { width: `${size.width}px`, height: `${size.height}px` });
    this.show(this.crop);
  }

  getCursor(): string {
    return "crosshair";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    const { height, width, x, y } = this.crop;
    const point = this.pointOf(event);
    const reach = REACH / this.options.zoomModule.zoomLevel;
    const across = grab(x, x + width, point.x, reach);
    const down = grab(y, y + height, point.y, reach);
    this.spans =
      across && down && (across.isHeld || down.isHeld)
        ? { x: across, y: down }
        : { x: { from: point.x, to: point.x, isHeld: true }, y: { from: point.y, to: point.y, isHeld: true } };
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    if (!this.spans) return;
    const point = this.pointOf(event);
    for (const side of ["x", "y"] as const) if (this.spans[side].isHeld) this.spans[side].to = point[side];
    this.show(boxOf(this.spans));
  }

  onPointerUp(): void {
    if (!this.spans) return;
    const { onCrop, size, zoomModule } = this.options;
    const box = boxOf(this.spans);
    this.spans = undefined;
    const isTooSmall = Math.min(box.width, box.height) * zoomModule.zoomLevel < LEAST_SIDE;
    const isWhole = isTooSmall || (box.width === size.width && box.height === size.height);
    this.crop = isWhole ? { x: 0, y: 0, ...size } : box;
    this.show(this.crop);
    onCrop(isWhole ? undefined : box);
  }

  onPointerCancel(): void {
    this.spans = undefined;
    this.show(this.crop);
  }

  private pointOf(event: DrawingCanvasPointerEvent) {
    const { size, zoomModule } = this.options;
    const { x, y } = zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
    return { x: clamp(Math.round(x), 0, size.width), y: clamp(Math.round(y), 0, size.height) };
  }

  private show({ height, width, x, y }: Box): void {
    Object.assign(this.frame.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
  }
}

/** Between the edges none is held; beside them there is nothing to grab. */
function grab(low: number, high: number, at: number, reach: number): Span | undefined {
  if (at < low - reach || at > high + reach) return undefined;
  if (high - at < reach) return { from: low, to: high, isHeld: true };
  return { from: high, to: low, isHeld: at - low < reach };
}

const boxOf = ({ x, y }: { x: Span; y: Span }): Box => ({
  x: Math.min(x.from, x.to),
  y: Math.min(y.from, y.to),
  width: Math.abs(x.to - x.from),
  height: Math.abs(y.to - y.from),
});
