import {
  between,
  fitCameraToRect,
  type Viewport,
  type WhiteboardCameraView,
  wheelZoomFactor,
  zoomAbout,
} from "./camera.ts";
import type { Rect } from "./rectangles.ts";

const MARGIN = 40;
const FOLLOW_MS = 650;
const SMALLEST_FOR_STUDENT = 0.6;
/** A twitch of the hand takes nothing over. */
const TAKES_OVER_PX = 8;

interface Pointer {
  x: number;
  y: number;
}

/**
 * Moves the surface of the whiteboard in its window. It follows the tutor until somebody takes it over by wheel, drag or pinch, and
 * again after `follow`.
 */
export class WhiteboardCamera {
  private view: WhiteboardCameraView = { x: 0, y: 0, zoom: 1 };
  private readonly listening = new AbortController();
  private readonly pointers = new Map<number, Pointer>();
  private frame = 0;
  private motion = 0;
  private isFollowing = true;
  /** The board of the present stop, and what was drawn there last. */
  private column?: Rect;
  private last?: { item: Rect; blocks: readonly Rect[]; isForStudent: boolean };

  constructor(
    private readonly viewport: HTMLElement,
    private readonly surface: HTMLElement,
    private readonly onFollowingChange: (isFollowing: boolean) => void,
  ) {
    const { signal } = this.listening;
    viewport.addEventListener("wheel", (event) => this.turnWheel(event), { signal, passive: false });
    viewport.addEventListener("pointerdown", (event) => this.press(event), { signal });
    viewport.addEventListener("pointermove", (event) => this.drag(event), { signal });
    for (const end of ["pointerup", "pointercancel"] as const) {
      viewport.addEventListener(end, ({ pointerId }) => this.pointers.delete(pointerId), { signal });
    }
    const resizes = new ResizeObserver(() => this.isFollowing && this.panToTutor(0));
    resizes.observe(viewport);
    signal.addEventListener("abort", () => resizes.disconnect());
  }

  dispose(): void {
    this.listening.abort();
    cancelAnimationFrame(this.frame);
  }

  /** The tutor has come to another board. */
  showColumn(column: Rect, isAtOnce: boolean): void {
    this.column = column;
    this.last = undefined;
    this.setFollowing(true);
    this.panToTutor(isAtOnce ? 0 : FOLLOW_MS);
  }

  /** Both in places of the surface. For what the student is to do the camera steps back, so that the drawing stays in view. */
  onItemAdded(item: Rect, blocks: readonly Rect[], isForStudent = false): void {
    // While a question stands there, it stays in view with all that is drawn.
    if (!isForStudent && this.last?.isForStudent) return;
    this.last = { item, blocks, isForStudent };
    if (this.isFollowing) this.panToTutor(FOLLOW_MS);
  }

  follow(): void {
    this.setFollowing(true);
    this.panToTutor(FOLLOW_MS);
  }

  private panToTutor(durationMs: number): void {
    const { clientWidth: width, clientHeight: height } = this.viewport;
    if (!this.column || width === 0) return;
    const zoom = Math.min(1, (width - 2 * MARGIN) / this.column.width);
    const framed = {
      x: Math.max(MARGIN, (width - this.column.width * zoom) / 2) - this.column.x * zoom,
      y: MARGIN - this.column.y * zoom,
      zoom,
    };
    const viewport = { width, height, bottomInset: 0 };
    this.moveTo(this.last ? this.withLast(framed, viewport, this.last) : framed, durationMs);
  }

  private withLast(
    framed: WhiteboardCameraView,
    viewport: Viewport,
    { item, blocks, isForStudent }: NonNullable<WhiteboardCamera["last"]>,
  ): WhiteboardCameraView {
    const minimumZoom = isForStudent ? Math.min(framed.zoom, SMALLEST_FOR_STUDENT) : framed.zoom;
    const fitted = fitCameraToRect(framed, item, blocks, viewport, minimumZoom, MARGIN);
    if (!this.column || fitted.zoom === framed.zoom) return { ...fitted, x: framed.x };
    return { ...fitted, x: (viewport.width - this.column.width * fitted.zoom) / 2 - this.column.x * fitted.zoom };
  }

