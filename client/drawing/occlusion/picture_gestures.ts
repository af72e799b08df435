/*
 * Turns wheel, touch and mouse events on a frame into zoom factors with a place on the screen, and
 * scrolls the frame itself for a drag. The zoom belongs to the caller; what is kept here is the
 * last distance between two fingers. Calling the returned function removes the listeners.
 */
import { clamp } from "../items/points.ts";

type Place = Pick<MouseEvent, "clientX" | "clientY">;

/** One notch of a wheel, at most. */
const MOST_WHEEL = 15;

/** The wheel with Ctrl and two fingers zoom, and a drag with the mouse moves what is larger than its frame. */
export function followHand(frame: HTMLElement, zoomAround: (factor: number, place: Place) => void): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    // A deltaY of 100 is cut to 15 and gives 0.85; one of -5 gives 1.05.
    zoomAround(1 - 0.01 * clamp(event.deltaY, -MOST_WHEEL, MOST_WHEEL), event);
  };
  let distance = 0;
  const onTouch = (event: TouchEvent) => {
    const [one, other] = event.touches;
    if (!one || !other) {
      distance = 0;
      return;
    }
    event.preventDefault();
    const now = Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY);
    const middle = { clientX: (one.clientX + other.clientX) / 2, clientY: (one.clientY + other.clientY) / 2 };
    // The first event with two fingers just records their distance. From 100 to 120 pixels, the
    // factor is then 1.2.
    if (distance > 0) zoomAround(now / distance, middle);
    distance = now;
  };
  const onPointerMove = ({ buttons, movementX, movementY, pointerType }: PointerEvent) => {
    if (buttons === 1 && pointerType === "mouse") frame.scrollBy(-movementX, -movementY);
  };
  frame.addEventListener("wheel", onWheel, { signal, passive: false });
  for (const type of ["touchstart", "touchmove", "touchend"] as const) {
    frame.addEventListener(type, onTouch, { signal, passive: false });
  }
  frame.addEventListener("pointermove", onPointerMove, { signal });
  return () => listeners.abort();
}
