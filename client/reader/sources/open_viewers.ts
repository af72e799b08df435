import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { PdfHighlightPosition } from "../highlights/pdf_highlight.ts";
import type { SentenceContext } from "../text/sentence_finder.ts";
import type { SourceFind } from "../text/source_find.ts";

/** A source on screen, for whoever leads there: references to highlights, citations, and other features. */
export interface SourceViewer {
  readonly sourceId: string;
  /** Absent where nothing can be looked for. */
  readonly find?: SourceFind;
  isReady(): boolean;
  hasFailed(): boolean;
  scrollToHighlight(highlightId: string): Promise<boolean>;
  /** Brings words of the source into view, and marks them for a moment. PDFs find a sentence by its page. */
  showWords?(words: string): void;
  /** Of an article, in their order. */
  getHeadings?(): HTMLHeadingElement[];
}

export interface PdfViewer extends SourceViewer {
  getPagesCount(): number;
  setPage(pageNumber: number): void;
  getPageInView(): number | undefined;
  getSelectedText(): string | undefined;
  getClosestSentenceMatchOnPage(
    pageNumber: number,
    sentence: string,
    context?: SentenceContext,
  ): Promise<{ text: string; position: PdfHighlightPosition } | undefined>;
  getPageTexts(): Promise<string[]>;
}

const viewers = new Set<SourceViewer>();

export function registerViewer(viewer: SourceViewer): () => void {
  viewers.add(viewer);
  return () => viewers.delete(viewer);
}

/** The one that was opened last; without an id that of any source. */
export const findViewer = (sourceId?: string): SourceViewer | undefined =>
  [...viewers].findLast((viewer) => sourceId === undefined || viewer.sourceId === sourceId);

export const findPdfViewer = (sourceId?: string): PdfViewer | undefined =>
  [...viewers].findLast(
    (viewer): viewer is PdfViewer => "setPage" in viewer && (sourceId === undefined || viewer.sourceId === sourceId),
  );

const TRIES = 100;
const BETWEEN_TRIES_MS = 100;

export const waitForPdfViewer = (sourceId: string | undefined, tries?: number): Promise<PdfViewer | undefined> =>
  waitForViewer(() => findPdfViewer(sourceId), tries);

/** Nothing when it can't be opened, or takes longer than anybody waits. */
export async function waitForViewer<Viewer extends SourceViewer>(
  find: () => Viewer | undefined,
  tries = TRIES,
): Promise<Viewer | undefined> {
  for (let i = 0; i < tries; i++) {
    const viewer = find();
    if (viewer?.hasFailed()) return undefined;
    if (viewer?.isReady()) return viewer;
    await sleep(BETWEEN_TRIES_MS);
  }
  return undefined;
}
