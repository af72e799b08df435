import { DCClientPoint } from "../items/points.ts";
import { FingerTaps, STILL_PIXELS } from "./finger_taps.ts";
import type { FrameScheduler } from "./frame_scheduler.ts";
import { Momentum } from "./momentum.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

export interface PointerSample {
  clientX: number;
  clientY: number;
  /** From 0 to 1. */
  pressure: number;
  timeStamp: number;
}

export interface DrawingCanvasPointerEvent {
  clientX: number;
  clientY: number;
  pointerId: number;
  pointerType: "mouse" | "pen" | "touch";
  /** All places where the pointer was since the last event, the latest at the end. */
  samples: readonly PointerSample[];
  /** Where it will probably be when the next frame is on the screen. */
  predicted: readonly PointerSample[];
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** What takes the presses on a canvas: the chosen tool. */
export interface PointerTarget {
  onPointerDown(event: DrawingCanvasPointerEvent): void;
  /** Only while it is pressed. */
  onPointerMove(event: DrawingCanvasPointerEvent): void;
  onPointerUp(event: DrawingCanvasPointerEvent): void;
  onPointerCancel(): void;
  onHover?(event: DrawingCanvasPointerEvent): void;
  /** The pointer has left the canvas. */
  onHoverEnd?(): void;
}

export interface PointerInputOptions {
  element: HTMLElement;
  zoomModule: DrawingZoomModule;
  /** Asked at each press, and while the pointer passes over the canvas. */
  getTarget(event: PointerEvent): PointerTarget;
  /** Before a press reaches the tool. */
  onPress(event: PointerEvent): void;
  /** No pointer is down any more. */
  onAllReleased(): void;
  /** Several fingers have tapped twice. */
  onFingerTaps(fingers: number): void;
  /** The button on the side of a pen was clicked. */
  onPenButton(): void;
  frameScheduler: FrameScheduler;
}

interface Press {
  pointerId: number;
  target: PointerTarget;
  since: number;
  start: DCClientPoint;
  /** From its start, in pixels: who writes an "o" ends where it began. */
  farthest: number;
  last: DrawingCanvasPointerEvent;
}

/** The other end of a pen. */
export const ERASER_BUTTON = 5;
/** Two fingers never touch at the same moment. What is drawn for longer was meant. */
const PINCH_BEGINS_WITHIN_MS = 250;
/** Held for so long, the button of a pen opens the menu. */
const PEN_MENU_AFTER_MS = 400;
/** Over the glass or on it: what touches the page then is the hand that holds it. */
const PEN_IS_NEAR_MS = 400;

/** Buttons and texts on the canvas carry it: a press there is theirs. */
export const CANVAS_CONTROL = "data-canvas-control";

export const isOnCanvasControl = ({ target }: Event): boolean =>
  target instanceof Element && target.closest(`[${CANVAS_CONTROL}]`) !== null;

/**
 * Leads presses to the tool, after those that move the view: the middle button, two fingers, and one finger once a pen has
 * been seen, since the hand rests on the glass while it writes.
 */
export class PointerInput {
  private press?: Press;
  private pan?: { pointerId: number; last: DCClientPoint };
  private readonly touches = new Map<number, DCClientPoint>();
  /** A hand rests on the page while somebody writes: the page stays where it is. */
  private isPalmDown = false;
  private lastPenTime = Number.NEGATIVE_INFINITY;
  private readonly listeners = new AbortController();
  private readonly momentum: Momentum;
  private readonly taps: FingerTaps;
  private penButton?: { pointerId: number; menuTimer: ReturnType<typeof setTimeout> };

  constructor(private readonly options: PointerInputOptions) {
    const { element } = options;
    this.momentum = new Momentum(options);
    this.taps = new FingerTaps(options.onFingerTaps);
    const { signal } = this.listeners;
    for (const type of ["pointerenter", "pointerdown"])
      element.addEventListener(type, () => options.zoomModule.updateCanvasPlace(element), { signal });
    const listen = (type: "pointerdown" | "pointermove" | "pointerup" | "pointercancel") =>
      element.addEventListener(type, (event) => this[type](event), { signal });
    for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) listen(type);
    element.addEventListener("pointerleave", (event) => options.getTarget(event).onHoverEnd?.(), { signal });
    // A release outside of the window never arrives.
    addEventListener("blur", () => this.releaseAll(), { signal });
    element.addEventListener("contextmenu", (event) => this.contextmenu(event), { signal });
    element.addEventListener("wheel", (event) => this.wheel(event), { signal, passive: false });
  }

