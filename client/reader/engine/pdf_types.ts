/*
 * What the engine tells of a PDF. Lengths are points of the page at scale 1, which are also the units of the canvas; they are
 * measured from the upper left corner of the page. Pages count from 1.
 */

export interface PageViewport {
  pageNumber: number;
  width: number;
  height: number;
}

export interface DocumentInfo {
  numPages: number;
  /** One for each page, in their order. */
  pageViewports: PageViewport[];
}

/** One run of letters, mostly a whole line. */
export interface TextBox {
  pageNumber: number;
  /** Its place among all runs of the page, those without a box included. */
  itemIndex: number;
  text: string;
  dir: string;
  fontName: string;
  /** A line ends with it. */
  hasEOL: boolean;
  left: number;
  top: number;
  width: number;
  height: number;
  fontSize: number;
}

export interface SelectableTextBox extends TextBox {
  /** Which part of the width lies before each letter, and 1 at the end. Absent where letters are spaced evenly. */
  charPrefixFractions?: number[];
}

export interface PageTextBoxes<Box extends TextBox = TextBox> {
  pageNumber: number;
  textBoxes: Box[];
}

export interface LinkAnnotation {
  id: string;
  pageNumber: number;
  left: number;
  top: number;
  width: number;
  height: number;
  targetPageNumber?: number;
  /** Of a kind that can be opened. */
  url?: string;
  /** As it stands in the file, whatever it is. Never open it. */
  unsafeUrl?: string;
  title?: string;
}

export interface PdfMetadata {
  contentDispositionFilename: string | null;
  /** Title, Author, Keywords and the like. */
  info: Record<string, unknown>;
  metadata: Record<string, unknown> | null;
}

/** An entry of the file's own table of contents. */
export interface PdfBookmark {
  title: string;
  /** From 1. Nothing where it leads to no page of the file. */
  page?: number;
  entries: PdfBookmark[];
}

/** How the file says that it is ordered. */
export interface PdfStructure {
  bookmarks: PdfBookmark[];
  /** The printed number of each page. */
  pageLabels?: string[];
}

/** A part of one page. */
export interface PageClip {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface RenderRequest {
  canvasKey: string;
  pageNumber: number;
  /** Null for the whole page. */
  clip: PageClip | null;
  scale: number;
  devicePixelRatio: number;
  layer: "base" | "detail" | "screenshot";
  /** False for a page that may come into view next. */
  isVisible?: boolean;
  /** The picture is wanted as a file, not on the canvas. */
  returnsImage?: boolean;
  /** Grows with each request for the same canvas. */
  requestId: number;
}

export interface RenderAnswer {
  pageNumber: number;
  invalidateSelectableTextBoxes: boolean;
  imageBlob?: Blob;
  /** For the canvas. None when something newer is wanted on it. */
  picture?: ImageBitmap;
}

/** "kessaro" is dark in the dark mode of the application; "light" and "invert" keep the colours of the file. */
export interface PdfThemeState {
  darkMode: boolean;
  pdfTheme: string;
}

export interface InitializationArguments {
  urlToUse: string;
  cMapUrl: string;
  cMapPacked: boolean;
  standardFontDataUrl: string;
  wasmUrl: string;
  iccUrl: string;
  pdfThemeState: PdfThemeState;
}

/** How far the start has come. */
export interface InitializationProgress {
  stage: string;
  moduleStage?: string;
  numPages?: number;
  scannedPages?: number;
  loadedBytes?: number;
  totalBytes?: number;
}

export interface ThumbnailRequest {
  pageNumber: number;
  width: number;
  height: number;
  jpegQuality?: number;
  /** Nothing for a page of one colour. */
  skipUniformThumbnail?: boolean;
  pdfThemeState?: PdfThemeState;
  /** Names the request in what is told of its progress. */
  diagnosticId?: string;
}
