import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import type { PageClip } from "../engine/pdf_types.ts";
import type { DrawingCanvasPDFRasterWorkerClient } from "../raster/raster_worker_client.ts";
import { clampPageClip } from "./page_layout.ts";

/** The new picture of a part of a page is drawn behind the one that is seen. */
const DETAIL_CANVAS_SLOTS = ["a", "b"] as const;
type DetailSlot = (typeof DETAIL_CANVAS_SLOTS)[number];
const INTERACTIVE_DETAIL_RENDER_THROTTLE_MS = 150;
/** Whole pages are drawn no larger: beyond that, only the part that is seen is. */
const LARGEST_BASE_SCALE = 1.5;
const KEPT_OFFSCREEN_PAGES = 12;
const UNMOUNT_AFTER_MS = 100;
const SPINNER_AFTER_MS = 1000;
const PLACEHOLDER_WIDTH = 150;
const KEPT_PLACEHOLDERS = 300;
const PLACEHOLDER_CLASS = "is-placeholder absolute inset-0 size-full";
/** Many small pages at once need no more pixels than they take. */
const MOST_DETAIL_PIXELS = 12_000_000;

/** What a canvas shows, and what is being drawn for it. */
interface RasterCanvasInfo {
  canvas: HTMLCanvasElement;
  canvasKey: string;
  /** Null for the whole page. */
  renderedClip: PageClip | null;
  /** 0 while nothing is drawn. */
  renderedScale: number;
  renderedDevicePixelRatio: number;
  renderingClip: PageClip | null;
  renderingScale: number | null;
  renderingDevicePixelRatio: number | null;
  /** It was asked for before anybody could see it, and waits behind others. */
  isWaitingUnseen?: boolean;
  /** A render with an older one is of no use any more. */
  renderRequestId: number;
}

interface DetailRenderedPageInfo {
  slots: Partial<Record<DetailSlot, RasterCanvasInfo>>;
  visibleSlot: DetailSlot | null;
}

export interface PageRastersOptions {
  canvas: PageCanvas;
  getClient(): Promise<DrawingCanvasPDFRasterWorkerClient>;
  /** Nothing to do without a worker. */
  detachCanvas(canvasKey: string): void;
  getPageRects(): ReadonlyMap<number, PageClip>;
  getVisiblePages(): readonly number[];
  /** Visible ones and their neighbours. */
  getPagesInView(): readonly number[];
  getVisiblePageClip(pageNumber: number): PageClip | null;
  getBackground(): string;
  /** A file that was replaced by a shorter one lacks some that the canvas still has. */
  isInFile(pageNumber: number): boolean;
  onOtherPagesInView(): void;
  onFirstPage(): void;
  onFailure(error: unknown, pageNumber: number): void;
}

/**
 * The pictures of the pages below a canvas: one of each page in view, whole and of modest size, and above it a sharp one of
 * the part that is seen, where the zoom asks for it. The worker draws both.
 */
export class PageRasters {
  private readonly root = document.createElement("div");
  private readonly baseRenderedPageToInfo = new Map<number, RasterCanvasInfo>();
  private readonly detailRenderedPageToInfo = new Map<number, DetailRenderedPageInfo>();
  private readonly pageDivByNumber = new Map<number, HTMLElement>();
  /** What a page looked like, for when it comes by again before it is drawn. The oldest first. */
  private readonly placeholders = new Map<number, HTMLCanvasElement>();
  private readonly workerCanvasNamespace = crypto.randomUUID().slice(0, 8);
  private readonly detailTimer = new NamedTimer(
    "pdf-detail",
    () => void this.renderDetailPagesInView(),
    INTERACTIVE_DETAIL_RENDER_THROTTLE_MS,
  );
  private readonly unmountTimer = new NamedTimer("pdf-unmount", () => this.unmountFarPage(), UNMOUNT_AFTER_MS);
  private lastPagesInView: readonly number[] = [];
  private canvasCount = 0;
  private isRenderingDetail = false;
  private pendingDetail?: { forceReRender: boolean };

  constructor(private readonly options: PageRastersOptions) {
    this.root.dataset.testid = "PDF Highlighter Container";
    this.root.className = "absolute left-0 top-0 pointer-events-none";
    options.canvas.underlay.prepend(this.root);
  }

  dispose(): void {
    this.forgetCanvases();
    this.placeholders.clear();
    this.root.remove();
  }

