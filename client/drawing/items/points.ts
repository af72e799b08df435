/*
 * The three spaces of a canvas. A point belongs to one of them, and only the view of a canvas (`canvas/zoom_module.ts`)
 * leads from one to another. All of these are values: no operation changes one.
 */

/** Pixels of the window, as events tell them. */
export class DCClientPoint {
  constructor(
    readonly clientX: number,
    readonly clientY: number,
  ) {}

  static fromEvent({ clientX, clientY }: { clientX: number; clientY: number }): DCClientPoint {
    return new DCClientPoint(clientX, clientY);
  }

  distanceToOther({ clientX, clientY }: DCClientPoint): number {
    return Math.hypot(clientX - this.clientX, clientY - this.clientY);
  }
}

/** Pixels from the upper left corner of the canvas's element. */
export class DCCanvasFramePoint {
  constructor(
    readonly canvasX: number,
    readonly canvasY: number,
  ) {}
}

/** What items are measured in: one unit is one pixel at zoom 1. */
export class DCWorkspaceFramePoint {
  constructor(
    readonly x: number,
    readonly y: number,
  ) {}

  addPoint({ x, y }: Point): DCWorkspaceFramePoint {
    return new DCWorkspaceFramePoint(this.x + x, this.y + y);
  }

  subtractPoint({ x, y }: Point): DCWorkspaceFramePoint {
    return new DCWorkspaceFramePoint(this.x - x, this.y - y);
  }

  divide(n: number): DCWorkspaceFramePoint {
    return new DCWorkspaceFramePoint(this.x / n, this.y / n);
  }

  distanceToOther({ x, y }: Point): number {
    return Math.hypot(x - this.x, y - this.y);
  }

  /** Measured from the downward axis: the rotation of an item that points there is π/2 less this. */
  angleToOther({ x, y }: Point): number {
    return Math.atan2(x - this.x, y - this.y);
  }
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** An upright rectangle in the workspace. */
export interface Box extends Point {
  readonly width: number;
  readonly height: number;
}

/** A rectangle of the workspace that may be turned about its centre. */
export class DCWorkspaceFrameRect implements Box {
  constructor(
    readonly x: number,
    readonly y: number,
    readonly width: number,
    readonly height: number,
    readonly rotation = 0,
  ) {}

  static fromDrawingItem(item: Box & { type?: string; rotation?: number }): DCWorkspaceFrameRect {
    // An arrow's place is told by the middle between its ends.
    const y = item.type === "arrow" ? item.y - item.height / 2 : item.y;
    return new DCWorkspaceFrameRect(item.x, y, item.width, item.height, item.rotation);
  }

  getCenterPoint(): DCWorkspaceFramePoint {
    return new DCWorkspaceFramePoint(this.x + this.width / 2, this.y + this.height / 2);
  }

  /** Left above, right above, right below, left below, before the turn. */
  getCorners(): DCWorkspaceFramePoint[] {
    const { x, y, width, height, rotation } = this;
    const center = this.getCenterPoint();
    const corners = [
      { x, y },
      { x: x + width, y },
      { x: x + width, y: y + height },
      { x, y: y + height },
    ];
    return corners.map((corner) => turnAbout(corner, center, rotation));
  }

  /** The smallest upright rectangle around it. */
  getUnrotatedBoundingBox(): DCWorkspaceFrameRect {
    if (!this.rotation) return this;
    const { width, height, rotation } = this;
    const [cos, sin] = [Math.abs(Math.cos(rotation)), Math.abs(Math.sin(rotation))];
    const { x, y } = this.getCenterPoint();
    const [w, h] = [width * cos + height * sin, width * sin + height * cos];
    return new DCWorkspaceFrameRect(x - w / 2, y - h / 2, w, h);
  }

  containsPoint(point: Point, margin = 0): boolean {
    const { x, y } = turnAbout(point, this.getCenterPoint(), -this.rotation);
    return (
      x >= this.x - margin &&
      x <= this.x + this.width + margin &&
      y >= this.y - margin &&
      y <= this.y + this.height + margin
    );
  }

  intersects(other: DCWorkspaceFrameRect): boolean {
    return doBoxesMeet(this.getUnrotatedBoundingBox(), other.getUnrotatedBoundingBox());
  }
}

export function turnAbout({ x, y }: Point, center: Point, angle: number): DCWorkspaceFramePoint {
  if (!angle) return new DCWorkspaceFramePoint(x, y);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [dx, dy] = [x - center.x, y - center.y];
  return new DCWorkspaceFramePoint(center.x + dx * cos - dy * sin, center.y + dx * sin + dy * cos);
}

export function doBoxesMeet(a: Box, b: Box): boolean {
  return a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;
}

/** Nothing without a box. */
export function boxAround(boxes: Iterable<Box>): DCWorkspaceFrameRect | undefined {
  let [left, top, right, bottom] = [
    Number.POSITIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
  ];
  for (const { x, y, width, height } of boxes) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return left <= right ? new DCWorkspaceFrameRect(left, top, right - left, bottom - top) : undefined;
}

export const boxAroundPoints = (points: readonly Point[]): DCWorkspaceFrameRect | undefined =>
  boxAround(points.map(({ x, y }) => ({ x, y, width: 0, height: 0 })));

export const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max);

/** As fine as a stored coordinate has to be: 0.05 pixels at ten times the size. */
export const roundCoordinate = (value: number): number => Math.round(value * 100) / 100 || 0;
