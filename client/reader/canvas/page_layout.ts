import type { DrawingPageInfo } from "#client/drawing/items/pages.ts";
import { type Box, clamp } from "#client/drawing/items/points.ts";
import type { PageClip, PageViewport } from "../engine/pdf_types.ts";

/** The part of a clip that lies on the page. */
export function clampPageClip(clip: PageClip, page: { width: number; height: number }): PageClip | null {
  const [x, y] = [clamp(clip.x, 0, page.width), clamp(clip.y, 0, page.height)];
  const width = clamp(clip.x + clip.width, 0, page.width) - x;
  const height = clamp(clip.y + clip.height, 0, page.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

/** Pages lie one below the other, in the order of the list. */
export function pagesBetween(pages: readonly (readonly [number, Box])[], top: number, bottom: number): number[] {
  let [low, high] = [0, pages.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const [, { y, height }] = pages[middle]!;
    if (y + height < top) low = middle + 1;
    else high = middle;
  }
  const found: number[] = [];
  for (let i = low; i < pages.length && pages[i]![1].y <= bottom; i++) found.push(pages[i]![0]);
  return found;
}

/**
 * Sizes as the file has them now, in the order that the user has made. Pages that are new in the file go where they belong. Of the
 * `filePageCount` pages that it had before, those that are missing were deleted.
 */
export function mergeRenderedPagesIntoPagesInfo(
  stored: readonly DrawingPageInfo[] | undefined,
  rendered: readonly DrawingPageInfo[],
  filePageCount = Math.max(0, ...(stored ?? []).map(({ pdfPageNumber = 0 }) => pdfPageNumber)),
): DrawingPageInfo[] {
  if (!stored?.length) return [...rendered];
  const renderedByNumber = new Map(rendered.map((page) => [page.pdfPageNumber, page]));
  const storedNumbers = new Set(stored.map(({ pdfPageNumber }) => pdfPageNumber));
  const missing = rendered
    .filter(({ pdfPageNumber }) => pdfPageNumber! > filePageCount && !storedNumbers.has(pdfPageNumber))
    .sort((a, b) => a.pdfPageNumber! - b.pdfPageNumber!);
  const merged = stored.flatMap((page) => {
    const { pdfPageNumber } = page;
    if (pdfPageNumber === undefined) return [page];
    const behind = missing.findIndex((other) => other.pdfPageNumber! > pdfPageNumber);
    const before = missing.splice(0, behind < 0 ? missing.length : behind);
    const now = renderedByNumber.get(pdfPageNumber);
    return [...before, now ? { ...page, width: now.width, height: now.height } : page];
  });
  return [...merged, ...missing];
}

/** What the engine need not measure. */
export function getCachedPageViewports(pages: readonly DrawingPageInfo[]): PageViewport[] | undefined {
  const isSize = (length: number | undefined): length is number => Number.isFinite(length) && length! > 0;
  const viewports = pages.flatMap(({ pdfPageNumber, width, height }) =>
    Number.isInteger(pdfPageNumber) && isSize(width) && isSize(height)
      ? { pageNumber: pdfPageNumber!, width, height }
      : [],
  );
  return viewports.length > 0 ? viewports.sort((a, b) => a.pageNumber - b.pageNumber) : undefined;
}

const SCREENSHOT_RENDER_SCALE = 2;
const MAX_SCREENSHOT_RENDER_SCALE = 6;
const SCREENSHOT_TARGET_WIDTH = 1200;
const SCREENSHOT_BOOST_PIXEL_COUNT = 2_000_000;
const MAX_SCREENSHOT_CANVAS_DIMENSION = 8192;
const MAX_SCREENSHOT_CANVAS_PIXEL_COUNT = 16_777_216;
/** Both sides are rounded up. */
const ROUNDING = 2 * MAX_SCREENSHOT_CANVAS_DIMENSION + 1;

/** A small part of a page becomes a larger picture, and none becomes larger than a canvas can be. */
export function scaleOfScreenshot({ width, height }: { width: number; height: number }): number {
  const scaleForPixels = (count: number) => Math.sqrt((count - ROUNDING) / (width * height));
  const wanted = Math.max(
    SCREENSHOT_RENDER_SCALE,
    Math.min(
      MAX_SCREENSHOT_RENDER_SCALE,
      SCREENSHOT_TARGET_WIDTH / width,
      scaleForPixels(SCREENSHOT_BOOST_PIXEL_COUNT),
    ),
  );
  return Math.min(
    wanted,
    MAX_SCREENSHOT_CANVAS_DIMENSION / width,
    MAX_SCREENSHOT_CANVAS_DIMENSION / height,
    scaleForPixels(MAX_SCREENSHOT_CANVAS_PIXEL_COUNT),
  );
}
