import type { PdfHighlightPosition } from "../highlights/pdf_highlight.ts";

/** A PDF on screen, for whoever leads there: citations, references to highlights, and other features. */
export interface PdfViewer {
  readonly sourceId: string;
  /** Its pages are known. */
  isReady(): boolean;
  hasFailed(): boolean;
  getPagesCount(): number;
  setPage(pageNumber: number): void;
  scrollToHighlight(highlightId: string): Promise<boolean>;
  getClosestSentenceMatchOnPage(
    pageNumber: number,
    sentence: string,
  ): Promise<{ text: string; position: PdfHighlightPosition } | undefined>;
  getPageTexts(): Promise<string[]>;
}

const viewers = new Set<PdfViewer>();

export function registerViewer(viewer: PdfViewer): () => void {
  viewers.add(viewer);
  return () => viewers.delete(viewer);
}

/** The one that was opened last; without an id that of any source. */
export const findViewer = (sourceId?: string): PdfViewer | undefined =>
  [...viewers].findLast((viewer) => sourceId === undefined || viewer.sourceId === sourceId);
