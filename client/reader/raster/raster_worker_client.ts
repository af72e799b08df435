/*
 * Carries requests about one PDF to a worker and brings text, pictures and page data back. Calls
 * go through `request`, which makes the link on first use and remembers how to reject what is
 * still waiting, so that `destroy` can end it at once. `initialize` has to come before other
 * requests, because the worker is handed its config as soon as it connects. Rendered pictures go
 * to canvases that were attached under a key, while events from the worker feed the diagnostics,
 * the constructor's callbacks and the thumbnail listeners.
 */
import { DedicatedWorkerClientLinker } from "#client/storage/worker/link/dedicated_worker_client_linker.ts";
import { Gigalink } from "#client/storage/worker/link/gigalink.ts";
import type {
  DocumentInfo,
  InitializationArguments,
  InitializationProgress,
  LinkAnnotation,
  PageTextBoxes,
  PageViewport,
  PdfMetadata,
  PdfStructure,
  PdfThemeState,
  RenderAnswer,
  RenderRequest,
  SelectableTextBox,
  ThumbnailRequest,
} from "../engine/pdf_types.ts";
import type { RasterWorkerCommands, RasterWorkerEvents } from "../engine/raster_worker.ts";

/** A normal end: whoever asked has gone. */
export class DrawingCanvasPDFRasterWorkerDestroyedError extends Error {
  override name = "DrawingCanvasPDFRasterWorkerDestroyedError";
  /** Nobody has to hear of it. */
  readonly ignoreSentry = true;
}

export interface ThumbnailProgress {
  requestId: string;
  stage: string;
  elapsedMs: number;
}

export interface ThumbnailOptions extends Omit<ThumbnailRequest, "pageNumber" | "width" | "height" | "diagnosticId"> {
  onProgress?(progress: ThumbnailProgress): void;
  /** Ends the reports, not the request. */
  progressSignal?: AbortSignal;
}

/**
 * The part of a waiting promise that `destroy` needs to end it without the worker.
 */
interface PendingOperation {
  reject(error: Error): void;
}

/** The page's side of one open PDF: it has a worker of its own, which starts with the first request and ends with `destroy`. */
export class DrawingCanvasPDFRasterWorkerClient {
  private readonly initializationId = crypto.randomUUID();
  private readonly startedAt = performance.now();
  private readonly pendingOperations = new Set<PendingOperation>();
  /**
   * The elements stay on this side; the worker is told just their keys.
   */
  private readonly attachedCanvasByKey = new Map<string, HTMLCanvasElement>();
  private readonly invalidationListeners = new Set<(pageNumber: number) => void>();
  /**
   * By the id that goes out with the thumbnail request and comes back in the worker's progress
   * events.
   */
  private readonly thumbnailProgressListeners = new Map<string, (progress: ThumbnailProgress) => void>();
  private isDestroyed = false;
  private linker?: DedicatedWorkerClientLinker;
  private link?: Gigalink<RasterWorkerCommands>;
  private config?: InitializationArguments;
  private documentInfo?: DocumentInfo;
  /**
   * Shared by callers that come while the first start is under way. Their own `config` and `known`
   * are not looked at.
   */
  private initialization?: Promise<DocumentInfo>;
  private progress?: InitializationProgress;
  /**
   * The highest counts reported so far. They outlast a new worker, so one that begins again
   * reports progress only beyond the old mark.
   */
  private furthest = { bytes: 0, pages: 0 };

  constructor(
    private readonly onInitializationStage?: () => void,
    private readonly onInitializationProgress?: () => void,
  ) {}

  /** Sizes of pages that are known already spare the worker a look at each. */
  async initialize(config: InitializationArguments, known?: readonly PageViewport[]): Promise<DocumentInfo> {
    if (this.isDestroyed) throw new DrawingCanvasPDFRasterWorkerDestroyedError("PDF raster worker client is destroyed");
    if (this.documentInfo) return this.documentInfo;
    // A failed start is forgotten, so that the next call can try again instead of getting the same
    // error.
    this.initialization ??= this.start(config, known).catch((error) => {
      this.initialization = undefined;
      throw error;
    });
    return this.initialization;
  }

