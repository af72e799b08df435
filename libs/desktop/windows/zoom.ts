/*
 * Zooms a window in half levels: the current factor becomes a level by logarithm, is moved one
 * step, kept within the limits and turned back into a factor.
 */
import type { ShellWindow } from "#libs/shell/shell.ts";

type Direction = "in" | "out";

const FACTOR_OF_ONE_LEVEL = 1.2;
const STEP = 0.5;
/** The browser's own limits. */
const [SMALLEST_FACTOR, LARGEST_FACTOR] = [0.25, 5];

export async function zoomWindow(window: ShellWindow | undefined, direction: Direction): Promise<void> {
  await window?.setZoomFactor(FACTOR_OF_ONE_LEVEL ** getNextZoomLevel(levelOf(window.zoomFactor()), direction));
}

function getNextZoomLevel(level: number, direction: Direction): number {
  // From factor 1, level 0, a step in gives level 0.5, a factor of about 1.095.
  const next = level + (direction === "in" ? STEP : -STEP);
  return Math.min(levelOf(LARGEST_FACTOR), Math.max(levelOf(SMALLEST_FACTOR), next));
}

function levelOf(factor: number): number {
  return Math.log(factor) / Math.log(FACTOR_OF_ONE_LEVEL);
}