  dispose(): void {
    this.releaseAll();
    this.momentum.stop();
    this.listeners.abort();
  }

  /** A hand that rests on the page does nothing, and may lie there for as long as somebody writes. */
  isAnyPointerDown(): boolean {
    return this.press !== undefined || this.pan !== undefined || (this.touches.size > 0 && !this.isPalmDown);
  }

  private releaseAll(): void {
    this.release();
    this.releasePenButton();
    this.pan = undefined;
    this.touches.clear();
  }

  private forgetTouches(): void {
    if (this.press?.last.pointerType === "touch") this.release();
    this.touches.clear();
    this.isPalmDown = false;
  }

  private pointerdown(event: PointerEvent): void {
    if (isOnCanvasControl(event)) return;
    const { element, getTarget, onPress } = this.options;
    onPress(event);
    this.momentum.stop();
    const point = DCClientPoint.fromEvent(event);
    if (event.pointerType === "pen") {
      if (event.button === 2) {
        this.pressPenButton(event);
        return;
      }
      this.lastPenTime = event.timeStamp;
      this.isPalmDown = this.touches.size > 0;
      // The hand came first, and was taken for a finger that draws.
      if (this.press?.last.pointerType === "touch") this.cancelPress();
    }
    if (event.pointerType === "touch") {
      // It is the only one on the glass: the release of an earlier one was lost.
      if (event.isPrimary && this.touches.size > 0) this.forgetTouches();
      this.isPalmDown ||= event.timeStamp - this.lastPenTime < PEN_IS_NEAR_MS;
      this.touches.set(event.pointerId, point);
      this.taps.onDown(event.timeStamp, this.touches.size);
      element.setPointerCapture(event.pointerId);
      if (this.touches.size > 1 || this.lastPenTime > 0) {
        if (this.press?.last.pointerType === "touch") this.endTouchPress(event.timeStamp);
        return;
      }
    }
    if (event.button === 1) {
      event.preventDefault();
      element.setPointerCapture(event.pointerId);
      this.pan = { pointerId: event.pointerId, last: point };
    } else if ((event.button === 0 || event.button === ERASER_BUTTON) && !this.press) {
      element.setPointerCapture(event.pointerId);
      const target = getTarget(event);
      const last = normalizeCanvasPointerEvent(event);
      this.press = { pointerId: event.pointerId, target, since: event.timeStamp, start: point, farthest: 0, last };
      target.onPointerDown(last);
    }
  }

  private pointermove(event: PointerEvent): void {
    const { zoomModule } = this.options;
    if (event.pointerType === "pen") this.lastPenTime = event.timeStamp;
    if (event.pointerId === this.press?.pointerId) {
      this.press.last = normalizeCanvasPointerEvent(event);
      const distance = this.press.start.distanceToOther(DCClientPoint.fromEvent(event));
      this.press.farthest = Math.max(this.press.farthest, distance);
      if (event.pointerType === "touch") this.touches.set(event.pointerId, DCClientPoint.fromEvent(event));
      this.press.target.onPointerMove(this.press.last);
    } else if (event.pointerId === this.pan?.pointerId) {
      const { last } = this.pan;
      this.pan.last = DCClientPoint.fromEvent(event);
      zoomModule.panBy(last.clientX - event.clientX, last.clientY - event.clientY);
    } else if (this.touches.has(event.pointerId)) {
      if (!this.isPalmDown) this.moveView(event);
    } else if (event.buttons === 0) this.options.getTarget(event).onHover?.(normalizeCanvasPointerEvent(event));
  }

  private pointerup(event: PointerEvent): void {
    if (event.pointerId === this.penButton?.pointerId) {
      this.releasePenButton();
      this.options.onPenButton();
    }
    if (event.pointerId === this.press?.pointerId) this.release(normalizeCanvasPointerEvent(event));
    this.forget(event);
  }

  /** The system has taken the pointer. A finger was part of a gesture then; what a pen has written stays. */
  private pointercancel(event: PointerEvent): void {
    if (event.pointerId === this.press?.pointerId) {
      if (event.pointerType === "touch") this.endTouchPress(event.timeStamp);
      else this.release();
    }
    this.forget(event);
  }

  private release(event = this.press?.last): void {
    const { press } = this;
    this.press = undefined;
    if (press && event) press.target.onPointerUp(event);
  }

