/*
 * Opens the file of a PDF in a raster worker and keeps the pages near the view drawn. A start gets
 * the client, reads the document's sizes, saves them to the note and only then raises the flag
 * that readers of text and pictures wait for. Moves of the canvas are gathered per frame and
 * passed to the page rasters, with the direction of travel deciding how far ahead to look.
 * Restarting destroys the worker and everything remembered from it, then runs the same path again.
 * Disposal closes the worker last.
 */
import { dequal } from "dequal/lite";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { DrawingPageInfo, ExtraDrawingInfo } from "#client/drawing/items/pages.ts";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getPdfThemeBackgroundColor, isSamePdfTheme } from "../engine/pdf_theme.ts";
import type {
  DocumentInfo,
  LinkAnnotation,
  PageClip,
  PageViewport,
  PdfMetadata,
  PdfThemeState,
} from "../engine/pdf_types.ts";
import {
  type DrawingCanvasPDFRasterWorkerClient,
  DrawingCanvasPDFRasterWorkerDestroyedError,
} from "../raster/raster_worker_client.ts";
import { createInitializedDrawingCanvasPDFRasterWorkerClient } from "../raster/start_raster_client.ts";
import { recallLastPage, rememberLastPage } from "./last_page.ts";
import type { PdfRenderer } from "./opened_pdf.ts";
import { PageData } from "./page_data.ts";
import {
  clampPageClip,
  getCachedPageViewports,
  mergeRenderedPagesIntoPagesInfo,
  pagesBetween,
  scaleOfScreenshot,
} from "./page_layout.ts";
import { PageRasters } from "./page_rasters.ts";
import type { PdfLoaderSubModule } from "./pdf_loader.ts";

const DOCUMENT_CACHE_CLEANUP_INTERVAL_MS = 5000;
const { EXTRA_DRAWING_INFO } = ZibFieldKeys;

interface RendererOptions {
  canvas: PageCanvas;
  pdfZib: ZibObject;
  loader: PdfLoaderSubModule;
  pdfThemeState: PdfThemeState;
  onOtherPagesInView(): void;
}

/** The pages of a PDF below a canvas. It owns the worker that draws them, and starts another one with another file. */
export class PdfRendererModule implements PdfRenderer {
  /**
   * Goes back to false on a restart, so later callers wait for the new file.
   */
  readonly initializedFlag = new WaitableFlag("pdfInitialized");
  readonly initialPageRenderedFlag = new WaitableFlag("pdfInitialPageRendered");
  /**
   * Requests for page contents wait for the document to be open, and then take the client of that
   * moment instead of one kept from before.
   */
  private readonly data = new PageData(async () => {
    await this.initializedFlag.waitUntilTrue();
    return this.ensureRasterWorkerClient();
  });
  private readonly rasters: PageRasters;
  private readonly stopListening: (() => void)[];
  private readonly cleanupTimer = new NamedTimer(
    "pdf-cleanup",
    // The next round tries again.
    () => void this.rasterWorkerClient?.cleanupPDFDocumentCaches().catch(() => {}),
    DOCUMENT_CACHE_CLEANUP_INTERVAL_MS,
  );
  /**
   * Set only once a worker is ready. The promise exists from the first request on, and the client
   * below it while the worker is starting, so each stage can be found and destroyed.
   */
  private rasterWorkerClient?: DrawingCanvasPDFRasterWorkerClient;
  private rasterWorkerClientPromise?: Promise<DrawingCanvasPDFRasterWorkerClient>;
  private startingClient?: DrawingCanvasPDFRasterWorkerClient;
  private documentInfo?: DocumentInfo;
  /**
   * The address the latest worker was started with, compared on a restart to see whether the file
   * is another one.
   */
  private openedURL?: string;
  private metadata?: Promise<PdfMetadata>;
  private theme: PdfThemeState;
  private pdfThemeSyncVersion = 0;
  /**
   * Undefined means that the pages have changed and must be measured again. The ordered list below
   * is filled in the same step and is valid only together with it.
   */
  private cachedPageRects?: ReadonlyMap<number, PageClip>;
  private orderedPages: [number, PageClip][] = [];
  private lastTop = 0;
  /**
   * -1 when the view last went up, 1 when it went down, 0 when its top stayed.
   */
  private direction = 0;
  private isMoveNoted = false;
  private isDisposed = false;

