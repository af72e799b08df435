/** How far a finger has moved, in pixels: to the right and downwards. */
export interface Movement {
  x: number;
  y: number;
}

export type SwipeDirection = "left" | "right" | "up" | "down";

const SWIPE_THRESHOLD = 130;

/** What a finger that is lifted now has said. Nothing when it has not gone far enough. */
export function directionOf({ x, y }: Movement): SwipeDirection | undefined {
  if (y < -SWIPE_THRESHOLD) return "up";
  if (y > SWIPE_THRESHOLD) return "down";
  if (x < -SWIPE_THRESHOLD) return "left";
  return x > SWIPE_THRESHOLD ? "right" : undefined;
}

/** Where it leads to, and how much of the way it has come, from 0 to 1. */
export function leaningOf(movement: Movement): { direction: SwipeDirection; progress: number } {
  const { x, y } = movement;
  const mainly = Math.abs(y) > Math.abs(x) ? (y < 0 ? "up" : "down") : x < 0 ? "left" : "right";
  const progress = Math.min(1, Math.max(Math.abs(x), Math.abs(y)) / SWIPE_THRESHOLD);
  return { direction: directionOf(movement) ?? mainly, progress };
}

/** Whether something under the finger could follow it. That way it scrolls. */
export function canScrollBy(from: Element, { x, y }: Movement): boolean {
  const isVertical = Math.abs(y) > Math.abs(x);
  for (let element: Element | null = from; element; element = element.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(element);
    const [overflow, at, most] = isVertical
      ? [overflowY, element.scrollTop, element.scrollHeight - element.clientHeight]
      : [overflowX, Math.abs(element.scrollLeft), element.scrollWidth - element.clientWidth];
    const isBackwards = isVertical ? y > 0 : x > 0;
    if (/auto|scroll/.test(overflow) && (isBackwards ? at > 0 : at < most - 1)) return true;
  }
  return false;
}
