/** A place on the plane in which the notes stand, or on the screen. */
export interface Point {
  x: number;
  y: number;
}

/** What part of the plane is seen: a point p of it is drawn at (p - topLeftPlanePos) * zoom. */
export interface PlaneView {
  zoom: number;
  topLeftPlanePos: Point;
}

export const MOST_ZOOM = 7.5;
export const LEAST_ZOOM = 0.05;

const FRAME_MS = 16;
/** After a pause, a frame counts as no longer than this. */
const LONGEST_FRAME_MS = 50;
/** In units of the plane a millisecond. */
const STILL = 0.002;
const FASTEST_GLIDE = 2;
/** A drag moves the ground less than the pointer; the glide brings it on. */
const DRAG_SHARE = 1 / 2.5;

/** Where somebody looks, and how that goes on after a drag or a turn of the wheel. */
export class GraphCamera implements PlaneView {
  zoom = 1;
  /** So that the whole is in view; smaller, and nobody would find it again. */
  minZoom = LEAST_ZOOM;
  topLeftPlanePos: Point = { x: 0, y: 0 };
  private zoomVelocity = 0;
  private lastMousePointOnPlane?: Point;
  private panVelocityPlane: Point = { x: 0, y: 0 };
  private lastPanMoveMs?: number;
  private panMomentumLastUpdateMs?: number;

  get isMoving(): boolean {
    return Math.abs(this.zoomVelocity) > 0.001 || this.isGliding;
  }

  private get isGliding(): boolean {
    return this.panMomentumLastUpdateMs !== undefined;
  }

  toPlane({ x, y }: Point): Point {
    return { x: x / this.zoom + this.topLeftPlanePos.x, y: y / this.zoom + this.topLeftPlanePos.y };
  }

  /** The point gets into the middle of a view of this size. */
  lookAt(point: Point, zoom: number, width: number, height: number): void {
    this.stop();
    this.zoom = this.clampZoom(zoom);
    this.topLeftPlanePos = { x: point.x - width / 2 / this.zoom, y: point.y - height / 2 / this.zoom };
  }

  stop(): void {
    this.zoomVelocity = 0;
    this.stopGliding();
  }

  stopGliding(): void {
    this.panVelocityPlane = { x: 0, y: 0 };
    this.panMomentumLastUpdateMs = undefined;
    this.lastPanMoveMs = undefined;
  }

  /** `point`: on the screen; it stays where it is. */
  turnWheel(deltaY: number, point: Point): void {
    this.stopGliding();
    const change = -deltaY / 600;
    this.zoomVelocity = Math.max(-1, Math.min(1, this.zoomVelocity + change));
    this.lastMousePointOnPlane = this.toPlane(point);
    this.zoomTo(this.zoom + change);
  }

  tickZoom(): void {
    if (!this.lastMousePointOnPlane) return;
    this.zoomTo(this.zoom + 0.1 * this.zoomVelocity);
    this.zoomVelocity *= 0.9;
    if (Math.abs(this.zoomVelocity) <= 0.001) this.zoomVelocity = 0;
  }

  /** `movement`: of the pointer, in pixels. */
  pan(movement: Point, nowMs: number): void {
    const passed = Math.min(LONGEST_FRAME_MS, Math.max(1, nowMs - (this.lastPanMoveMs ?? nowMs)));
    this.lastPanMoveMs = nowMs;
    const step = {
      x: (-movement.x * DRAG_SHARE) / this.zoom,
      y: (-movement.y * DRAG_SHARE) / this.zoom,
    };
    this.move(step);
    this.panVelocityPlane = capAt(FASTEST_GLIDE, {
      x: 0.75 * this.panVelocityPlane.x + (0.25 * step.x) / passed,
      y: 0.75 * this.panVelocityPlane.y + (0.25 * step.y) / passed,
    });
  }

  /** After the pointer let go. */
  startGliding(nowMs: number): void {
    if (magnitude(this.panVelocityPlane) > STILL) this.panMomentumLastUpdateMs = nowMs;
    else this.stopGliding();
  }

  tickPanMomentum(nowMs: number): void {
    if (this.panMomentumLastUpdateMs === undefined) return;
    const passed = Math.min(LONGEST_FRAME_MS, Math.max(0, nowMs - this.panMomentumLastUpdateMs));
    this.panMomentumLastUpdateMs = nowMs;
    if (passed === 0) return;
    const { x, y } = this.panVelocityPlane;
    this.move({ x: x * passed, y: y * passed });
    const share = 0.92 ** (passed / FRAME_MS);
    this.panVelocityPlane = { x: x * share, y: y * share };
    if (magnitude(this.panVelocityPlane) <= STILL) this.stopGliding();
  }

  private clampZoom(zoom: number): number {
    return Math.min(MOST_ZOOM, Math.max(this.minZoom, zoom));
  }

  private move({ x, y }: Point): void {
    this.topLeftPlanePos = { x: this.topLeftPlanePos.x + x, y: this.topLeftPlanePos.y + y };
  }

  private zoomTo(zoom: number): void {
    const before = this.zoom;
    this.zoom = this.clampZoom(zoom);
    const point = this.lastMousePointOnPlane!;
    const share = before / this.zoom;
    this.topLeftPlanePos = {
      x: point.x - (point.x - this.topLeftPlanePos.x) * share,
      y: point.y - (point.y - this.topLeftPlanePos.y) * share,
    };
  }
}

export function capAt(most: number, point: Point): Point {
  const length = magnitude(point);
  return length <= most ? point : { x: (point.x * most) / length, y: (point.y * most) / length };
}

export function magnitude({ x, y }: Point): number {
  return Math.hypot(x, y);
}