  constructor(private readonly options: RendererOptions) {
    const { canvas } = options;
    this.theme = options.pdfThemeState;
    // The rasters get functions and not values, so that they see the present worker, theme and
    // page positions even after a restart.
    this.rasters = new PageRasters({
      canvas,
      getClient: () => this.ensureRasterWorkerClient(),
      detachCanvas: (canvasKey) => this.rasterWorkerClient?.detachCanvas(canvasKey),
      getPageRects: () => this.getPDFPageNumberToWorkspaceRect(),
      getVisiblePages: () => this.pagesWithin(0, 0),
      getPagesInView: () => this.getPDFPageNumbersInView(),
      getVisiblePageClip: (pageNumber) => this.getVisiblePageClip(pageNumber),
      getBackground: () => getPdfThemeBackgroundColor(this.theme),
      // Until the document is read every page counts as being in it, so known pages can already be
      // laid out.
      isInFile: (pageNumber) => !this.documentInfo || pageNumber <= this.documentInfo.numPages,
      onOtherPagesInView: options.onOtherPagesInView,
      onFirstPage: () => this.initialPageRenderedFlag.set(true),
      onFailure: (error, pageNumber) => this.onRenderFailure(error, pageNumber),
    });
    this.stopListening = [
      canvas.zoomModule.moves.addListener(() => this.noteMove()),
      canvas.store.pageChanges.addListener(() => {
        // The old positions go before the pages are placed, as placing asks for them.
        this.cachedPageRects = undefined;
        this.rasters.placePages();
        this.noteMove();
      }),
    ];
    this.noteMove();
    // Only a convenience until the page is drawn.
    void this.showLastPage().catch(() => {});
    // Needs no catch: a failure to open ends in the loader's state.
    void this.start();
  }

  /** The file stays open until its last pictures are taken. */
  dispose(lastPictures: Promise<void>): void {
    // Comes before the rasters are disposed, since it takes the picture from them.
    this.keepLastPage();
    // From here on no new worker can be started, while one that is running still serves the last
    // pictures.
    this.isDisposed = true;
    for (const stop of this.stopListening) stop();
    this.cleanupTimer.cancel();
    this.rasters.dispose();
    // The file is closed in any case.
    void lastPictures.catch(() => {}).then(() => this.destroyRasterWorkerClient());
  }

  /** With the file that the note names now. What was drawn of the one before goes. */
  async restart(): Promise<void> {
    // The old worker goes first; otherwise the start below would be given its promise again.
    this.destroyRasterWorkerClient();
    // With the same address the placeholders stay, so a second try need not empty the pages.
    if (Tracker.nonreactive(() => this.options.loader.getRawPDFURL()) !== this.openedURL) {
      this.rasters.forgetPlaceholders();
    }
    this.documentInfo = undefined;
    this.initializedFlag.set(false);
    await this.start();
  }

  /**
   * Callers at the same time share one start. A failed one is forgotten, so the next call begins
   * afresh, and each caller still gets the error.
   */
  ensureRasterWorkerClient(): Promise<DrawingCanvasPDFRasterWorkerClient> {
    if (this.rasterWorkerClientPromise) return this.rasterWorkerClientPromise;
    const starting = this.startClient().catch((error) => {
      // After a restart there is another one, which would stay for ever if a third took its place.
      if (this.rasterWorkerClientPromise === starting) this.rasterWorkerClientPromise = undefined;
      throw error;
    });
    this.rasterWorkerClientPromise = starting;
    return starting;
  }

  getPageCount(): number {
    return this.documentInfo?.numPages ?? 0;
  }

  getViewportForPageNumber(pageNumber: number): PageViewport | undefined {
    // Page numbers begin at 1 and the list at 0: page 3 is entry 2. A number outside the file
    // gives undefined.
    return this.documentInfo?.pageViewports[pageNumber - 1];
  }

