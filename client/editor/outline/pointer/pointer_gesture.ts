import { EdgeScrolling } from "./edge_scrolling.ts";

/** A press becomes a gesture after this many pixels; until then it is a click. */
const THRESHOLD = 4;

export interface GestureHandlers {
  /** In pixels, for what is mostly clicked. */
  threshold?: number;
  /** The pointer has left the place of the press. Answers whether the gesture goes on. */
  begin(): boolean;
  /** Answers whether the page scrolls while the pointer is near its edges, or which other element does. */
  move(x: number, y: number): boolean | HTMLElement;
  /** Released, or given up: by Escape, because the window has lost the focus, or the system took the pointer. */
  end(isReleased: boolean): void;
  /** Released where it was pressed. */
  click?(): void;
  /** Gives it up: what it acts on is gone. */
  signal?: AbortSignal;
}

/** Follows a press of the main button until it is released, wherever that happens, and scrolls near the edges. */
export function followPointer(press: PointerEvent, scroller: HTMLElement, handlers: GestureHandlers): void {
  const listening = new AbortController();
  const { signal } = listening;
  let [x, y] = [press.clientX, press.clientY];
  let hasBegun = false;
  const edges = new EdgeScrolling(() => handlers.move(x, y));

  const end = (isReleased: boolean) => {
    listening.abort();
    edges.stop();
    if (!hasBegun) {
      if (isReleased) handlers.click?.();
      return;
    }
    // The click that follows would set the caret or open what is under the pointer.
    const swallow = (event: Event) => event.stopPropagation();
    window.addEventListener("click", swallow, { capture: true, once: true });
    setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
    handlers.end(isReleased);
  };
  // Another finger may touch the screen meanwhile.
  const isOwn = ({ pointerId }: PointerEvent) => pointerId === press.pointerId;
  const onMove = (event: PointerEvent) => {
    // With no button held it is a stray one: taken for a drag, it would select lines, which the next Backspace deletes.
    if (!isOwn(event) || event.buttons === 0) return;
    [x, y] = [event.clientX, event.clientY];
    if (!hasBegun) {
      if (Math.hypot(x - press.clientX, y - press.clientY) < (handlers.threshold ?? THRESHOLD)) return;
      if (!handlers.begin()) {
        end(false);
        return;
      }
      hasBegun = true;
    }
    const scrolling = handlers.move(x, y);
    if (scrolling) edges.follow(scrolling === true ? scroller : scrolling, y);
    else edges.stop();
  };
  window.addEventListener("pointermove", onMove, { signal });
  window.addEventListener("pointerup", (event) => isOwn(event) && end(true), { signal, capture: true });
  window.addEventListener("pointercancel", (event) => isOwn(event) && end(false), { signal });
  window.addEventListener("blur", () => end(false), { signal });
  handlers.signal?.addEventListener("abort", () => end(false), { signal });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !hasBegun) return;
    event.stopPropagation();
    end(false);
  };
  window.addEventListener("keydown", onKeyDown, { signal, capture: true });
}

const LONG_PRESS_MS = 450;
/** A finger never rests entirely. */
const LONG_PRESS_DRIFT = 10;

/** Tells a finger that rests from one that taps. One that scrolls is neither. */
export function followTouch(press: PointerEvent, handlers: { tap(): void; longPress?(): void }): void {
  const listening = new AbortController();
  const end = (then?: () => void) => {
    clearTimeout(timer);
    listening.abort();
    then?.();
  };
  const timer = setTimeout(() => end(handlers.longPress), LONG_PRESS_MS);
  const listen = (type: "pointermove" | "pointerup" | "pointercancel", act: (event: PointerEvent) => void) => {
    const options = { signal: listening.signal, capture: true };
    window.addEventListener(type, (event) => event.pointerId === press.pointerId && act(event), options);
  };
  listen("pointerup", () => end(handlers.tap));
  listen("pointercancel", () => end());
  listen("pointermove", ({ clientX, clientY }) => {
    if (Math.max(Math.abs(clientX - press.clientX), Math.abs(clientY - press.clientY)) >= LONG_PRESS_DRIFT) end();
  });
}
