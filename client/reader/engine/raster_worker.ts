/*
 * Runs the engine of one PDF in a thread of its own and answers the page's commands over a
 * Gigalink. The link is made at the start, while the engine is imported only when initialize
 * comes; the other commands wait for the promise that this leaves behind. Progress goes the other
 * way, as events whose failure to arrive is ignored. initialize has to come first: without it the
 * commands reject, except destroy, which does nothing.
 */
import { DedicatedWorkerLinker } from "#client/storage/worker/link/dedicated_worker_linker.ts";
import { Gigalink, type LinkerRef } from "#client/storage/worker/link/gigalink.ts";
import type { PdfDocument } from "./pdf_document.ts";
import type {
  InitializationArguments,
  InitializationProgress,
  PageViewport,
  PdfThemeState,
  RenderRequest,
  ThumbnailRequest,
} from "./pdf_types.ts";

const RASTER_WORKER_NAME = "drawing_canvas_pdf_raster";

/** What the worker tells the page. */
export interface RasterWorkerEvents {
  initializationProgress(sender: LinkerRef, progress: InitializationProgress): void;
  thumbnailProgress(sender: LinkerRef, progress: { requestId: string; stage: string; elapsedMs: number }): void;
}

/**
 * The thread of one PDF. It answers at once and loads the engine then: a worker that keeps the page waiting for its first
 * answer is taken for dead.
 */
function commandsOfRasterWorker(getPage: () => Gigalink<RasterWorkerEvents>) {
  // Holds the promise and not the document, so commands that arrive during the import wait for it
  // instead of failing.
  let document: Promise<PdfDocument> | undefined;
  const opened = () => {
    if (!document) throw new Error("PDF raster worker was asked to render before init.");
    return document;
  };
  return {
    initialize(_page: LinkerRef, options: InitializationArguments): void {
      // The promise is not returned, so initialize is answered before the import is done.
      document = import("./pdf_document.ts").then(
        ({ PdfDocument }) =>
          new PdfDocument(options, (progress) => getPage().send.initializationProgress(progress).catch(closed)),
      );
    },
    getDocumentInfo: async (_page: LinkerRef, known?: PageViewport[]) => (await opened()).getDocumentInfo(known),
    attachCanvas: async (_page: LinkerRef, canvasKey: string) => (await opened()).pictures.attachCanvas(canvasKey),
    detachCanvas: async (_page: LinkerRef, canvasKey: string) => (await opened()).pictures.detachCanvas(canvasKey),
    async renderPage(_page: LinkerRef, request: RenderRequest) {
      const answer = await (await opened()).renderPage(request);
      // The bitmap is handed over rather than copied, so this thread can't use it afterwards. An
      // answer without a picture hands over nothing.
      return Gigalink.transfer(answer, answer.picture ? [answer.picture] : []);
    },
    async getPageThumbnailDataUrl(_page: LinkerRef, request: ThumbnailRequest) {
      const { diagnosticId: requestId } = request;
      const startedAt = performance.now();
      const onStage = (stage: string) => {
        const elapsedMs = Math.round(performance.now() - startedAt);
        // A request without a diagnosticId is worked on without telling of its stages.
        if (requestId) getPage().send.thumbnailProgress({ requestId, stage, elapsedMs }).catch(closed);
      };
      return (await opened()).pictures.getPageThumbnailDataUrl(request, onStage);
    },
    getTextBoxesOnPage: async (_page: LinkerRef, pageNumbers: readonly number[], cacheResults?: boolean) =>
      (await opened()).getTextBoxesOnPage(pageNumbers, cacheResults),
    getSelectableTextBoxesOnPage: async (_page: LinkerRef, pageNumbers: readonly number[], cacheResults?: boolean) =>
      (await opened()).getSelectableTextBoxesOnPage(pageNumbers, cacheResults),
    getLinkAnnotationsOnPage: async (_page: LinkerRef, pageNumber: number) =>
      (await opened()).getLinkAnnotationsOnPage(pageNumber),
    getMetadata: async () => (await opened()).getMetadata(),
    getStructure: async () => (await opened()).getStructure(),
    setPdfThemeState: async (_page: LinkerRef, theme: PdfThemeState) => (await opened()).setTheme(theme),
    cleanupPDFDocumentCaches: async () => (await opened()).cleanup(),
    destroy: async () => (await document)?.destroy(),
  };
}

/** Nobody listens any more. */
const closed = () => {};

/**
 * Derived from the object above, so a changed command changes this type with it.
 */
export type RasterWorkerCommands = ReturnType<typeof commandsOfRasterWorker>;

export function startRasterWorker(): void {
  // The commands need the link and the link needs the commands. The function is called only when
  // there is progress to tell, and by then page is set.
  const commands = commandsOfRasterWorker(() => page);
  const page: Gigalink<RasterWorkerEvents> = new Gigalink(commands, new DedicatedWorkerLinker(RASTER_WORKER_NAME));
}
