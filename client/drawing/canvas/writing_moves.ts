import type { DrawingBounds } from "../items/pages.ts";
import { type Box, clamp, type Point } from "../items/points.ts";

export type WritingMove = "left" | "right" | "up" | "down" | "nextLine";

/** Of the width of what is seen: the last words stay in view. */
const ASIDE = 0.75;
const ALONG = 0.8;
/** Less than this is left of the line: the next one is meant. */
const LEAST_STEP = 0.2;

/**
 * Where the upper left corner of a writing window goes. It moves over the pages as a hand does: to the end of a line, then to the
 * next, and from the last whole line to the next page. Nothing where there is none.
 */
export function moveWritingWindow(
  seen: Box,
  bounds: DrawingBounds,
  pages: readonly Box[],
  move: WritingMove,
): Point | undefined {
  const { x, y, width, height } = seen;
  if (bounds.type === "infinite") {
    const steps: Record<WritingMove, Point> = {
      left: { x: -ASIDE * width, y: 0 },
      right: { x: ASIDE * width, y: 0 },
      up: { x: 0, y: -ALONG * height },
      down: { x: 0, y: ALONG * height },
      nextLine: { x: 0, y: ALONG * height },
    };
    return { x: x + steps[move].x, y: y + steps[move].y };
  }
  const [left, top] = [bounds.x ?? 0, bounds.y ?? 0];
  const [right, bottom] = [left + bounds.width - width, top + bounds.height - height];
  const within = (value: number) => clamp(value, top, Math.max(top, bottom));
  const lineBelow = () => {
    const page = pages.findLastIndex((each) => each.y < y + 1);
    const { y: pageTop, height: pageHeight } = pages[page] ?? { y: top, height: bounds.height };
    if (y + 2 * height < pageTop + pageHeight + 1) return { x: left, y: y + height };
    const next = pages[page + 1];
    return next && { x: next.x, y: next.y };
  };
  switch (move) {
    case "up":
      return { x, y: within(y - ALONG * height) };
    case "down":
      return { x, y: within(y + ALONG * height) };
    case "nextLine":
      return lineBelow();
    case "left": {
      const step = Math.min(ASIDE * width, x - left);
      return step > LEAST_STEP * width ? { x: x - step, y } : { x: right, y: within(y - height) };
    }
    case "right": {
      const step = Math.min(ASIDE * width, right - x);
      return step > LEAST_STEP * width ? { x: x + step, y } : lineBelow();
    }
  }
}
