import { Tracker } from "#client/runtime/signals/tracker.ts";
import { canScrollBy, directionOf, type Movement, type SwipeDirection } from "./swipe_direction.ts";

/** Before that a finger may still mean a press. */
const LEAST_MOVEMENT = 8;
const NOT_FOR_SWIPES = "input, textarea, .no-swipe-interaction";

interface SwipeHandlers {
  /** Asked when a finger comes down. */
  isOn(): boolean;
  /** The element is to go along. */
  show(movement: Movement): void;
  /** It was taken far enough to one side. */
  swipe(direction: SwipeDirection, movement: Movement): void;
  /** It was let go before that. */
  reset(): void;
}

/**
 * Until the signal ends it. By native events: what follows the finger must keep the page from scrolling, for which React's come too late. */
export function followFinger(element: HTMLElement, signal: AbortSignal, handlers: SwipeHandlers): void {
  let start: Movement | undefined;
  let isSwiping = false;
  /** What could be scrolled when it began: a long card is read, not answered. */
  let scrolls = { up: false, down: false };
  const movementOf = ({ changedTouches }: TouchEvent): Movement => {
    const { clientX, clientY } = changedTouches[0]!;
    const y = clientY - start!.y;
    return { x: clientX - start!.x, y: isSwiping && (y < 0 ? scrolls.up : scrolls.down) ? 0 : y };
  };
  const end = () => {
    start = undefined;
    isSwiping = false;
  };
  const on = <Kind extends "touchstart" | "touchmove" | "touchend" | "touchcancel">(
    kind: Kind,
    run: (event: TouchEvent) => void,
  ) => element.addEventListener(kind, (event) => Tracker.nonreactive(() => run(event)), { signal, passive: false });

  on("touchstart", ({ target, touches }) => {
    if (isSwiping) handlers.reset();
    end();
    const isFree = touches.length === 1 && !(target as Element).closest(NOT_FOR_SWIPES) && !getSelection()?.toString();
    if (isFree && handlers.isOn()) {
      start = { x: touches[0]!.clientX, y: touches[0]!.clientY };
    }
  });
  on("touchmove", (event) => {
    if (!start) return;
    const movement = movementOf(event);
    if (!isSwiping) {
      if (Math.hypot(movement.x, movement.y) < LEAST_MOVEMENT) return;
      const canScroll = (by: Movement) => canScrollBy(event.target as Element, by);
      if (!event.cancelable || canScroll(movement)) return end();
      scrolls = { up: canScroll({ x: 0, y: -1 }), down: canScroll({ x: 0, y: 1 }) };
      isSwiping = true;
    }
    event.preventDefault();
    handlers.show(movementOf(event));
  });
  on("touchend", (event) => {
    if (!isSwiping) return end();
    const movement = movementOf(event);
    const direction = directionOf(movement);
    end();
    if (direction) handlers.swipe(direction, movement);
    else handlers.reset();
  });
  on("touchcancel", () => {
    if (isSwiping) handlers.reset();
    end();
  });
}