  private moveTo(target: WhiteboardCameraView, durationMs: number): void {
    cancelAnimationFrame(this.frame);
    const from = this.view;
    const isStill = durationMs === 0 || matchMedia("(prefers-reduced-motion: reduce)").matches;
    if (isStill) {
      this.show(target);
      return;
    }
    const startedAt = performance.now();
    const step = () => {
      const part = Math.min(1, (performance.now() - startedAt) / durationMs);
      this.show(between(from, target, part));
      if (part < 1) this.frame = requestAnimationFrame(step);
    };
    step();
  }

  private show(view: WhiteboardCameraView): void {
    this.view = view;
    this.surface.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.zoom})`;
  }

  private setFollowing(isFollowing: boolean): void {
    this.motion = 0;
    if (this.isFollowing === isFollowing) return;
    this.isFollowing = isFollowing;
    this.onFollowingChange(isFollowing);
  }

  private moveByHand(view: WhiteboardCameraView, distance: number): void {
    cancelAnimationFrame(this.frame);
    this.motion += distance;
    this.show(view);
    if (this.motion > TAKES_OVER_PX) this.setFollowing(false);
  }

  private turnWheel(event: WheelEvent): void {
    const isZoom = event.ctrlKey || event.metaKey;
    if (!isZoom && scrollsItself(event.target as Element, this.viewport)) return;
    event.preventDefault();
    const { deltaX, deltaY } = event;
    const { x, y, zoom } = this.view;
    const distance = (Math.abs(deltaX) + Math.abs(deltaY)) * (isZoom ? 4 : 1);
    const { left, top } = this.viewport.getBoundingClientRect();
    const view = isZoom
      ? zoomAbout(this.view, wheelZoomFactor(event), event.clientX - left, event.clientY - top)
      : { x: x - deltaX, y: y - deltaY, zoom };
    this.moveByHand(view, distance);
  }

  private press(event: PointerEvent): void {
    const target = event.target as Element;
    const isUsed = target.closest("[data-whiteboard-card], button, a, input, textarea");
    if (event.button !== 0 || isUsed) return;
    this.pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    this.viewport.setPointerCapture(event.pointerId);
  }

  private drag({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    const before = this.pointers.get(pointerId);
    if (!before) return;
    this.pointers.set(pointerId, { x, y });
    const [dx, dy] = [x - before.x, y - before.y];
    const other = [...this.pointers].find(([id]) => id !== pointerId)?.[1];
    if (!other) {
      if (dx || dy)
        this.moveByHand({ ...this.view, x: this.view.x + dx, y: this.view.y + dy }, Math.abs(dx) + Math.abs(dy));
      return;
    }
    const distanceTo = (point: Pointer) => Math.hypot(point.x - other.x, point.y - other.y);
    const [d0, d1] = [distanceTo(before), distanceTo({ x, y })];
    if (d0 === 0) return;
    const { left, top } = this.viewport.getBoundingClientRect();
    const panned = { ...this.view, x: this.view.x + dx / 2, y: this.view.y + dy / 2 };
    const view = zoomAbout(panned, d1 / d0, (x + other.x) / 2 - left, (y + other.y) / 2 - top);
    this.moveByHand(view, 4 * Math.abs(d1 - d0) + (Math.abs(dx) + Math.abs(dy)) / 2);
  }
}

/** Whether the wheel moves a card's own text. */
function scrollsItself(target: Element, viewport: Element): boolean {
  for (let element: Element | null = target; element && element !== viewport; element = element.parentElement) {
    const { overflowY } = getComputedStyle(element);
    if (/auto|scroll/.test(overflowY) && element.scrollHeight > element.clientHeight + 1) return true;
  }
  return false;
}
