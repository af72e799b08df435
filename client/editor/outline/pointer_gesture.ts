import { EdgeScrolling } from "./edge_scrolling.ts";

/** A press becomes a gesture after this many pixels; until then it is a click. */
const THRESHOLD = 4;

export interface GestureHandlers {
  /** The pointer has left the place of the press. Answers whether the gesture goes on. */
  begin(): boolean;
  /** Answers whether the page scrolls while the pointer is near its edges. */
  move(x: number, y: number): boolean;
  /** Released, or given up: by Escape, because the window has lost the focus, or the system took the pointer. */
  end(isReleased: boolean): void;
}

/** Follows a press of the main button until it is released, wherever that happens, and scrolls near the edges. */
export function followPointer(press: PointerEvent, scroller: HTMLElement, handlers: GestureHandlers): void {
  const listening = new AbortController();
  const { signal } = listening;
  let [x, y] = [press.clientX, press.clientY];
  let hasBegun = false;
  const edges = new EdgeScrolling(scroller, () => handlers.move(x, y));

  const end = (isReleased: boolean) => {
    listening.abort();
    edges.stop();
    if (!hasBegun) return;
    // The click that follows would set the caret or open what is under the pointer.
    const swallow = (event: Event) => event.stopPropagation();
    window.addEventListener("click", swallow, { capture: true, once: true });
    setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
    handlers.end(isReleased);
  };
  const onMove = (event: PointerEvent) => {
    if (event.pointerId !== press.pointerId) return;
    [x, y] = [event.clientX, event.clientY];
    if (!hasBegun) {
      if (Math.hypot(x - press.clientX, y - press.clientY) < THRESHOLD) return;
      if (!handlers.begin()) {
        end(false);
        return;
      }
      hasBegun = true;
    }
    if (handlers.move(x, y)) edges.follow(y);
  };
  window.addEventListener("pointermove", onMove, { signal });
  window.addEventListener("pointerup", () => end(true), { signal, capture: true });
  window.addEventListener("pointercancel", () => end(false), { signal });
  window.addEventListener("blur", () => end(false), { signal });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !hasBegun) return;
    event.stopPropagation();
    end(false);
  };
  window.addEventListener("keydown", onKeyDown, { signal, capture: true });
}