  /** Their worker is gone, or going: new ones are made for the next. */
  forgetCanvases(): void {
    this.detailTimer.cancel();
    this.unmountTimer.cancel();
    for (const pageNumber of [...this.pageDivByNumber.keys()]) this.unmountPage(pageNumber);
    this.lastPagesInView = [];
  }

  /** Another file has other pages. */
  forgetPlaceholders(): void {
    this.placeholders.clear();
  }

  /** Pages stand elsewhere now, or have other sizes. */
  placePages(): void {
    const rects = this.options.getPageRects();
    for (const [pageNumber, element] of this.pageDivByNumber) {
      const rect = rects.get(pageNumber);
      if (rect) place(element, rect);
      else this.unmountPage(pageNumber);
    }
  }

  refreshPageBackgroundColors(): void {
    // Small pictures in the colours of before would flash.
    this.placeholders.clear();
    for (const element of this.pageDivByNumber.values()) element.style.background = this.options.getBackground();
  }

  renderPagesInView(isInteracting: boolean, { forceReRender = false } = {}): void {
    const inView = this.options.getPagesInView();
    const visible = new Set(this.options.getVisiblePages());
    const shown = new Set(inView);
    const before = new Set(this.lastPagesInView);
    const hasChanged = before.size !== shown.size || inView.some((pageNumber) => !before.has(pageNumber));
    // The worker begins with what comes first.
    for (const pageNumber of new Set([...visible, ...inView])) {
      if (!this.options.isInFile(pageNumber)) {
        this.ensurePageContainer(pageNumber);
        continue;
      }
      // Those in view stay what they are until the view rests.
      const isNeeded =
        forceReRender ||
        (visible.has(pageNumber) && this.baseRenderedPageToInfo.get(pageNumber)?.isWaitingUnseen) ||
        (isInteracting && before.has(pageNumber)
          ? !this.baseRenderedPageToInfo.has(pageNumber)
          : this.needToReRenderBasePage(pageNumber));
      if (isNeeded) void this.renderBase(pageNumber, visible.has(pageNumber));
    }
    this.lastPagesInView = inView;
    this.unmountTimer.startIfNotRunning();
    if (isInteracting) this.scheduleInteractiveDetailRenderIfNeeded();
    else void this.renderDetailPagesInView({ forceReRender });
    if (hasChanged) this.options.onOtherPagesInView();
  }

  /** One pass at a time. What is asked for meanwhile makes one further pass. */
  async renderDetailPagesInView({ forceReRender = false } = {}): Promise<void> {
    this.pendingDetail = { forceReRender: forceReRender || !!this.pendingDetail?.forceReRender };
    if (this.isRenderingDetail) return;
    this.isRenderingDetail = true;
    try {
      while (this.pendingDetail) {
        const { forceReRender: isForced } = this.pendingDetail;
        this.pendingDetail = undefined;
        for (const pageNumber of this.options.getVisiblePages()) await this.renderDetail(pageNumber, isForced);
      }
    } finally {
      this.isRenderingDetail = false;
    }
  }

  /** A picture of its own, which stands nowhere. */
  async renderOnce(pageNumber: number, clip: PageClip | null, scale: number): Promise<Blob | undefined> {
    const client = await this.options.getClient();
    const canvasKey = `pdf-${this.workerCanvasNamespace}-page-${pageNumber}-screenshot-${++this.canvasCount}`;
    // Without the canvas, drawing on it fails below.
    void client.attachCanvas(canvasKey, document.createElement("canvas")).catch(() => {});
    try {
      const request = { canvasKey, pageNumber, clip, scale, devicePixelRatio: 1, requestId: 1 };
      return (await client.renderPage({ ...request, layer: "screenshot", returnsImage: true })).imageBlob;
    } finally {
      client.detachCanvas(canvasKey);
    }
  }

  /** What the page shows, when it is drawn. */
  getPicture(pageNumber: number): HTMLCanvasElement | undefined {
    const info = this.baseRenderedPageToInfo.get(pageNumber);
    return info && info.renderedScale > 0 ? info.canvas : undefined;
  }

