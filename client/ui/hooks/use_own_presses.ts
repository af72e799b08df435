import { type MouseEvent, useRef } from "react";

/**
 * Handlers for an element that comes below the pointer by a press on something else. Many people double-click everything: the second
 * press is not for what has come. Only that one, or who clicks quickly through several pages would lose more.
 */
export function useOwnPresses() {
  const hasOwn = useRef(false);
  const onPress = (event: MouseEvent) => {
    const isSecond = event.detail === 2;
    if (event.type === "mousedown" && !isSecond) hasOwn.current = true;
    if (hasOwn.current || !isSecond) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return { onMouseDownCapture: onPress, onClickCapture: onPress };
}
