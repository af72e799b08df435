import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import type {
  LinkAnnotation,
  PageClip,
  PageViewport,
  PdfMetadata,
  PdfThemeState,
  SelectableTextBox,
  TextBox,
} from "../engine/pdf_types.ts";

/** A PDF that lies below a canvas: what text selection, highlights and view options build on. */
export interface OpenedPdf {
  readonly canvas: PageCanvas;
  readonly pdfZib: ZibObject;
  readonly loader: PdfLoader;
  readonly renderer: PdfRenderer;
}

/** Where the file comes from. */
export interface PdfLoader {
  /** Reactive. */
  readonly state: { error: unknown; isLoading: boolean; progress: number | undefined };
  /** Reactive. When it changes, the reader starts anew with the other file. */
  getRawPDFURL(): string;
  /** Another file takes its place; notes and highlights stay. */
  replacePDFURL(url: string): Promise<void>;
}

/** The pages: what stands on them, where they are, and pictures of them. */
export interface PdfRenderer {
  /** The document is known. All that is asked of its pages waits for it. */
  readonly initializedFlag: WaitableFlag;
  readonly initialPageRenderedFlag: WaitableFlag;
  /** Reads the file anew. */
  restart(): Promise<void>;
  getPageCount(): number;
  getViewportForPageNumber(pageNumber: number): PageViewport | undefined;

  /** One list for each page asked for, in that order. */
  getTextBoxesOnPages(pageNumbers: readonly number[], options?: { cacheResults?: boolean }): Promise<TextBox[][]>;
  getSelectableTextBoxesOnPages(
    pageNumbers: readonly number[],
    options?: { cacheResults?: boolean },
  ): Promise<SelectableTextBox[][]>;
  getPageTextsOnPages(pageNumbers: readonly number[]): Promise<string[]>;
  /** An empty text for a page that cannot be read. For texts of whole documents. */
  getTextOnPage(pageNumber: number): Promise<string>;
  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]>;
  getMetadata(): Promise<PdfMetadata>;
  setPdfThemeState(state: PdfThemeState): void;

  /** Visible ones, and their neighbours. */
  getPDFPageNumbersInView(): number[];
  getPDFPageNumberToWorkspaceRect(): ReadonlyMap<number, PageClip>;
  /** The visible part of a page, measured from its own corner. */
  getVisiblePageClip(pageNumber: number): PageClip | null;
  getCurrentVisiblePDFPageNumberOneIndexed(): number | undefined;
  renderPageClipForScreenshot(
    pageNumber: number,
    clip: PageClip,
  ): Promise<{ imageBlob: Blob; width: number; height: number } | null>;
}

/** A marked part of a page, measured from the corner of that. */
export interface PageMark extends PageClip {
  /** As style sheets write it. */
  color: string;
}

/** What lies on the pages, from text selection to highlights. */
export interface ReadingTools {
  /** Other pages have come into view. */
  drawHighlightsInView(): void;
  setPage(pageNumber: number): void;
  marksOnPage(pageNumber: number): Promise<readonly PageMark[]>;
  /** Whether something is written below the picture of a marked area, or beside it. */
  hasNotes(zibId: string): boolean;
  /** The user has removed these areas from the canvas: their notes go too. */
  removeAreaHighlights(zibIds: readonly string[]): Promise<void>;
  /** Resolves when the file is no longer needed. */
  dispose(): Promise<void>;
}
