import {
  afterCameraEvent,
  between,
  fitCameraToRect,
  type Viewport,
  type WhiteboardCameraEvent,
  type WhiteboardCameraState,
  type WhiteboardCameraView,
  wheelZoomFactor,
  zoomAbout,
} from "./camera.ts";
import type { Rect } from "./rectangles.ts";

const MARGIN = 40;
const FOLLOW_MS = 650;
/** What somebody has to answer must be read without effort. Where the drawing has no room beside it, its lower part stays in view. */
const SMALLEST_FOR_STUDENT = 0.9;
/** A twitch of the hand takes nothing over. */
const TAKES_OVER_PX = 8;
/** A press without more than this is one on what lies there. */
const PRESS_PX = 4;
const AT_REST_MS = 150;
const SWIPE_ENDS_MS = 250;
/** A press on one of them is for itself. A mouse also selects the text of a card; a finger moves the board there, as everywhere. */
const CONTROLS = "button, a, label, input, textarea, select, [role=slider], [contenteditable]";

interface Pointer {
  x: number;
  y: number;
}

/**
 * Moves the surface of the whiteboard in its window. It follows the tutor until somebody takes it over by wheel, drag or pinch, or
 * presses on an earlier board, and again after `follow`. Boards are the elements of the surface with a `data-board-key`.
 */
