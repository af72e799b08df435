import { type TouchEvent, useEffect, useRef } from "react";
import { useLatestRef } from "./use_latest_ref.ts";

interface LongPress {
  onLongPress(): void;
  /** The finger goes up after a long press. */
  onRelease?(): void;
  onPressStart?(event: TouchEvent): void;
  delayMs?: number;
}

/** Handlers for an element that answers to a finger that rests on it. Any movement of the finger ends the wait. */
export function useLongPress({ onLongPress, onRelease, onPressStart, delayMs = 400 }: LongPress) {
  const latest = useLatestRef(onLongPress);
  const press = useRef<{ timer?: ReturnType<typeof setTimeout>; hasFired: boolean }>({ hasFired: false });

  useEffect(() => {
    const cancel = () => clearTimeout(press.current.timer);
    document.addEventListener("touchmove", cancel, { passive: true });
    return () => {
      cancel();
      document.removeEventListener("touchmove", cancel);
    };
  }, []);

  const end = () => {
    clearTimeout(press.current.timer);
    if (press.current.hasFired) onRelease?.();
    press.current.hasFired = false;
  };
  return {
    onTouchStart(event: TouchEvent) {
      onPressStart?.(event);
      clearTimeout(press.current.timer);
      press.current = {
        hasFired: false,
        timer: setTimeout(() => {
          press.current.hasFired = true;
          latest.current();
        }, delayMs),
      };
    },
    onTouchEnd: end,
    onTouchCancel: end,
  };
}
