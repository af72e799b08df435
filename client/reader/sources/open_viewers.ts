import type { ForeignStep } from "#client/drawing/store/undo_redo.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import type { PdfHighlightPosition } from "../highlights/pdf_highlight.ts";
import type { SentenceContext } from "../text/sentence_finder.ts";
import type { SourceFind } from "../text/source_find.ts";

/** A source on screen, for whoever leads there: references to highlights, citations, and other features. */
export interface SourceViewer {
  readonly sourceId: string;
  /** Absent where nothing can be looked for. */
  readonly find?: SourceFind;
  /** Reactive, as is `hasFailed`. */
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
  ): Promise<{ text: string; place?: number; position: PdfHighlightPosition } | undefined>;
  getPageTexts(): Promise<string[]>;
  /** Of what was made of the PDF, and is taken back by its keys. */
  addUndoStep(step: ForeignStep): void;
}

const viewers = new ReactiveVar<readonly SourceViewer[]>([], Object.is, "viewers");

export function registerViewer(viewer: SourceViewer): () => void {
  viewers.set([...viewers.getNonReactive(), viewer]);
  return () => viewers.set(viewers.getNonReactive().filter((each) => each !== viewer));
}

/** The one that was opened last; without an id that of any source. Reactive. */
export const findViewer = (sourceId?: string): SourceViewer | undefined =>
  viewers.get().findLast((viewer) => sourceId === undefined || viewer.sourceId === sourceId);

export const findPdfViewer = (sourceId?: string): PdfViewer | undefined =>
  viewers
    .get()
    .findLast(
      (viewer): viewer is PdfViewer => "setPage" in viewer && (sourceId === undefined || viewer.sourceId === sourceId),
    );

const LONGEST_WAIT_MS = 10_000;

export const waitForPdfViewer = (sourceId: string | undefined, ms?: number): Promise<PdfViewer | undefined> =>
  waitForViewer(() => findPdfViewer(sourceId), ms);

/** Nothing when it can't be opened, or takes longer than anybody waits. */
export function waitForViewer<Viewer extends SourceViewer>(
  find: () => Viewer | undefined,
  ms = LONGEST_WAIT_MS,
): Promise<Viewer | undefined> {
  let search: Computation | undefined;
  const opened = new Promise<Viewer | undefined>((resolve) => {
    search = Tracker.autorun(() => {
      const viewer = find();
      if (viewer?.hasFailed()) resolve(undefined);
      else if (viewer?.isReady()) resolve(viewer);
    }, "waitForViewer");
  });
  return orAfter(ms, opened).finally(() => search?.stop());
}
