import type { DrawingBounds as StoredBounds } from "#client/records/drawing_item.ts";
import { DCWorkspaceFrameRect } from "./points.ts";

export type DrawingBounds =
  (Extract<StoredBounds, { type: "fixed" }> & { x?: number; y?: number }) | Extract<StoredBounds, { type: "infinite" }>;

export interface DrawingPageInfo {
  background?: string;
  width?: number;
  height?: number;
  /** From 1, for a page of the PDF below. Absent on pages that the user has added. */
  pdfPageNumber?: number;
}

/** What a document keeps of its canvas beside the items. */
export interface ExtraDrawingInfo {
  pagesInfo: DrawingPageInfo[];
  zOrderVersion?: number;
  colorSchemeVersion?: number;
  quarantinedItems?: unknown[];
  backupPagesInfo?: DrawingPageInfo[];
  /** Of the PDF below, when its pages were last compared with the list. What the list lacks of these was taken out by somebody. */
  filePageCount?: number;
  recoveryReplacedOriginalURL?: string;
}

/** US letter at 100 units an inch. */
const PAGE_WIDTH = 850;
const PAGE_HEIGHT = 1100;
export const PAGE_GAP = 10;
/** Below the last page, for the button that adds one. */
export const ROOM_BELOW_PAGES = 64;

/** Where each page lies: one below the other, each in the middle of the widest. */
export function pageRects(pages: readonly DrawingPageInfo[]): DCWorkspaceFrameRect[] {
  const widest = widthOfPages(pages);
  let y = 0;
  return pages.map(({ width = PAGE_WIDTH, height = PAGE_HEIGHT }) => {
    const rect = new DCWorkspaceFrameRect((widest - width) / 2, y, width, height);
    y += height + PAGE_GAP;
    return rect;
  });
}

export function boundsOfPages(pages: readonly DrawingPageInfo[]): Extract<DrawingBounds, { type: "fixed" }> {
  const last = pageRects(pages).at(-1);
  const height = last ? last.y + last.height : PAGE_HEIGHT;
  return { type: "fixed", width: widthOfPages(pages), height: height + ROOM_BELOW_PAGES };
}

const widthOfPages = (pages: readonly DrawingPageInfo[]) =>
  Math.max(...pages.map(({ width = PAGE_WIDTH }) => width), pages.length ? 0 : PAGE_WIDTH);
