import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { isOnCanvasControl } from "../canvas/pointer_input.ts";
import { pdfPages } from "../needs.ts";

/** The tools that leave a press on a link to the link. */
const toolsForReading: readonly string[] = ["move", "select", "pdf_text"];

/**
 * Lays a canvas over the pages of a PDF, when the document has one. Tells the reader what the user does with the canvas, and
 * answers a function that ends it.
 */
export function layOverPdf(controller: DrawingCanvasController, pdfZibId: string): (() => void) | undefined {
  const pdf = pdfPages().open(controller, pdfZibId);
  if (!pdf) return undefined;
  controller.pdf = pdf;
  const { element, store, zoomModule } = controller;
  const listeners = new AbortController();
  const { signal } = listeners;

  // Pages that the user has added or moved are stored, and count more than those of the file.
  const hasOwnPages = store.getPagesInfo().some(({ pdfPageNumber }) => pdfPageNumber !== undefined);
  const loading = Tracker.autorun((computation) => {
    if (pdf.isLoading()) return;
    computation.stop();
    if (!hasOwnPages) controller.showPages(pdf.getPagesInfo());
  }, "pagesOfPdf");

  const notesOfHighlights = new Map<string, string>();
  const noteHighlights = (ids: Iterable<string>) => {
    for (const id of ids) {
      const item = store.getItem(id);
      if (item?.type === "pdf_area_highlight") notesOfHighlights.set(id, item.zibId);
    }
  };
  noteHighlights(store.getItemsArray().map(({ _id }) => _id));
  const stopListening = [
    zoomModule.rests.addListener(() => pdf.drawSharply()),
    store.pageChanges.addListener(() => pdf.drawAllInView()),
    store.subscribe(({ addedItemIds, removedItemIds, isFromStorage }) => {
      noteHighlights(addedItemIds);
      const notes = [...removedItemIds].flatMap((id) => notesOfHighlights.get(id) ?? []);
      if (notes.length > 0 && !isFromStorage) void pdf.removeAreaHighlights(notes);
    }),
  ];

  const isReading = () => toolsForReading.includes(Tracker.nonreactive(() => controller.getCurrentMode()));
  element.addEventListener(
    "click",
    (event) => {
      if (isReading() && !isOnCanvasControl(event)) pdf.openLinkAt(event.clientX, event.clientY);
    },
    { signal },
  );
  element.addEventListener(
    "pointermove",
    ({ buttons, clientX, clientY }) => {
      if (buttons === 0 && isReading()) controller.showCursor(pdf.cursorAt(clientX, clientY));
    },
    { signal },
  );
  return () => {
    loading.stop();
    listeners.abort();
    for (const stop of stopListening) stop();
    pdf.dispose();
  };
}

/** At once without a PDF. */
export function whenPdfIsLoaded({ pdf }: DrawingCanvasController): Promise<void> {
  return new Promise((resolve) => {
    Tracker.autorun((computation) => {
      if (pdf?.isLoading()) return;
      computation.stop();
      resolve();
    }, "whenPdfIsLoaded");
  });
}