  getDocumentInfo(): Promise<DocumentInfo> {
    return this.request("PDF raster worker client was destroyed during initialization.", (worker) =>
      worker.getDocumentInfo(),
    );
  }

  async attachCanvas(canvasKey: string, element: HTMLCanvasElement): Promise<void> {
    if (this.isDestroyed) throw new DrawingCanvasPDFRasterWorkerDestroyedError("PDF raster worker client is destroyed");
    const attached = this.attachedCanvasByKey.get(canvasKey);
    if (attached === element) return;
    // The old element has to go first: `detachCanvas` deletes the key, and after the next line it
    // would delete the new element.
    if (attached) this.detachCanvas(canvasKey);
    // Set before the worker answers, so `renderPage` accepts the key while the request is still on
    // its way.
    this.attachedCanvasByKey.set(canvasKey, element);
    await this.request("PDF raster worker client was destroyed before attaching canvas.", (worker) =>
      worker.attachCanvas(canvasKey),
    );
  }

  detachCanvas(canvasKey: string): void {
    // Also ends the call after `destroy`, which has emptied the map.
    if (!this.attachedCanvasByKey.delete(canvasKey)) return;
    // A worker that has ended holds no canvas.
    this.request("PDF raster worker client is destroyed", (worker) => worker.detachCanvas(canvasKey)).catch(() => {});
  }

  async renderPage(request: RenderRequest): Promise<RenderAnswer> {
    const { canvasKey, pageNumber } = request;
    if (!this.attachedCanvasByKey.has(canvasKey)) {
      throw new Error(`No raster canvas attached for ${canvasKey} on page ${pageNumber}`);
    }
    const answer = await this.request("PDF raster worker client was destroyed before rendering.", (worker) =>
      worker.renderPage(request),
    );
    // Looked up again, because the canvas may have been detached or replaced during the wait. A
    // replacement under the same key gets the picture; without any canvas it isn't shown.
    const canvas = this.attachedCanvasByKey.get(canvasKey);
    if (canvas && answer.picture) showPicture(canvas, answer.picture);
    if (answer.invalidateSelectableTextBoxes) {
      for (const listener of this.invalidationListeners) listener(answer.pageNumber);
    }
    return answer;
  }

  /** A picture in an address, or nothing. */
  async getPageThumbnailDataUrl(
    pageNumber: number,
    width: number,
    height: number,
    { onProgress, progressSignal, ...options }: ThumbnailOptions = {},
  ): Promise<string | undefined> {
    // Without `onProgress` there is no id, and no listener is registered.
    const diagnosticId = onProgress && crypto.randomUUID();
    // Runs on abort and again at the end of the request; deleting a second time does no harm.
    const forget = () => diagnosticId && this.thumbnailProgressListeners.delete(diagnosticId);
    if (diagnosticId && !this.isDestroyed) {
      this.thumbnailProgressListeners.set(diagnosticId, onProgress);
      progressSignal?.addEventListener("abort", forget);
      onProgress({ requestId: diagnosticId, stage: "client-requested", elapsedMs: 0 });
    }
    try {
      return await this.request("PDF raster worker client was destroyed before loading a thumbnail.", (worker) =>
        worker.getPageThumbnailDataUrl({ ...options, diagnosticId, pageNumber, width, height }),
      );
    } finally {
      // Runs after failures too, so neither the map nor a long-lived signal holds on to a finished
      // request.
      forget();
      progressSignal?.removeEventListener("abort", forget);
    }
  }

  getTextBoxesOnPage(pageNumbers: readonly number[], { cacheResults = true } = {}): Promise<PageTextBoxes[]> {
    return this.request(ENDED, (worker) => worker.getTextBoxesOnPage(pageNumbers, cacheResults));
  }

