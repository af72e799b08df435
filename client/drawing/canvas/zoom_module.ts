import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { Env } from "#libs/shared/env.ts";
import type { DrawingBounds } from "../items/pages.ts";
import {
  type Box,
  boxAround,
  clamp,
  DCCanvasFramePoint,
  DCClientPoint,
  DCWorkspaceFramePoint,
  DCWorkspaceFrameRect,
  type Point,
} from "../items/points.ts";

export interface ZoomOptions {
  getBounds(): DrawingBounds;
  /** The boxes of all items, for what has to hold them all. */
  getItemBoxes(): Iterable<Box>;
  /** Infinite without any. */
  getTopOfItems(): number;
  /** Its pages are read one after the other: they are never shown all at once. */
  hasPdf?(): boolean;
  /** Neither buttons nor wheel change it. */
  fixedZoomLevel?: number;
}

export interface WheelLikeEvent {
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  deltaX: number;
  deltaY: number;
  clientX: number;
  clientY: number;
}

const HIGHEST_ZOOM = 8;
const LOWEST_ZOOM_OF_INFINITE = 0.05;
const LOWEST_ZOOM_OF_PDF = { phone: 0.45, other: 0.3 };
/** Beside a page that is seen in its whole width. */
export const PAGE_MARGIN = 16;
const BUTTON_STEP = 1.25;
/** The event of one mouse wheel notch has a delta of at least this, those of a trackpad are small. */
const NOTCH_DELTA = 100;
const PULL_ABOVE_TOP = 40;
/** The tools for reading lie there, over the button below the last page. */
const ROOM_FOR_READING_TOOLS = 56;
const REST_AFTER_MS = 150;
const ANIMATION_MS = 320;
const TINY = 1e-6;

/**
 * Which part of the workspace a canvas shows, and how large: the one place that leads from a point on the screen to one
 * among the items. The root is how far the view was moved from the place in which the bounds stand in the middle.
 */
export class DrawingZoomModule {
  /** At each change of place or size. Listeners only note it down for the next frame. */
  readonly moves = new EventHub("DrawingZoomModule.moves");
  /** Once nothing has moved for a moment. */
  readonly rests = new EventHub("DrawingZoomModule.rests");

  zoomLevel = 1;
  canvasX = 0;
  canvasY = 0;
  canvasWidth = 1;
  canvasHeight = 1;

  private root = new DCWorkspaceFramePoint(0, 0);
  private readonly restTimer = new NamedTimer("drawing-zoom-rest", () => this.rests.dispatchEvent(), REST_AFTER_MS);
  private animation?: ReturnType<typeof setInterval>;

  constructor(private readonly options: ZoomOptions) {
    if (options.fixedZoomLevel) this.zoomLevel = options.fixedZoomLevel;
  }

  dispose(): void {
    this.restTimer.cancel();
    clearInterval(this.animation);
  }

  /** Reads the layout. */
  updateCanvasSize(element: Element): void {
    const { x, y, width, height } = element.getBoundingClientRect();
    const topLeft = this.getVisibleWorkspaceRect();
    const isFirst = this.canvasWidth === 1;
    const isResized = width !== this.canvasWidth || height !== this.canvasHeight;
    Object.assign(this, { canvasX: x, canvasY: y, canvasWidth: Math.max(1, width), canvasHeight: Math.max(1, height) });
    if (isResized && !isFirst) this.setZoomRoot(this.rootShowing(topLeft, new DCCanvasFramePoint(0, 0)));
  }

  /** It can move and keep its size, as a popup does when the window grows: ink would lie beside the pen. Reads the layout. */
  updateCanvasPlace(element: Element): void {
    const { x, y } = element.getBoundingClientRect();
    Object.assign(this, { canvasX: x, canvasY: y });
  }

  getZoomDisplayRoot(): DCWorkspaceFramePoint {
    return this.root;
  }

  getScrollOrZoomInteractionActive(): boolean {
    return this.restTimer.isRunning;
  }

  /** Where a point of the workspace stands, in pixels from the canvas's corner. */
  workspaceToCanvasPoint({ x, y }: Point): DCCanvasFramePoint {
    const origin = this.boundsOrigin();
    const centering = this.getCanvasCenteringOffset();
    return new DCCanvasFramePoint(
      (x - origin.x - this.root.x) * this.zoomLevel + centering.x,
      (y - origin.y - this.root.y) * this.zoomLevel + centering.y,
    );
  }

  canvasToWorkspacePoint({ canvasX, canvasY }: DCCanvasFramePoint): DCWorkspaceFramePoint {
    const origin = this.boundsOrigin();
    const centering = this.getCanvasCenteringOffset();
    return new DCWorkspaceFramePoint(
      (canvasX - centering.x) / this.zoomLevel + this.root.x + origin.x,
      (canvasY - centering.y) / this.zoomLevel + this.root.y + origin.y,
    );
  }

  clientToCanvasPoint({ clientX, clientY }: DCClientPoint): DCCanvasFramePoint {
    return new DCCanvasFramePoint(clientX - this.canvasX, clientY - this.canvasY);
  }

