/*
 * Remembers where and when a single finger came down on the page, and on its release decides
 * whether the stroke was a swipe and to which side.
 */
import { type RefObject, useEffect, useRef } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";

const interactive = "button, a, [role=button], input, textarea, select, [contenteditable]";
const LEAST_PX = 60;
const LONGEST_MS = 600;

/** A quick stroke of one finger to the side, over what has no use for it itself. */
export function useSwipe(page: RefObject<HTMLElement | null>, onSwipe: (direction: "next" | "back") => void): void {
  const swipe = useLatestRef(onSwipe);
  /** The page may be drawn anew while the finger is on it. */
  const start = useRef<{ x: number; y: number; at: number }>(undefined);
  // Without a dependency list this runs after each render, so a page element that was replaced
  // gets its listeners; the earlier ones are aborted first.
  useEffect(() => {
    const frame = page.current;
    if (!frame) return;
    const begin = ({ touches, target, timeStamp: at }: TouchEvent) => {
      const isFree = touches.length === 1 && !isUsed(target as Element, frame);
      // A second finger on the page clears the start, so a pinch doesn't end as a swipe.
      start.current = isFree ? { x: touches[0].clientX, y: touches[0].clientY, at } : undefined;
    };
    const end = ({ changedTouches: [touch], timeStamp: at }: TouchEvent) => {
      if (!start.current) return;
      const { x, y, at: from } = start.current;
      const [dx, dy] = [touch.clientX - x, touch.clientY - y];
      // 80 px to the left and 30 px down in 300 ms is "next": 80 is over 60 and over 2 × 30. With
      // 45 px down it fails, as 80 isn't over 90.
      const isSwipe = Math.abs(dx) > LEAST_PX && Math.abs(dx) > 2 * Math.abs(dy) && at - from < LONGEST_MS;
      start.current = undefined;
      if (isSwipe) swipe.current(dx < 0 ? "next" : "back");
    };
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true };
    frame.addEventListener("touchstart", begin, options);
    frame.addEventListener("touchend", end, options);
    return () => listening.abort();
  });
}

function isUsed(target: Element, frame: Element): boolean {
  if (target.closest(interactive)) return true;
  for (let element: Element | null = target; element && element !== frame; element = element.parentElement) {
    const { overflowX } = getComputedStyle(element);
    // The width has to decide, since CSS computes `overflow-x` to auto even for a box meant to
    // scroll only vertically. One pixel allows for rounding.
    if (/auto|scroll/.test(overflowX) && element.scrollWidth > element.clientWidth + 1) return true;
  }
  return false;
}