  getSelectableTextBoxesOnPage(
    pageNumbers: readonly number[],
    { cacheResults = true } = {},
  ): Promise<PageTextBoxes<SelectableTextBox>[]> {
    return this.request(ENDED, (worker) => worker.getSelectableTextBoxesOnPage(pageNumbers, cacheResults));
  }

  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]> {
    return this.request(ENDED, (worker) => worker.getLinkAnnotationsOnPage(pageNumber));
  }

  getMetadata(): Promise<PdfMetadata> {
    return this.request(ENDED, (worker) => worker.getMetadata());
  }

  getStructure(): Promise<PdfStructure> {
    return this.request(ENDED, (worker) => worker.getStructure());
  }

  setPdfThemeState(state: PdfThemeState): Promise<void> {
    return this.request(ENDED, (worker) => worker.setPdfThemeState(state));
  }

  cleanupPDFDocumentCaches(): Promise<void> {
    return this.request(ENDED, (worker) => worker.cleanupPDFDocumentCaches());
  }

  addSelectableTextBoxInvalidationListener(listener: (pageNumber: number) => void): () => void {
    this.invalidationListeners.add(listener);
    // The caller gets the way to unsubscribe; `destroy` drops whatever listeners are left.
    return () => this.invalidationListeners.delete(listener);
  }

  /**
   * Works at any time, even before a worker exists: the stage is then "client-created". After
   * `destroy` the state reads "not-created" again, because the linker is gone.
   */
  getInitializationDiagnostics() {
    return {
      initializationId: this.initializationId,
      ...(this.progress ?? { stage: "client-created" }),
      elapsedMs: Math.round(performance.now() - this.startedAt),
      workerState: this.linker ? (this.documentInfo ? "ready" : "starting") : "not-created",
    };
  }

  /** It has ended, or works without an end. */
  isLost(): boolean {
    // Three missed beats still count as alive, the fourth as lost. Without a linker, before the
    // first request or after `destroy`, the answer is false.
    return (this.linker?.missedHeartbeats ?? 0) >= LOST_AFTER_HEARTBEATS;
  }

  destroy(): void {
    this.thumbnailProgressListeners.clear();
    if (this.isDestroyed) return;
    // Set before the rejections, so that whoever reacts to one with a new request is turned down
    // and doesn't start another worker.
    this.isDestroyed = true;
    for (const { reject } of this.pendingOperations) reject(new DrawingCanvasPDFRasterWorkerDestroyedError(ENDED));
    this.attachedCanvasByKey.clear();
    this.invalidationListeners.clear();
    // Kept in local names, because the goodbye below still needs both after the fields are
    // cleared.
    const { linker, link } = this;
    this.linker = undefined;
    this.link = undefined;
    if (!linker || !link) return;
    // It may have files open; but nobody waits for it long.
    const stop = () => {
      clearTimeout(timer);
      linker.stop();
    };
    // The worker is stopped by its answer or after 100 ms, whichever comes first. If the message
    // fails, the timer is left to do it.
    const timer = setTimeout(stop, 100);
    void link.send.destroy().then(stop, () => {});
  }

  private async start(config: InitializationArguments, known?: readonly PageViewport[]): Promise<DocumentInfo> {
    // Has to be set before the request, which may make the link whose `onConnected` reads it.
    this.config = config;
    const info = await this.request("PDF raster worker client was destroyed during initialization.", (worker) =>
      worker.getDocumentInfo(known && [...known]),
    );
    // From here on `initialize` answers at once and the diagnostics say "ready".
    this.documentInfo = info;
    this.record({ stage: "ready", numPages: info.numPages, scannedPages: info.pageViewports.length });
    return info;
  }

  private makeLink(): Gigalink<RasterWorkerCommands> {
    const startWorker = () => {
      const entry = new Worker(new URL("../../../workers/drawing_canvas_pdf_raster/main.ts", import.meta.url), {
        type: "module",
        name: "drawing_canvas_pdf_raster",
      });
      this.record({ stage: "worker-created" });
      // Keeps the details of the last report, so the diagnostics show how far the script got
      // before the error.
      entry.addEventListener("error", () => this.record({ ...this.progress, stage: "worker-script-error" }));
      return entry;
    };
    const events: RasterWorkerEvents = {
      initializationProgress: (_worker, progress) => this.record(progress),
      // Reports that arrive after the listener was forgotten are dropped.
      thumbnailProgress: (_worker, progress) => this.thumbnailProgressListeners.get(progress.requestId)?.(progress),
    };
    // `onConnected` uses `link`, which is declared further down, so it must not run before
    // `makeLink` has got past that line.
    this.linker = new DedicatedWorkerClientLinker("drawing-canvas-pdf-raster-worker", startWorker, {
      onConnected: () => {
        // Reached when some other request made the link before `initialize` was called.
        if (!this.config) throw new Error("PDF raster worker client was initialized without config.");
        // Whoever asks for a page hears of it.
        void link.send.initialize(this.config).catch(() => {});
      },
    });
    const link = new Gigalink<RasterWorkerCommands>({ ...events }, this.linker);
    return link;
  }

  /** Ends with the answer, or with the client. */
  private request<T>(
    messageOfEnd: string,
    send: (worker: Gigalink<RasterWorkerCommands>["send"]) => Promise<T>,
  ): Promise<T> {
    // Without this check the next line would start a new worker for a destroyed client, since
    // `destroy` clears `link`.
    if (this.isDestroyed) return Promise.reject(new DrawingCanvasPDFRasterWorkerDestroyedError(messageOfEnd));
    this.link ??= this.makeLink();
    const { link } = this;
    return new Promise<T>((resolve, reject) => {
      const operation = { reject };
      // Whichever settles the promise first wins. After `destroy` has rejected it, a late answer
      // from the worker changes nothing.
      this.pendingOperations.add(operation);
      send(link.send)
        .then(resolve, reject)
        .finally(() => this.pendingOperations.delete(operation));
    });
  }

  private record(given: InitializationProgress): void {
    const before = this.progress;
    // A new worker starts with empty counts. Otherwise a report without, say, `loadedBytes` keeps
    // the last known value: 500 stays 500.
    const kept = given.stage === "worker-created" ? undefined : before;
    this.progress = {
      ...given,
      moduleStage: given.moduleStage ?? kept?.moduleStage,
      loadedBytes: given.loadedBytes ?? kept?.loadedBytes,
      totalBytes: given.totalBytes ?? kept?.totalBytes,
    };
    // Several reports in the same stage cause one call.
    if (before?.stage !== given.stage) this.onInitializationStage?.();
    const { loadedBytes: bytes = 0, scannedPages: pages = 0 } = this.progress;
    // Growth in either count is enough. After 1000 bytes and 0 pages, a report of 800 bytes and 3
    // pages counts and moves the mark to 1000 and 3; one of 900 bytes and 3 pages then doesn't.
    if (bytes <= this.furthest.bytes && pages <= this.furthest.pages) return;
    this.furthest = { bytes: Math.max(bytes, this.furthest.bytes), pages: Math.max(pages, this.furthest.pages) };
    this.onInitializationProgress?.();
  }
}

/** In one step with its size: a canvas that is given another one is empty. */
function showPicture(canvas: HTMLCanvasElement, picture: ImageBitmap): void {
  // The size has to be read before the transfer, which uses up the bitmap and leaves it with a
  // width and height of 0.
  Object.assign(canvas, { width: picture.width, height: picture.height });
  // A canvas that already has a context of another kind, such as "2d", gives null here, so
  // attached canvases must be left without one.
  canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(picture);
}

/** Five seconds apart. */
const LOST_AFTER_HEARTBEATS = 4;
/**
 * Declared below the class, which works because the methods read it when they are called, after
 * the module has loaded.
 */
const ENDED = "PDF raster worker client was destroyed before completing the request.";