  /** The first finger of a pinch has begun to draw. */
  private endTouchPress(now: number): void {
    const { press } = this;
    if (!press) return;
    // One that only rested there has placed nothing, however late the second one comes.
    if (now - press.since > PINCH_BEGINS_WITHIN_MS && press.farthest >= STILL_PIXELS) {
      this.isPalmDown = true;
      this.release();
    } else this.cancelPress();
  }

  private cancelPress(): void {
    const { press } = this;
    this.press = undefined;
    press?.target.onPointerCancel();
  }

  private pressPenButton({ pointerId, clientX, clientY }: PointerEvent): void {
    const menuTimer = setTimeout(() => {
      this.releasePenButton();
      const event = new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX, clientY });
      this.options.element.dispatchEvent(event);
    }, PEN_MENU_AFTER_MS);
    this.penButton = { pointerId, menuTimer };
  }

  private releasePenButton(): void {
    clearTimeout(this.penButton?.menuTimer);
    this.penButton = undefined;
  }

  /** The system opens one at once when it sees the button of a pen. */
  private contextmenu(event: MouseEvent): void {
    if (!(event instanceof PointerEvent) || event.pointerType !== "pen") return;
    event.preventDefault();
    event.stopPropagation();
  }

  private forget({ pointerId, timeStamp }: PointerEvent): void {
    const wasTouch = this.touches.delete(pointerId);
    if (wasTouch && this.touches.size === 0) {
      if (this.isPalmDown) this.taps.forget();
      else {
        this.taps.onAllUp(timeStamp);
        this.momentum.release(timeStamp);
      }
    }
    if (this.touches.size === 0) this.isPalmDown = false;
    if (this.pan?.pointerId === pointerId) this.pan = undefined;
    if (!this.isAnyPointerDown()) this.options.onAllReleased();
  }

  /** One finger drags it, two also make it larger or smaller. */
  private moveView(event: PointerEvent): void {
    const { zoomModule } = this.options;
    const before = [...this.touches.values()].slice(0, 2);
    this.touches.set(event.pointerId, DCClientPoint.fromEvent(event));
    const after = [...this.touches.values()].slice(0, 2);
    const [from, to] = [middleOf(before), middleOf(after)];
    const [dx, dy] = [from.clientX - to.clientX, from.clientY - to.clientY];
    zoomModule.panBy(dx, dy);
    this.momentum.note({ time: event.timeStamp, dx, dy });
    this.taps.onMove(Math.hypot(dx, dy));
    if (after.length < 2) return;
    const spread = before[0]!.distanceToOther(before[1]!);
    if (spread > 0) {
      zoomModule.zoomAroundPoint((zoomModule.zoomLevel * after[0]!.distanceToOther(after[1]!)) / spread, to);
    }
  }

  private wheel(event: WheelEvent): void {
    if (event.target instanceof Element && event.target.closest("[data-canvas-scrolls]")) return;
    event.preventDefault();
    event.stopPropagation();
    this.momentum.stop();
    this.options.zoomModule.onWheelOrPinch(event);
  }
}

function middleOf(points: readonly DCClientPoint[]): DCClientPoint {
  const sum = points.reduce((a, b) => new DCClientPoint(a.clientX + b.clientX, a.clientY + b.clientY));
  return new DCClientPoint(sum.clientX / points.length, sum.clientY / points.length);
}

/** Later ones are guesses: the ink would tremble at its end. */
const MOST_PREDICTED = 2;

const sampleOf = ({ clientX, clientY, pressure, timeStamp }: PointerEvent): PointerSample => ({
  clientX,
  clientY,
  pressure,
  timeStamp,
});

function normalizeCanvasPointerEvent(event: PointerEvent): DrawingCanvasPointerEvent {
  const coalesced = event.getCoalescedEvents?.() ?? [];
  const { clientX, clientY, pointerId, ctrlKey, metaKey, altKey, shiftKey } = event;
  return {
    clientX,
    clientY,
    pointerId,
    pointerType: event.pointerType === "pen" || event.pointerType === "touch" ? event.pointerType : "mouse",
    samples: (coalesced.length > 0 ? coalesced : [event]).map(sampleOf),
    predicted: (event.getPredictedEvents?.() ?? []).slice(0, MOST_PREDICTED).map(sampleOf),
    ctrlKey,
    metaKey,
    altKey,
    shiftKey,
  };
}