  /** Until the page is drawn. */
  showMeanwhile(pageNumber: number, picture: ImageBitmap): void {
    if (this.getPicture(pageNumber) || !this.options.isInFile(pageNumber)) return;
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width: picture.width, height: picture.height, className: PLACEHOLDER_CLASS });
    canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(picture);
    this.placeholders.set(pageNumber, canvas);
    this.pageDivByNumber.get(pageNumber)?.prepend(canvas);
  }

  private getRenderedPageNumbers(): number[] {
    return [...this.baseRenderedPageToInfo].flatMap(([pageNumber, info]) => (info.renderedScale > 0 ? pageNumber : []));
  }

  private get zoomLevel(): number {
    return this.options.canvas.zoomModule.zoomLevel;
  }

  /** Pages seen from afar need few pixels each, and there are many. */
  private getBaseRenderScale(): number {
    const { zoomLevel } = this;
    if (zoomLevel >= 0.5) return Math.min(zoomLevel, LARGEST_BASE_SCALE);
    return zoomLevel > 0.25 ? 0.5 : zoomLevel > 0.1 ? 0.25 : 0.1;
  }

  private needToReRenderBasePage(pageNumber: number): boolean {
    const info = this.baseRenderedPageToInfo.get(pageNumber);
    if (!info) return true;
    const scale = info.renderingScale ?? info.renderedScale;
    const ratio = info.renderingDevicePixelRatio ?? info.renderedDevicePixelRatio;
    // One that has failed is not tried at each move.
    return scale !== this.getBaseRenderScale() || ratio !== devicePixelRatio;
  }

  private needToReRenderDetailPage(pageNumber: number, clip: PageClip): boolean {
    const detail = this.detailRenderedPageToInfo.get(pageNumber);
    const { zoomLevel } = this;
    const holds = (scale: number | null, ratio: number | null, drawn: PageClip | null) =>
      scale !== null && scale >= zoomLevel && ratio === devicePixelRatio && drawn !== null && contains(drawn, clip);
    if (!detail) return true;
    const slots = Object.values(detail.slots);
    if (slots.some((info) => holds(info.renderingScale, info.renderingDevicePixelRatio, info.renderingClip))) {
      return false;
    }
    const seen = detail.visibleSlot && detail.slots[detail.visibleSlot];
    return !seen || !holds(seen.renderedScale, seen.renderedDevicePixelRatio, seen.renderedClip);
  }

  private scheduleInteractiveDetailRenderIfNeeded(): void {
    if (this.zoomLevel <= LARGEST_BASE_SCALE) return;
    const isNeeded = this.options.getVisiblePages().some((pageNumber) => {
      const clip = this.options.getVisiblePageClip(pageNumber);
      return clip && this.needToReRenderDetailPage(pageNumber, clip);
    });
    if (isNeeded) this.detailTimer.startIfNotRunning();
  }

  private async renderBase(pageNumber: number, isVisible: boolean): Promise<void> {
    const element = this.ensurePageContainer(pageNumber);
    if (!element) return;
    let info = this.baseRenderedPageToInfo.get(pageNumber);
    if (!info) {
      info = this.createCanvas(pageNumber, "base");
      info.canvas.style.cssText += "inset:0;width:100%;height:100%";
      element.append(info.canvas);
    }
    // The last ones drawn are kept longest.
    this.baseRenderedPageToInfo.delete(pageNumber);
    this.baseRenderedPageToInfo.set(pageNumber, info);
    const isCurrent = () => this.baseRenderedPageToInfo.get(pageNumber) === info;
    const hideSpinner = info.renderedScale === 0 ? showSpinnerLater(element) : undefined;
    const isDrawn = await this.render(pageNumber, info, null, this.getBaseRenderScale(), isCurrent, isVisible);
    hideSpinner?.();
    if (!isDrawn) return;
    this.options.onFirstPage();
    element.querySelector(":scope > .is-placeholder")?.remove();
  }

  private async renderDetail(pageNumber: number, isForced: boolean): Promise<void> {
    const { zoomLevel } = this;
    const seen = this.options.getVisiblePageClip(pageNumber);
    const element = this.pageDivByNumber.get(pageNumber);
    const page = this.options.getPageRects().get(pageNumber);
    if (zoomLevel <= LARGEST_BASE_SCALE) return this.removeDetailCanvases(pageNumber);
    if (!seen || !element || !page || !this.options.isInFile(pageNumber)) return;
    if (!isForced && !this.needToReRenderDetailPage(pageNumber, seen)) return;
    const detail = this.detailRenderedPageToInfo.get(pageNumber) ?? { slots: {}, visibleSlot: null };
    this.detailRenderedPageToInfo.set(pageNumber, detail);
    const slot = detail.visibleSlot === "a" ? "b" : "a";
    let info = detail.slots[slot];
    if (!info) {
      info = this.createCanvas(pageNumber, "detail", slot);
      detail.slots[slot] = info;
      element.append(info.canvas);
    }
    const clip = alignedClip(withSurroundings(seen, zoomLevel), page, zoomLevel * devicePixelRatio);
    const isCurrent = () => this.detailRenderedPageToInfo.get(pageNumber)?.slots[slot] === info;
    if (!(await this.render(pageNumber, info, clip, zoomLevel, isCurrent, true))) return;
    place(info.canvas, clip);
    for (const [name, { canvas }] of Object.entries(detail.slots)) canvas.hidden = name !== slot;
    detail.visibleSlot = slot;
  }

  /** Answers whether the canvas shows it now. */
  private async render(
    pageNumber: number,
    info: RasterCanvasInfo,
    clip: PageClip | null,
    scale: number,
    isInPlace: () => boolean,
    isVisible: boolean,
  ): Promise<boolean> {
    const requestId = ++info.renderRequestId;
    const ratio = devicePixelRatio;
    Object.assign(info, { renderingClip: clip, renderingScale: scale, renderingDevicePixelRatio: ratio });
    info.isWaitingUnseen = !isVisible;
    const isCurrent = () => isInPlace() && info.renderRequestId === requestId;
    const { canvas, canvasKey } = info;
    try {
      const client = await this.options.getClient();
      if (!isCurrent()) return false;
      // Without the canvas, drawing on it fails below.
      void client.attachCanvas(canvasKey, canvas).catch(() => {});
      const layer = clip ? ("detail" as const) : ("base" as const);
      await client.renderPage({
        canvasKey,
        pageNumber,
        clip,
        scale,
        devicePixelRatio: ratio,
        layer,
        isVisible,
        requestId,
      });
      if (!isCurrent()) return false;
      info.isWaitingUnseen = false;
      Object.assign(info, { renderedClip: clip, renderedScale: scale, renderedDevicePixelRatio: ratio });
      Object.assign(info, { renderingClip: null, renderingScale: null, renderingDevicePixelRatio: null });
      return true;
    } catch (error) {
      if (isCurrent()) this.options.onFailure(error, pageNumber);
      return false;
    }
  }

  private createCanvas(pageNumber: number, layer: "base" | "detail", slot?: DetailSlot): RasterCanvasInfo {
    const canvas = document.createElement("canvas");
    canvas.className = `absolute block pointer-events-none zq-drawing-canvas-pdf-worker-canvas zq-drawing-canvas-pdf-${layer}-canvas`;
    if (slot) canvas.classList.add(`zq-drawing-canvas-pdf-detail-canvas-${slot}`);
    canvas.hidden = layer === "detail";
    return {
      canvas,
      canvasKey: `pdf-${this.workerCanvasNamespace}-page-${pageNumber}-${layer}-${++this.canvasCount}`,
      renderedClip: null,
      renderedScale: 0,
      renderedDevicePixelRatio: 0,
      renderingClip: null,
      renderingScale: null,
      renderingDevicePixelRatio: null,
      renderRequestId: 0,
    };
  }

  private ensurePageContainer(pageNumber: number): HTMLElement | undefined {
    const existing = this.pageDivByNumber.get(pageNumber);
    const rect = this.options.getPageRects().get(pageNumber);
    if (existing || !rect) return existing;
    const element = document.createElement("div");
    element.className = "absolute overflow-hidden";
    element.dataset.pdfPage = String(pageNumber);
    element.style.background = this.options.getBackground();
    place(element, rect);
    const placeholder = this.placeholders.get(pageNumber);
    if (placeholder) element.append(placeholder);
    this.pageDivByNumber.set(pageNumber, element);
    this.root.append(element);
    return element;
  }

  private unmountPage(pageNumber: number): void {
    this.removeDetailCanvases(pageNumber);
    const info = this.baseRenderedPageToInfo.get(pageNumber);
    if (info) {
      if (info.renderedScale > 0) this.keepPlaceholder(pageNumber, info.canvas);
      this.baseRenderedPageToInfo.delete(pageNumber);
      this.letGoOf(info);
    }
    this.pageDivByNumber.get(pageNumber)?.remove();
    this.pageDivByNumber.delete(pageNumber);
  }

  /** One page at a time: its small picture takes a moment, and what is in view goes first. */
  private unmountFarPage(): void {
    const shown = new Set(this.options.getPagesInView());
    const isKept = this.pagesToKeep(shown);
    const away = [...this.pageDivByNumber.keys()].filter((pageNumber) => !shown.has(pageNumber));
    for (const pageNumber of away.filter(isKept)) this.removeDetailCanvases(pageNumber);
    const far = away.filter((pageNumber) => !isKept(pageNumber));
    if (far.length > 0) this.unmountPage(far[0]!);
    if (far.length > 1) this.unmountTimer.startIfNotRunning();
  }

  private removeDetailCanvases(pageNumber: number): void {
    const detail = this.detailRenderedPageToInfo.get(pageNumber);
    if (!detail) return;
    this.detailRenderedPageToInfo.delete(pageNumber);
    for (const info of Object.values(detail.slots)) this.letGoOf(info);
  }

  private letGoOf({ canvas, canvasKey }: RasterCanvasInfo): void {
    canvas.remove();
    this.options.detachCanvas(canvasKey);
  }

  private pagesToKeep(inView: ReadonlySet<number>): (pageNumber: number) => boolean {
    const drawn = this.getRenderedPageNumbers().filter((pageNumber) => !inView.has(pageNumber));
    const kept = new Set(drawn.slice(-KEPT_OFFSCREEN_PAGES));
    return (pageNumber) => kept.has(pageNumber);
  }

  private keepPlaceholder(pageNumber: number, drawn: HTMLCanvasElement): void {
    const rect = this.options.getPageRects().get(pageNumber);
    if (!rect) return;
    const small = document.createElement("canvas");
    small.width = PLACEHOLDER_WIDTH;
    small.height = Math.max(1, Math.round((PLACEHOLDER_WIDTH * rect.height) / rect.width));
    small.className = PLACEHOLDER_CLASS;
    small.getContext("2d", { alpha: false })?.drawImage(drawn, 0, 0, small.width, small.height);
    this.placeholders.delete(pageNumber);
    this.placeholders.set(pageNumber, small);
    const [oldest] = this.placeholders.keys();
    if (this.placeholders.size > KEPT_PLACEHOLDERS) this.placeholders.delete(oldest!);
  }
}

