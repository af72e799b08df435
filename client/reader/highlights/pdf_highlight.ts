import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { areaOf, type Rect, unionOf } from "../text/text_layout.ts";

/** A rectangle with the size of the page in the same units: it lies at the same words however large the page is shown. */
export interface PdfScaledRect {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  width: number;
  height: number;
  pageNumber?: number;
}

export interface PdfHighlightPosition {
  boundingRect: PdfScaledRect;
  /** One for each line piece. None for an area. */
  rects: PdfScaledRect[];
  pageNumber: number;
}

export interface PdfHighlightContent {
  text?: string;
  textBefore?: string;
  textAfter?: string;
  /** In the text of the page. Older ones don't have it. */
  place?: number;
  /** The file with the picture of an area. Older ones hold the picture itself in `image`. */
  imageUrl?: string;
  image?: string;
}

/** What the slot `Data` of a highlight's note holds. */
export interface StoredPdfHighlight {
  id: string;
  content: PdfHighlightContent;
  position?: PdfHighlightPosition;
  /** It shows a cited sentence for a moment. One that nobody wrote below goes when the PDF is opened next. */
  isTemporary?: boolean;
}

export interface PdfHighlight extends StoredPdfHighlight {
  zib: ZibObject;
  color: string;
}

export interface PageRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

const { PDFHighlight } = BuiltInPowerupCode;
const TINY = 1e-6;

/** Nothing for a note that is no highlight, or whose data cannot be read. */
export function readPdfHighlight(zib: ZibObject): PdfHighlight | undefined {
  if (!zib.hasPowerup(PDFHighlight)) return undefined;
  try {
    const stored = JSON.parse(zib.getPowerupProperty(PDFHighlight, PowerupSlotCodes.PDFHighlight.Data) ?? "");
    if (typeof stored?.id !== "string") return undefined;
    return { ...stored, content: stored.content ?? {}, zib, color: zib.getHighlightColor() || "Yellow" };
  } catch {
    return undefined;
  }
}

export const isAreaHighlight = ({ content }: StoredPdfHighlight): boolean => !!(content.imageUrl ?? content.image);

export function rectsOfHighlight({ position }: StoredPdfHighlight): PdfScaledRect[] {
  if (!position) return [];
  const rects = position.rects?.length ? position.rects : position.boundingRect ? [position.boundingRect] : [];
  return rects.map((rect) => ({ ...rect, pageNumber: rect.pageNumber ?? position.pageNumber }));
}

const WHOLE_PAGE: PageRect = { x: 0, y: 0, width: 1, height: 1 };

/** The share of a page that it covers. */
export const sizeOfHighlight = (highlight: StoredPdfHighlight): number =>
  areaOf(rectsOfHighlight(highlight).map((rect) => scaledRectToWorkspace(rect, WHOLE_PAGE)));

export function scaledRectToWorkspace({ x1, y1, x2, y2, width, height }: PdfScaledRect, page: PageRect): Rect {
  const across = page.width / Math.max(width, TINY);
  const down = page.height / Math.max(height, TINY);
  return { left: page.x + x1 * across, top: page.y + y1 * down, width: (x2 - x1) * across, height: (y2 - y1) * down };
}

/** In the units of `size`. */
export function workspaceRectToScaled(
  rect: Rect,
  page: PageRect,
  pageNumber: number,
  size: { width: number; height: number } = page,
): PdfScaledRect {
  const across = size.width / Math.max(page.width, TINY);
  const down = size.height / Math.max(page.height, TINY);
  const left = (rect.left - page.x) * across;
  const top = (rect.top - page.y) * down;
  const [x1, y1, x2, y2] = [left, top, left + rect.width * across, top + rect.height * down].map(round);
  return { x1: x1!, y1: y1!, x2: x2!, y2: y2!, width: size.width, height: size.height, pageNumber };
}

/** Nothing where none of the rectangles lies on a page. Each belongs to the page on which its middle lies. */
export function positionOfTextRects(
  rects: readonly Rect[],
  pages: ReadonlyMap<number, PageRect>,
): PdfHighlightPosition | undefined {
  const placed = rects.flatMap((rect) => {
    const [x, y] = [rect.left + rect.width / 2, rect.top + rect.height / 2];
    for (const [pageNumber, page] of pages) {
      if (x >= page.x && x <= page.x + page.width && y >= page.y && y <= page.y + page.height) {
        return [{ rect, pageNumber, page }];
      }
    }
    return [];
  });
  const [first] = placed;
  if (!first) return undefined;
  const { pageNumber, page } = first;
  const bounds = placed.filter((each) => each.pageNumber === pageNumber).map(({ rect }) => rect);
  return {
    pageNumber,
    boundingRect: workspaceRectToScaled(bounds.reduce(unionOf), page, pageNumber),
    rects: placed.map((each) => workspaceRectToScaled(each.rect, each.page, each.pageNumber)),
  };
}

const round = (value: number) => Math.round(value * 100) / 100;