  clientToWorkspacePoint(point: DCClientPoint): DCWorkspaceFramePoint {
    return this.canvasToWorkspacePoint(this.clientToCanvasPoint(point));
  }

  workspaceToClientPoint(point: Point): DCClientPoint {
    const { canvasX, canvasY } = this.workspaceToCanvasPoint(point);
    return new DCClientPoint(canvasX + this.canvasX, canvasY + this.canvasY);
  }

  getVisibleWorkspaceRect(): DCWorkspaceFrameRect {
    const { x, y } = this.canvasToWorkspacePoint(new DCCanvasFramePoint(0, 0));
    return new DCWorkspaceFrameRect(x, y, this.canvasWidth / this.zoomLevel, this.canvasHeight / this.zoomLevel);
  }

  /** Half of the room around fixed bounds, less than nothing where they are larger than the canvas. */
  getCanvasCenteringOffset(zoom = this.zoomLevel): Point {
    const bounds = this.options.getBounds();
    if (bounds.type === "infinite") return { x: 0, y: 0 };
    return { x: (this.canvasWidth - bounds.width * zoom) / 2, y: (this.canvasHeight - bounds.height * zoom) / 2 };
  }

  setZoomRoot(root: Point): void {
    const { x, y } = this.boundZoomPoint(root);
    if (x === this.root.x && y === this.root.y) return;
    this.root = new DCWorkspaceFramePoint(x, y);
    this.noteMove();
  }

  setZoomLevel(level: number): void {
    const { fixedZoomLevel } = this.options;
    this.zoomLevel = fixedZoomLevel ?? this.boundZoomLevel(level);
    this.root = this.boundZoomPoint(this.root);
    this.noteMove();
  }

  /** What lies under the point stays there. */
  zoomAroundPoint(level: number, point: DCClientPoint): void {
    const held = this.clientToWorkspacePoint(point);
    this.setZoomLevel(level);
    this.setZoomRoot(this.rootShowing(held, this.clientToCanvasPoint(point)));
  }

  alignTopLeftOfCanvasToWorkspacePoint(point: Point): void {
    this.setZoomRoot(this.rootShowing(point, new DCCanvasFramePoint(0, 0)));
  }

  alignCenterOfCanvasToWorkspacePoint(point: Point): void {
    this.setZoomRoot(this.rootShowing(point, new DCCanvasFramePoint(this.canvasWidth / 2, this.canvasHeight / 2)));
  }

  /** In pixels of the screen. */
  panBy(dx: number, dy: number): void {
    this.setZoomRoot({ x: this.root.x + dx / this.zoomLevel, y: this.root.y + dy / this.zoomLevel });
  }

  /**
   * The browser scrolls any element to keep the caret in view, and ink would lie beside the pen. The view goes there in its place,
   * also beyond the pages: words may run over their edge. Reads the layout.
   */
  takeOverScroll(element: Element): void {
    const { scrollLeft, scrollTop } = element;
    if (scrollLeft === 0 && scrollTop === 0) return;
    element.scrollLeft = element.scrollTop = 0;
    const { x, y } = this.root;
    this.root = new DCWorkspaceFramePoint(x + scrollLeft / this.zoomLevel, y + scrollTop / this.zoomLevel);
    this.noteMove();
  }

  onWheelOrPinch(event: WheelLikeEvent): void {
    clearInterval(this.animation);
    const { deltaX, deltaY } = event;
    if (event.ctrlKey || event.metaKey || event.altKey) {
      const isNotch = deltaX === 0 && Math.abs(deltaY) >= NOTCH_DELTA;
      const step = clamp(isNotch ? deltaY / 10 : deltaY, -15, 15);
      this.zoomAroundPoint(this.zoomLevel * (1 - 0.01 * step), DCClientPoint.fromEvent(event));
    } else if (event.shiftKey && deltaX === 0) this.panBy(deltaY, 0);
    else this.panBy(deltaX, deltaY);
  }

  zoomIn(): void {
    this.zoomAroundCenterPoint(this.zoomLevel * BUTTON_STEP);
  }

  zoomOut(): void {
    this.zoomAroundCenterPoint(this.zoomLevel / BUTTON_STEP);
  }

  /** Answers false where there is nothing to show. */
  zoomToFit(): boolean {
    const bounds = this.options.getBounds();
    if (bounds.type === "fixed" && this.options.hasPdf?.()) {
      this.zoomAroundCenterPoint((this.canvasWidth - 2 * PAGE_MARGIN) / Math.max(bounds.width, TINY));
      return true;
    }
    const { x = 0, y = 0, ...size } = bounds.type === "fixed" ? bounds : {};
    const content = "width" in size ? { x, y, ...size } : boxAround(this.options.getItemBoxes());
    if (content) this.zoomToWorkspaceBounds(content);
    return content !== undefined;
  }