/** Some scans take seconds, and an empty page would look finished. */
function showSpinnerLater(page: HTMLElement): () => void {
  const spinner = document.createElement("div");
  spinner.className = "pdf-page-spinner";
  const timer = setTimeout(() => page.append(spinner), SPINNER_AFTER_MS);
  return () => {
    clearTimeout(timer);
    spinner.remove();
  };
}

function place(element: HTMLElement, { x, y, width, height }: PageClip): void {
  Object.assign(element.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
}

const contains = (outer: PageClip, inner: PageClip) =>
  inner.x >= outer.x - 0.5 &&
  inner.y >= outer.y - 0.5 &&
  inner.x + inner.width <= outer.x + outer.width + 0.5 &&
  inner.y + inner.height <= outer.y + outer.height + 0.5;

/** A quarter more on each side, so that a small move needs no new picture. */
function withSurroundings({ x, y, width, height }: PageClip, scale: number): PageClip {
  const pixels = width * height * (scale * devicePixelRatio) ** 2;
  const more = 2.25 * pixels > MOST_DETAIL_PIXELS ? 0 : 0.25;
  return {
    x: x - more * width,
    y: y - more * height,
    width: (1 + 2 * more) * width,
    height: (1 + 2 * more) * height,
  };
}

/** Begins and ends on whole pixels: a picture that is stretched by a part of one is not sharp. */
function alignedClip(clip: PageClip, page: PageClip, pixels: number): PageClip {
  const { x, y, width, height } = clampPageClip(clip, page) ?? clip;
  const [left, top] = [Math.floor(x * pixels) / pixels, Math.floor(y * pixels) / pixels];
  const [right, bottom] = [Math.ceil((x + width) * pixels) / pixels, Math.ceil((y + height) * pixels) / pixels];
  return { x: left, y: top, width: right - left, height: bottom - top };
}
