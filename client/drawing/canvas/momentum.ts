import type { FrameScheduler, FrameTask } from "./frame_scheduler.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

interface Step {
  time: number;
  dx: number;
  dy: number;
}

/** Only the end of a movement tells how fast the hand was when it let go. */
const MEASURED_MS = 80;
/** In pixels a millisecond. Below, the page was put where it is. */
const SLOWEST = 0.1;
/** What is left of the speed after a millisecond. */
const FRICTION = 0.997;
const ENDS_BELOW = 0.02;

/** Lets the page glide on when fingers have pushed it. */
export class Momentum {
  private steps: Step[] = [];
  private task?: FrameTask;

  constructor(private readonly options: { zoomModule: DrawingZoomModule; frameScheduler: FrameScheduler }) {}

  note(step: Step): void {
    this.steps = [...this.steps.filter(({ time }) => step.time - time < MEASURED_MS), step];
  }

  release(now: number): void {
    const steps = this.steps.filter(({ time }) => now - time < MEASURED_MS);
    this.steps = [];
    const duration = now - (steps[0]?.time ?? now);
    if (steps.length < 2 || duration <= 0) return;
    const speed = {
      x: steps.reduce((sum, { dx }) => sum + dx, 0) / duration,
      y: steps.reduce((sum, { dy }) => sum + dy, 0) / duration,
    };
    if (Math.max(Math.abs(speed.x), Math.abs(speed.y)) > SLOWEST) this.glide(speed);
  }

  stop(): void {
    this.steps = [];
    this.options.frameScheduler.cancel(this.task);
    this.task = undefined;
  }

  private glide(speed: { x: number; y: number }): void {
    const { zoomModule, frameScheduler } = this.options;
    let last = performance.now();
    const step = () => {
      const now = performance.now();
      const elapsed = Math.min(now - last, 50);
      last = now;
      zoomModule.panBy(speed.x * elapsed, speed.y * elapsed);
      const rest = FRICTION ** elapsed;
      speed.x *= rest;
      speed.y *= rest;
      if (Math.hypot(speed.x, speed.y) < ENDS_BELOW) this.stop();
    };
    this.task = frameScheduler.read(step, { repeats: true });
  }
}