  zoomToWorkspaceBounds({ x, y, width, height }: Box, largest = HIGHEST_ZOOM): void {
    const margin = Math.min(64, 0.28 * this.canvasWidth);
    const across = (this.canvasWidth - margin) / Math.max(width, TINY);
    const down = (this.canvasHeight - margin) / Math.max(height, TINY);
    this.zoomAroundCenterPoint(Math.min(across, down, largest), { x: x + width / 2, y: y + height / 2 });
  }

  /** Moves as little as it takes to show all of it, and makes it smaller only where it would not fit. */
  adjustViewportToContainWorkspaceRect({ x, y, width, height }: Box): void {
    if (this.canvasWidth <= 1) return;
    const wanted = { x: x - 5, y: y - 5, width: width + 10, height: height + 10 };
    const fitting = Math.min(this.canvasWidth / wanted.width, this.canvasHeight / wanted.height);
    if (fitting < this.zoomLevel) this.setZoomLevel(fitting);
    const seen = this.getVisibleWorkspaceRect();
    const startFor = (from: number, size: number, seenFrom: number, seenSize: number) =>
      from < seenFrom ? from : Math.max(seenFrom, from + size - seenSize);
    this.alignTopLeftOfCanvasToWorkspacePoint({
      x: startFor(wanted.x, wanted.width, seen.x, seen.width),
      y: startFor(wanted.y, wanted.height, seen.y, seen.height),
    });
  }

  /** Gets there within a third of a second. */
  zoomAroundCenterPoint(level: number, center?: Point): void {
    clearInterval(this.animation);
    const target = this.boundZoomLevel(level);
    const startLevel = this.zoomLevel;
    const startCenter = this.getVisibleWorkspaceRect().getCenterPoint();
    const end = center ?? startCenter;
    const startedAt = performance.now();
    const step = () => {
      const progress = Math.min(1, (performance.now() - startedAt) / ANIMATION_MS);
      const eased = 1 - (1 - progress) ** 3;
      if (progress === 1) clearInterval(this.animation);
      this.setZoomLevel(startLevel + (target - startLevel) * eased);
      this.alignCenterOfCanvasToWorkspacePoint({
        x: startCenter.x + (end.x - startCenter.x) * eased,
        y: startCenter.y + (end.y - startCenter.y) * eased,
      });
    };
    this.animation = setInterval(step, 16);
  }

  /**
   * How far the root can go. Content that fits stays in the middle, and its top can be pulled down a little, as can what was drawn
   * above it.
   */
  getBoundMinMaxPoints(): { minPoint: Point; maxPoint: Point } {
    const { x, y } = this.getCanvasCenteringOffset();
    const zoom = Math.max(this.zoomLevel, TINY);
    const above = Math.min(0, this.options.getTopOfItems() - this.boundsOrigin().y);
    const below = this.options.hasPdf?.() ? ROOM_FOR_READING_TOOLS : 0;
    return {
      minPoint: { x: Math.min(0, x / zoom), y: Math.min(0, (y - PULL_ABOVE_TOP) / zoom + above) },
      maxPoint: { x: Math.max(0, -x / zoom), y: Math.max(0, (below - y) / zoom) },
    };
  }

  boundZoomLevel(level: number): number {
    return clamp(level, this.lowestZoom(), HIGHEST_ZOOM);
  }

  private lowestZoom(): number {
    const bounds = this.options.getBounds();
    if (bounds.type === "infinite") return LOWEST_ZOOM_OF_INFINITE;
    if (this.options.hasPdf?.()) {
      const lowest = LOWEST_ZOOM_OF_PDF[Env.mobile.mode.isPhone ? "phone" : "other"];
      return Math.min(lowest, (this.canvasWidth - 2 * PAGE_MARGIN) / bounds.width);
    }
    const fit = Math.min(this.canvasWidth / bounds.width, this.canvasHeight / bounds.height);
    return Math.min(0.5, 0.9 * fit);
  }

  private boundZoomPoint({ x, y }: Point): DCWorkspaceFramePoint {
    if (this.options.getBounds().type === "infinite") return new DCWorkspaceFramePoint(x, y);
    const { minPoint, maxPoint } = this.getBoundMinMaxPoints();
    return new DCWorkspaceFramePoint(clamp(x, minPoint.x, maxPoint.x), clamp(y, minPoint.y, maxPoint.y));
  }

  private rootShowing({ x, y }: Point, { canvasX, canvasY }: DCCanvasFramePoint): Point {
    const origin = this.boundsOrigin();
    const centering = this.getCanvasCenteringOffset();
    return {
      x: x - origin.x - (canvasX - centering.x) / this.zoomLevel,
      y: y - origin.y - (canvasY - centering.y) / this.zoomLevel,
    };
  }

  private boundsOrigin(): Point {
    const bounds = this.options.getBounds();
    return bounds.type === "fixed" ? { x: bounds.x ?? 0, y: bounds.y ?? 0 } : { x: 0, y: 0 };
  }

  private noteMove(): void {
    this.restTimer.startOrRestart();
    this.moves.dispatchEvent();
  }
}