  getRenderedPDFPagesInfo(): DrawingPageInfo[] {
    return (this.documentInfo?.pageViewports ?? []).map(({ pageNumber, width, height }) => ({
      pdfPageNumber: pageNumber,
      width,
      height,
    }));
  }

  getTextBoxesOnPages: PdfRenderer["getTextBoxesOnPages"] = (pages, options) => this.data.textBoxes.get(pages, options);

  getSelectableTextBoxesOnPages: PdfRenderer["getSelectableTextBoxesOnPages"] = (pages, options) =>
    this.data.selectableTextBoxes.get(pages, options);

  getPageTextsOnPages(pageNumbers: readonly number[]): Promise<string[]> {
    return this.data.getPageTextsOnPages(pageNumbers);
  }

  async getTextOnPage(pageNumber: number): Promise<string> {
    // A page whose text cannot be read counts as empty, so one bad page does not stop work that
    // goes through many.
    try {
      const [text = ""] = await this.data.getPageTextsOnPages([pageNumber]);
      return text;
    } catch (error) {
      // All further pages of a closed file would count as empty.
      if (error instanceof DrawingCanvasPDFRasterWorkerDestroyedError) throw error;
      return "";
    }
  }

  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]> {
    return this.data.getLinkAnnotationsOnPage(pageNumber);
  }

  getMetadata(): Promise<PdfMetadata> {
    // The promise itself is kept, so simultaneous callers cause one request. After a failure it is
    // dropped and the next call asks again.
    this.metadata ??= this.ensureRasterWorkerClient()
      .then((client) => client.getMetadata())
      .catch((error) => {
        this.metadata = undefined;
        throw error;
      });
    return this.metadata;
  }

  setPdfThemeState(state: PdfThemeState): void {
    // Also ends the first run of whoever follows the theme, when nothing has changed yet.
    if (isSamePdfTheme(state, this.theme)) return;
    this.theme = state;
    this.rasters.refreshPageBackgroundColors();
    // Without a worker there is nothing to tell: the next one starts with the theme just stored.
    if (!this.rasterWorkerClientPromise) return;
    // With two changes in quick succession the versions are 1 and 2. When the first is answered, 1
    // no longer equals 2, and only the second draws the pages again.
    const version = ++this.pdfThemeSyncVersion;
    this.ensureRasterWorkerClient()
      .then(async (client) => {
        await client.setPdfThemeState(state);
        // Of several quick changes only the last one is drawn.
        if (version === this.pdfThemeSyncVersion) this.forceRerenderAllPagesInView();
      })
      .catch((error) => reportFailure(error, { ...state }));
  }

  forceRerenderAllPagesInView(): void {
    this.rasters.renderPagesInView(false, { forceReRender: true });
  }

  /** The view has come to rest. */
  slowRepaintCanvasesAtCurrentScale(): void {
    // A lost worker cannot draw, so the file is opened anew; that start draws the pages in view
    // itself.
    if (this.rasterWorkerClient?.isLost()) return void this.restart();
    this.rasters.renderPagesInView(false);
    this.readVisibleWords();
  }

  /** What is visible and one view more on each side, two where the user is going. */
  getPDFPageNumbersInView(): number[] {
    // For a view 800 high with its top at 4000, going down, this spans 3200 to 6400: one height
    // above, the view itself and two heights below.
    return this.pagesWithin(this.direction < 0 ? 2 : 1, this.direction > 0 ? 2 : 1);
  }

  getPDFPageNumberToWorkspaceRect(): ReadonlyMap<number, PageClip> {
    if (!this.cachedPageRects) {
      const { canvas } = this.options;
      // The rectangles match the pages by index, so they are paired before filtering. Pages that
      // show no page of the PDF, or have no rectangle, are left out.
      const rects = canvas.getBoundedPagesWorkspaceFrameRects();
      this.orderedPages = canvas.store
        .getPagesInfo()
        .flatMap(({ pdfPageNumber }, i) => (pdfPageNumber && rects[i] ? [[pdfPageNumber, rects[i]]] : []));
      this.cachedPageRects = new Map(this.orderedPages);
    }
    return this.cachedPageRects;
  }

  getVisiblePageClip(pageNumber: number): PageClip | null {
    const page = this.getPDFPageNumberToWorkspaceRect().get(pageNumber);
    if (!page) return null;
    const { x, y, width, height } = this.options.canvas.zoomModule.getVisibleWorkspaceRect();
    // Moves the view into the coordinates of the page: with the view's top at 1200 and the page's
    // at 1000, the clip begins at 200. It is then cut to the page.
    return clampPageClip({ x: x - page.x, y: y - page.y, width, height }, page);
  }

  getCurrentVisiblePDFPageNumberOneIndexed(): number | undefined {
    const areas = this.pagesWithin(0, 0).map((pageNumber) => {
      const { width, height } = this.getVisiblePageClip(pageNumber) ?? { width: 0, height: 0 };
      return { pageNumber, area: width * height };
    });
    // The page with the largest visible area wins: 600 by 500 beats 600 by 300. On a tie the
    // earlier page stays. If none is visible the answer is page 1, and undefined only for a canvas
    // without pages.
    const largest = areas.reduce((best, page) => (page.area > best.area ? page : best), { pageNumber: 1, area: 0 });
    return this.options.canvas.store.getPagesInfo().length > 0 ? largest.pageNumber : undefined;
  }

  async renderPageClipForScreenshot(pageNumber: number, clip: PageClip) {
    await this.initializedFlag.waitUntilTrue();
    const page = this.getViewportForPageNumber(pageNumber);
    // A page that is not in the file and a clip that leaves nothing both end in null.
    const within = page && clampPageClip(clip, page);
    if (!within) return null;
    const scale = scaleOfScreenshot(within);
    const imageBlob = await this.rasters.renderOnce(pageNumber, within, scale);
    if (!imageBlob) return null;
    // Rounded up, and never below 1: a width of 100.2 at scale 2 is reported as 201 pixels.
    const pixels = (length: number) => Math.max(1, Math.ceil(length * scale));
    return { imageBlob, width: pixels(within.width), height: pixels(within.height) };
  }

  /** An address that holds it, in the colours of the file. */
  async getPictureOfPage(pageNumber: number, scale: number): Promise<string | undefined> {
    await this.initializedFlag.waitUntilTrue();
    const page = this.getViewportForPageNumber(pageNumber);
    // A fixed light theme, whatever the reader shows on screen.
    const options = { jpegQuality: 0.92, pdfThemeState: { darkMode: false, pdfTheme: "light" } };
    const client = await this.ensureRasterWorkerClient();
    // A page 600 by 800 at scale 0.5 is asked for as 300 by 400. A number outside the file gives
    // undefined.
    return page && client.getPageThumbnailDataUrl(pageNumber, scale * page.width, scale * page.height, options);
  }

  async renderPageAsPng(pageNumber: number, scale: number): Promise<Blob | undefined> {
    await this.initializedFlag.waitUntilTrue();
    // No clip is passed, in contrast to a screenshot, which draws a part of the page.
    return this.getViewportForPageNumber(pageNumber) && this.rasters.renderOnce(pageNumber, null, scale);
  }

  private async start(): Promise<void> {
    const { loader } = this.options;
    // Clears the error and progress of the last attempt before anything can fail.
    loader.begin();
    try {
      const client = await this.ensureRasterWorkerClient();
      // The sizes must be known before the pages are saved, and both come before the flag, since
      // those who wait for it look up viewports at once.
      this.documentInfo = await client.getDocumentInfo();
      await this.syncComputedPagesToDrawingInfo();
      this.initializedFlag.set(true);
      loader.end();
      this.rasters.renderPagesInView(false);
      this.readVisibleWords();
    } catch (error) {
      // The worker was destroyed by a restart or by closing. The loader is left alone, because its
      // state may already belong to a newer start.
      if (error instanceof DrawingCanvasPDFRasterWorkerDestroyedError) return;
      console.warn("A PDF could not be opened", error);
      loader.end(error);
    }
  }

  /** Whoever presses on a word expects it to be marked at once. */
  private readVisibleWords(): void {
    // The result is not used here; the call has the words read ahead for a later request. A
    // failure may pass in silence, as nobody has asked for them yet.
    this.getSelectableTextBoxesOnPages(this.pagesWithin(0, 0)).catch(() => {});
  }

  private async startClient(): Promise<DrawingCanvasPDFRasterWorkerClient> {
    // Uses the error that the callers already treat as an ordinary end, so closing during a start
    // shows no failure.
    if (this.isDisposed) throw new DrawingCanvasPDFRasterWorkerDestroyedError("The PDF is closed");
    const { loader, pdfZib, canvas } = this.options;
    // The theme may change while the worker starts. The one it was given is kept here and compared
    // at the end, and a newer one is sent after it.
    const { theme } = this;
    // Untracked, so that an autorun which happens to cause the start does not come to depend on
    // the address.
    this.openedURL = Tracker.nonreactive(() => loader.getRawPDFURL());
    const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
      knowledgeBaseId: pdfZib.owner,
      rawPDFURL: this.openedURL,
      urlToUse: Tracker.nonreactive(() => loader.getURLToUse()),
      knownPageViewports: getCachedPageViewports(canvas.store.getPagesInfo()),
      pdfThemeState: theme,
      diagnosticSourceId: pdfZib._id,
      // Keeps hold of the worker before it is ready, so that a restart or closing can destroy it
      // in the middle of a start.
      onCreated: (created) => {
        this.startingClient = created;
      },
      onProgress: (starting) => {
        const { loadedBytes, totalBytes } = starting.getInitializationDiagnostics() as {
          loadedBytes?: number;
          totalBytes?: number;
        };
        // Missing or zero sizes report nothing, which also avoids dividing by zero. With 500 of
        // 2000 bytes the share is 0.25.
        if (loadedBytes && totalBytes) loader.reportProgress(loadedBytes / totalBytes);
      },
    });
    this.rasterWorkerClient = client;
    this.startingClient = undefined;
    // The worker can declare the words of a page outdated; the entry is then deleted, so the next
    // request reads them again.
    client.addSelectableTextBoxInvalidationListener((pageNumber) => this.data.selectableTextBoxes.delete(pageNumber));
    // A worker that does not answer fails with the first page, in sight.
    if (!isSamePdfTheme(theme, this.theme)) void client.setPdfThemeState(this.theme).catch(() => {});
    return client;
  }

  private destroyRasterWorkerClient(): void {
    // Releases whoever waits for the first picture, since this worker will draw no more.
    this.initialPageRenderedFlag.set(true);
    this.rasters.forgetCanvases();
    // Covers both stages, as a worker may still be starting or already be in use. Clearing the
    // fields lets the next request start another one.
    this.startingClient?.destroy();
    this.rasterWorkerClient?.destroy();
    this.startingClient = undefined;
    this.rasterWorkerClient = undefined;
    this.rasterWorkerClientPromise = undefined;
    this.metadata = undefined;
    // Texts and links belong to the file of the worker that is going, and must not be served for
    // the next.
    this.data.clear();
  }

  /** The next opening lays out all pages from it, before the file is read. */
  private async syncComputedPagesToDrawingInfo(): Promise<void> {
    const { pdfZib } = this.options;
    const read = () => pdfZib.getExtraDrawingInfo() as ExtraDrawingInfo;
    // Works out the new drawing info from what the note holds at the moment of the call. If the
    // pages differ, the former list moves to the backup; if not, both stay untouched. The page
    // count never falls: 12 remembered and 10 in the file remain 12.
    const merge = (): ExtraDrawingInfo => {
      const info = read();
      const rendered = this.getRenderedPDFPagesInfo();
      const pagesInfo = mergeRenderedPagesIntoPagesInfo(info.pagesInfo, rendered, info.filePageCount);
      const isSame = JSON.stringify(pagesInfo) === JSON.stringify(info.pagesInfo ?? []);
      // A shorter file may have taken its place for a while.
      const filePageCount = Math.max(info.filePageCount ?? 0, rendered.length);
      return { ...info, ...(!isSame && { pagesInfo, backupPagesInfo: info.pagesInfo }), filePageCount };
    };
    // Nothing is written when nothing would change. Inside the write the merge runs again, on the
    // info of that moment, and it is kept out of undo because the user did not make this change.
    if (dequal(merge(), read())) return;
    await writeGuarantee("syncComputedPagesToDrawingInfo", () =>
      pdfZib.update({ [EXTRA_DRAWING_INFO]: merge() }, { dontAddToUndoRedo: true }),
    );
  }

  private async showLastPage(): Promise<void> {
    const last = await recallLastPage(this.options.pdfZib._id);
    // A picture taken in other colours would not fit the pages around it, so it is passed over.
    if (!last || last.background !== getPdfThemeBackgroundColor(this.theme)) return;
    const picture = await createImageBitmap(last.picture);
    // The PDF may have been closed during the two waits above.
    if (!this.isDisposed) this.rasters.showMeanwhile(last.pageNumber, picture);
  }

  private keepLastPage(): void {
    // The background is stored along with the picture, because the next opening compares it.
    // Without a picture of the page nothing is stored.
    const pageNumber = this.getCurrentVisiblePDFPageNumberOneIndexed() ?? 1;
    const picture = this.rasters.getPicture(pageNumber);
    const background = getPdfThemeBackgroundColor(this.theme);
    const page = { pdfZibId: this.options.pdfZib._id, pageNumber, background };
    if (picture) rememberLastPage(page, picture).catch((error) => console.warn("No picture of a PDF was kept", error));
  }

  /** Many in one frame are one. */
  private noteMove(): void {
    // The flag falls when the frame's work begins, so a move after that gets a frame of its own.
    if (this.isMoveNoted) return;
    this.isMoveNoted = true;
    this.options.canvas.frameScheduler.write(() => {
      this.isMoveNoted = false;
      const { zoomModule } = this.options.canvas;
      // Before it has its size, other pages are in view.
      if (zoomModule.canvasWidth <= 1) return;
      // The direction comes from the tops of two successive frames: from 500 to 700 gives 1. A
      // frame without vertical movement sets it back to 0, and the look-ahead is then the same on
      // both sides.
      const { y } = zoomModule.getVisibleWorkspaceRect();
      this.direction = Math.sign(y - this.lastTop);
      this.lastTop = y;
      const isInteracting = zoomModule.getScrollOrZoomInteractionActive();
      this.rasters.renderPagesInView(isInteracting);
      // Caches grow while new pages pass by. A timer that is already running is not started over,
      // so steady scrolling does not keep putting the cleaning off.
      if (isInteracting) this.cleanupTimer.startIfNotRunning();
    });
  }

  /** With so many heights of the view above and below. */
  private pagesWithin(above: number, below: number): number[] {
    // Called for its side effect: it fills the ordered pages when they are outdated.
    this.getPDFPageNumberToWorkspaceRect();
    const { y, height } = this.options.canvas.zoomModule.getVisibleWorkspaceRect();
    return pagesBetween(this.orderedPages, y - above * height, y + (1 + below) * height);
  }

  /** The page stays as it is; the others can be read. */
  private onRenderFailure(error: unknown, pageNumber: number): void {
    // A start that fails has its own way to the user.
    if (this.rasterWorkerClient) reportFailure(error, { pageNumber });
  }
}

/**
 * A destroyed worker is the normal result of closing or restarting, so requests cut off by it are
 * not reported.
 */
function reportFailure(error: unknown, extra: object): void {
  if (error instanceof DrawingCanvasPDFRasterWorkerDestroyedError) return;
  console.warn("A page of a PDF could not be drawn", error);
  reportErrorToSentry("PDF raster worker failed", { extra: { ...extra, error: String(error) } });
}
