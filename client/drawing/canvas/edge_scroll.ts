import { clamp } from "../items/points.ts";
import type { FrameScheduler, FrameTask } from "./frame_scheduler.ts";
import type { DrawingCanvasPointerEvent } from "./pointer_input.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

interface EdgeScrollOptions {
  zoomModule: DrawingZoomModule;
  frameScheduler: FrameScheduler;
  /** The view has moved below the pointer, which itself rests. */
  onScrolled(event: DrawingCanvasPointerEvent): void;
}

const ZONE = 32;
/** A finger covers more. */
const ZONE_OF_TOUCH = 12;
/** Who only passes the edge on the way to somewhere does not mean it. */
const DELAY_MS = 200;
const FULL_SPEED_AFTER_MS = 400;
const PIXELS_A_FRAME = 25;
const FRAME_MS = 1000 / 60;
const SMALL_CANVAS = 1000;
const SPEED_ON_SMALL = 0.612;

/** Moves the view while something is dragged against an edge of the canvas. */
export class EdgeScroll {
  private event?: DrawingCanvasPointerEvent;
  private startedAt = 0;
  private lastAt = 0;
  private task?: FrameTask;

  constructor(private readonly options: EdgeScrollOptions) {}

  /** At each move of a drag. */
  follow(event: DrawingCanvasPointerEvent): void {
    this.event = event;
    const { x, y } = this.pull(event);
    if (x === 0 && y === 0) this.stop();
    else if (!this.task) {
      this.startedAt = this.lastAt = performance.now();
      this.task = this.options.frameScheduler.read(() => this.tick(), { repeats: true });
    }
  }

  stop(): void {
    this.options.frameScheduler.cancel(this.task);
    this.task = undefined;
  }

  private tick(): void {
    const { zoomModule, onScrolled } = this.options;
    const { event } = this;
    const now = performance.now();
    const elapsed = now - this.lastAt;
    this.lastAt = now;
    const duration = now - this.startedAt;
    if (!event || duration <= DELAY_MS) return;
    const { x, y } = this.pull(event);
    const speed = PIXELS_A_FRAME * (elapsed / FRAME_MS) * Math.min(1, duration / FULL_SPEED_AFTER_MS) ** 3;
    const before = zoomModule.getZoomDisplayRoot();
    zoomModule.panBy(speed * x, speed * y);
    // At the end of the page there is nothing more to come.
    if (zoomModule.getZoomDisplayRoot() === before) this.stop();
    else onScrolled(event);
  }

  /** From -1 to 1 on each axis; 0 away from the edges. */
  private pull({ clientX, clientY, pointerType }: DrawingCanvasPointerEvent): { x: number; y: number } {
    const { canvasX, canvasY, canvasWidth, canvasHeight } = this.options.zoomModule;
    const zone = ZONE + (pointerType === "touch" ? ZONE_OF_TOUCH : 0);
    const along = (at: number, size: number) => {
      const part = clamp((zone - at) / zone, 0, 1) - clamp((zone - (size - at)) / zone, 0, 1);
      return -part * (size < SMALL_CANVAS ? SPEED_ON_SMALL : 1);
    };
    return { x: along(clientX - canvasX, canvasWidth), y: along(clientY - canvasY, canvasHeight) };
  }
}
