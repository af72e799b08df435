import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";
import type { DrawingPageInfo } from "./items/pages.ts";

/** What is drawn on the pages of a PDF, on nothing. */
export interface DrawnSheets {
  /** A PDF with one page for each of the canvas, then another one for each page that has markers: words are read through them. */
  file: Uint8Array;
  /** Counted from 0. */
  pagesWithMarkers: readonly number[];
}

/** What the reader does for a canvas that lies over a PDF. */
export interface PdfPages {
  /** The sizes of the pages, before any of them is drawn. */
  getPagesInfo(): readonly DrawingPageInfo[];
  /** Reactive. The tools wait while it lasts. */
  isLoading(): boolean;
  /** Reactive. The colours of a PDF are its own, and ink has to be seen on them. */
  isDark(): boolean;
  /** One page for print and export, as an address that holds its picture. Numbers begin at 1. */
  pictureOfPage(pageNumber: number, scale: number): Promise<string | undefined>;
  /** What is marked on a page, where the canvas has it, as markup for an SVG. */
  marksOnPage(pageNumber: number): Promise<string>;
  /** The file itself with the drawings over its pages. */
  exportWithDrawings(drawings: DrawnSheets): Promise<Uint8Array>;
  /** After scrolling or zooming has come to rest. */
  drawSharply(): void;
  /** Undo has brought other pages. */
  drawAllInView(): void;
  /** Whether something is written below the picture of a marked area, or beside it. */
  hasNotes(zibId: string): boolean;
  /** Asks whether what is written below marked areas may go with them. Answers the areas that are to stay. */
  areasToKeep(zibIds: readonly string[]): Promise<readonly string[]>;
  /** The items follow once their notes are gone. */
  removeAreaHighlights(zibIds: readonly string[]): Promise<void>;
  /** Whether a link took the click. */
  openLinkAt(clientX: number, clientY: number): boolean;
  cursorAt(clientX: number, clientY: number): string | undefined;
  dispose(): void;
}

// Filled in client/reader/view/pdf_view.tsx
export const pdfPages = service<{
  /** Draws the pages of the PDF below the canvas. Nothing for a document without one. */
  open(canvas: import("./page_canvas.ts").PageCanvas, pdfZibId: string): PdfPages | undefined;
}>("pdfPages", { open: () => undefined });

/** How the cards of covers are asked. */
// Filled in client/start/feature_places/card_places.ts
export const coverPractice = service<{
  /** Whether the user types the answers to the note's cards. */
  isTyped(zib: ZibObject): Promise<boolean>;
}>("coverPractice", { isTyped: async () => false });

/** Makes flashcards of a text, in a screen of its own. Without it nothing of the kind is offered. */
// Filled in client/start/feature_places/card_places.ts
export const cardGeneration = service<{
  open?(request: { text: string; parent: ZibObject; isQuiz: boolean }): void;
}>("cardGeneration", {});

/** Teaches what stands in a document, beside it. Without it nothing of the kind is offered. */
// Filled in client/start/feature_places/learning_place.ts
export const lessonsOnText = service<{ open?(document: ZibObject): Promise<void> }>("lessonsOnText", {});