export class WhiteboardCamera {
  /** That of the tutor: it has to be there before something is drawn. */
  speed = 1;
  private view: WhiteboardCameraView = { x: 0, y: 0, zoom: 1 };
  private state: WhiteboardCameraState = { isFollowing: true };
  private readonly listening = new AbortController();
  private readonly pointers = new Map<number, Pointer>();
  private frame = 0;
  /** How far the hand has moved it since it followed, and since the last press. */
  private motion = 0;
  private pressed?: { target: Element; motion: number };
  private swipe = { sideways: 0, hasZoomed: false };
  private restTimer?: ReturnType<typeof setTimeout>;
  private swipeTimer?: ReturnType<typeof setTimeout>;
  /** The board at which the tutor is, and what was drawn there last. */
  private latestKey?: string;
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
      viewport.addEventListener(end, ({ pointerId }) => this.letGo(pointerId), { signal });
    }
    const resizes = new ResizeObserver(() => this.state.isFollowing && this.panToTutor(0));
    resizes.observe(viewport);
    signal.addEventListener("abort", () => resizes.disconnect());
  }

  dispose(): void {
    this.listening.abort();
    cancelAnimationFrame(this.frame);
    clearTimeout(this.restTimer);
    clearTimeout(this.swipeTimer);
  }

  /** The tutor has come to another board. */
  comeTo(key: string, isAtOnce: boolean): void {
    this.latestKey = key;
    this.last = undefined;
    this.tell({ type: "follow" }, isAtOnce ? 0 : FOLLOW_MS);
  }

  /** Both in places of the surface. For what the student is to do the camera steps back, so that the drawing stays in view. */
  onItemAdded(item: Rect, blocks: readonly Rect[], isForStudent = false): void {
    // While a question stands there, it stays in view with all that is drawn.
    if (!isForStudent && this.last?.isForStudent) return;
    this.last = { item, blocks, isForStudent };
    if (this.state.isFollowing) this.panToTutor(FOLLOW_MS);
  }

  /** The boards have other sizes, and lie elsewhere. */
  fitAgain(): void {
    const shown = this.boardOf(this.state.shownKey);
    if (this.state.isFollowing) this.panToTutor(0);
    else if (shown) this.moveTo(this.framingOf(shown), 0);
  }

  follow(): void {
    this.tell({ type: "follow" });
  }

  lookAt(key: string): void {
    this.tell({ type: "show", key });
  }

  private tell(event: WhiteboardCameraEvent, durationMs = FOLLOW_MS): void {
    if (event.type !== "moved") {
      clearTimeout(this.restTimer);
      clearTimeout(this.swipeTimer);
      this.swipe = { sideways: 0, hasZoomed: false };
    }
    const { state, pan } = afterCameraEvent(this.state, event, this.latestKey);
    const hasChanged = state.isFollowing !== this.state.isFollowing;
    this.state = state;
    if (state.isFollowing) this.motion = 0;
    if (hasChanged) this.onFollowingChange(state.isFollowing);
    if (pan === "tutor") this.panToTutor(durationMs);
    const shown = pan === "shown" && this.boardOf(state.shownKey);
    if (shown && this.viewport.clientWidth > 0) this.moveTo(this.framingOf(shown), durationMs);
  }

  private boards(): { key: string | undefined; rect: Rect }[] {
    return [...this.surface.querySelectorAll<HTMLElement>("[data-board-key]")].map((board) => {
      const { offsetLeft: x, offsetTop: y, offsetWidth: width, offsetHeight: height } = board;
      return { key: board.dataset.boardKey, rect: { x, y, width, height } };
    });
  }

  private boardOf = (key: string | undefined): Rect | undefined =>
    key === undefined ? undefined : this.boards().find((board) => board.key === key)?.rect;

  /** The one in the middle of the window. */
  private nearestKey(): string | undefined {
    const middle = (this.viewport.clientWidth / 2 - this.view.x) / this.view.zoom;
    const distance = ({ x, width }: Rect) => Math.abs(x + width / 2 - middle);
    return this.boards().sort((a, b) => distance(a.rect) - distance(b.rect))[0]?.key;
  }

  /** All of its width, from its top. */
  private framingOf({ x, y, width }: Rect): WhiteboardCameraView {
    const room = this.viewport.clientWidth;
    const zoom = Math.min(1, (room - 2 * MARGIN) / width);
    return { x: Math.max(MARGIN, (room - width * zoom) / 2) - x * zoom, y: MARGIN - y * zoom, zoom };
  }

  private panToTutor(durationMs: number): void {
    const { clientWidth: width, clientHeight: height } = this.viewport;
    const board = this.boardOf(this.latestKey);
    if (!board || width === 0) return;
    const framed = this.framingOf(board);
    const viewport = { width, height, bottomInset: 0 };
    this.moveTo(this.last ? this.withLast(board, framed, viewport, this.last) : framed, durationMs);
  }

  private withLast(
    board: Rect,
    framed: WhiteboardCameraView,
    viewport: Viewport,
    { item, blocks, isForStudent }: NonNullable<WhiteboardCamera["last"]>,
  ): WhiteboardCameraView {
    const minimumZoom = isForStudent ? Math.min(framed.zoom, SMALLEST_FOR_STUDENT) : framed.zoom;
    const fitted = fitCameraToRect(framed, item, blocks, viewport, minimumZoom, MARGIN);
    if (fitted.zoom === framed.zoom) return { ...fitted, x: framed.x };
    return { ...fitted, x: (viewport.width - board.width * fitted.zoom) / 2 - board.x * fitted.zoom };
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
      const part = Math.min(1, ((performance.now() - startedAt) * this.speed) / durationMs);
      this.show(between(from, target, part));
      if (part < 1) this.frame = requestAnimationFrame(step);
    };
    step();
  }

  private show(view: WhiteboardCameraView): void {
    this.view = view;
    this.surface.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.zoom})`;
  }

  private moveByHand(view: WhiteboardCameraView, distance: number): void {
    cancelAnimationFrame(this.frame);
    this.motion += distance;
    if (this.pressed) this.pressed.motion += distance;
    this.show(view);
    if (this.motion > TAKES_OVER_PX && this.state.isFollowing) this.tell({ type: "moved" });
  }

  private rest(): void {
    const key = this.nearestKey();
    if (!this.state.isFollowing && this.pointers.size === 0 && key) this.tell({ type: "settled", key });
  }

  /** Whoever has pushed another board into the middle sees all of it. Within a board, and from near, it stays where it is. */
  private endSwipe(before: string | undefined): void {
    const key = this.nearestKey();
    const board = this.boardOf(key);
    const isFromFar = board && Math.abs(this.view.zoom - this.framingOf(board).zoom) < 0.05;
    if (key && key !== before && isFromFar) this.tell({ type: "show", key });
    else this.rest();
  }

  private get shownKey(): string | undefined {
    return this.state.shownKey ?? this.latestKey;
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
    if (isZoom) this.swipe.hasZoomed = true;
    else this.swipe.sideways += Math.abs(deltaX);
    const before = this.shownKey;
    clearTimeout(this.restTimer);
    clearTimeout(this.swipeTimer);
    const { hasZoomed, sideways } = this.swipe;
    if (hasZoomed || sideways <= TAKES_OVER_PX) this.restTimer = setTimeout(() => this.rest(), AT_REST_MS);
    else this.swipeTimer = setTimeout(() => this.endSwipe(before), SWIPE_ENDS_MS);
  }

  private press(event: PointerEvent): void {
    const target = event.target as Element;
    const isTouch = event.pointerType === "touch";
    const isUsed = target.closest(isTouch ? CONTROLS : `[data-whiteboard-card], ${CONTROLS}`);
    if (event.button !== 0 || isUsed || (isTouch && scrollsItself(target, this.viewport))) return;
    cancelAnimationFrame(this.frame);
    this.pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    this.pressed = { target, motion: 0 };
    // A finger stays with what it has touched, so that a tap there still counts.
    if (!isTouch) this.viewport.setPointerCapture(event.pointerId);
  }

  private letGo(pointerId: number): void {
    if (!this.pointers.delete(pointerId) || this.pointers.size > 0 || !this.pressed) return;
    const { target, motion } = this.pressed;
    this.pressed = undefined;
    const key = target.closest<HTMLElement>("[data-board-key]")?.dataset.boardKey;
    if (motion > PRESS_PX) this.endSwipe(this.shownKey);
    else if (key && key !== this.shownKey) this.tell({ type: "show", key });
    // The press has stopped it on its way.
    else if (this.state.isFollowing) this.panToTutor(FOLLOW_MS);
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

/** Whether the wheel, or a finger, moves a card's own text. */
function scrollsItself(target: Element, viewport: Element): boolean {
  for (let element: Element | null = target; element && element !== viewport; element = element.parentElement) {
    const { overflowY } = getComputedStyle(element);
    if (/auto|scroll/.test(overflowY) && element.scrollHeight > element.clientHeight + 1) return true;
  }
  return false;
}
