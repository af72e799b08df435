import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from "pdfjs-dist";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { getPdfTone, type PdfTone } from "./pdf_theme.ts";
import type { PageClip, PdfThemeState, RenderAnswer, RenderRequest, ThumbnailRequest } from "./pdf_types.ts";
import { hasOwnGround, Recolouring } from "./recolouring.ts";
import { type TaskQueue, Urgency } from "./task_queue.ts";

/** Pages stay parsed for the next, sharper picture of them. */
const PARSED_PAGES = 4;

interface AttachedCanvas {
  lastRequestId: number;
  drawnRequestId?: number;
}

interface DrawingFor {
  canvasKey: string;
  urgency: number;
}

interface Picture {
  clip: PageClip | null;
  /** Pixels for one unit of the page. */
  scale: number;
  tone: PdfTone | undefined;
}

/**
 * Draws pages for the canvases of the page, which gets each picture when it is done. A canvas that this thread draws on itself shows
 * it two frames later.
 */
export class PagePictures {
  /** The colours of the picture in progress. */
  recolouring?: Recolouring;
  private readonly canvases = new Map<string, AttachedCanvas>();
  private readonly parsedPages = new Set<PDFPageProxy>();
  /** Slides on a colour, covers: in other colours, their text would be lost on it. */
  private readonly pagesWithOwnGround = new Set<number>();
  private readonly scratch = new OffscreenCanvas(1, 1);
  /** The last picture is on its way to the page. */
  private hasAnswered = Promise.resolve();
  private current?: DrawingFor & { task: RenderTask };
  /** The page that has the parser. It keeps it for a while after its drawing was given up. */
  private parsed?: { pageNumber: number; since: number };

  constructor(
    private readonly document: { readonly queue: TaskQueue; open(): Promise<PDFDocumentProxy> },
    public theme: PdfThemeState,
  ) {}

  attachCanvas(canvasKey: string): void {
    this.canvases.set(canvasKey, { lastRequestId: -1 });
  }

  detachCanvas(canvasKey: string): void {
    this.canvases.delete(canvasKey);
    this.cancel(canvasKey);
  }

  async renderPage(request: RenderRequest): Promise<RenderAnswer> {
    const { canvasKey, pageNumber, clip, devicePixelRatio, returnsImage, requestId, layer, isVisible } = request;
    const answer: RenderAnswer = { pageNumber, invalidateSelectableTextBoxes: false };
    const attached = this.canvases.get(canvasKey);
    if (!attached || requestId < attached.lastRequestId) return answer;
    attached.lastRequestId = requestId;
    this.cancel(canvasKey);
    const isWanted = () => this.canvases.get(canvasKey) === attached && this.isWaitingFor(request);
    const urgency = layer === "detail" ? Urgency.SHARPER : isVisible === false ? Urgency.NEAR : Urgency.VISIBLE;
    // A long page that nobody sees yet gives way, and is drawn afterwards.
    if (urgency === Urgency.VISIBLE && this.current?.urgency === Urgency.NEAR) this.cancel(this.current.canvasKey);
    // What is kept or printed has the colours of the file.
    const toneOfNow = () => (layer === "screenshot" ? undefined : getPdfTone(this.theme));
    const scale = request.scale * devicePixelRatio;
    const work = async () => {
      await this.hasAnswered;
      const isDrawn =
        isWanted() && (await this.draw(pageNumber, { clip, scale, tone: toneOfNow() }, { canvasKey, urgency }));
      if (!isDrawn || !isWanted()) return;
      if (returnsImage) answer.imageBlob = await this.scratch.convertToBlob({ type: "image/png" });
      else answer.picture = this.scratch.transferToImageBitmap();
      attached.drawnRequestId = requestId;
      // Whatever the thread does in the same task would hold the picture up.
      this.hasAnswered = new Promise((resolve) => setTimeout(resolve));
    };
    while (isWanted()) await this.document.queue.run(urgency, work);
    return answer;
  }

  /** Somebody else has drawn it. Answers whether that is still wanted. */
  leaveOut(request: RenderRequest): boolean {
    const isWanted = this.isWaitingFor(request);
    if (isWanted) this.canvases.get(request.canvasKey)!.drawnRequestId = request.requestId;
    return isWanted;
  }

  /** For how long another page has kept the parser from this one. */
  heldUpFor(pageNumber: number): number {
    return this.parsed && this.parsed.pageNumber !== pageNumber ? performance.now() - this.parsed.since : 0;
  }

  /** Not when the canvas was taken away, or something newer is wanted on it. */
  private isWaitingFor({ canvasKey, requestId }: RenderRequest): boolean {
    const attached = this.canvases.get(canvasKey);
    return attached?.lastRequestId === requestId && attached.drawnRequestId !== requestId;
  }

  /** As large as it can be within the width and height. */
  getPageThumbnailDataUrl(request: ThumbnailRequest, onStage: (stage: string) => void): Promise<string | undefined> {
    const { pageNumber, width, height, jpegQuality, skipUniformThumbnail, pdfThemeState = this.theme } = request;
    onStage("queued");
    return this.document.queue.run(Urgency.LATER, async () => {
      onStage("rendering");
      const page = await this.getPage(pageNumber);
      const { width: pageWidth, height: pageHeight } = page.getViewport({ scale: 1 });
      const scale = Math.min(width / pageWidth, height / pageHeight);
      await this.draw(pageNumber, { clip: null, scale, tone: getPdfTone(pdfThemeState) });
      if (skipUniformThumbnail && isUniform(this.scratch)) return undefined;
      onStage("encoding");
      const type = jpegQuality === undefined ? "image/png" : "image/jpeg";
      return toDataUrl(await this.scratch.convertToBlob({ type, quality: jpegQuality }));
    });
  }

  /** A page that was only read is as good as one that was drawn. */
  letGoOf(page: PDFPageProxy): void {
    this.parsedPages.delete(page);
    this.parsedPages.add(page);
    for (const old of this.parsedPages) {
      if (this.parsedPages.size <= PARSED_PAGES) break;
      this.parsedPages.delete(old);
      old.cleanup();
    }
  }

  private cancel(canvasKey: string): void {
    if (this.current?.canvasKey !== canvasKey) return;
    const { task } = this.current;
    this.current = undefined;
    task.cancel();
  }

  async getPage(pageNumber: number): Promise<PDFPageProxy> {
    const document = await this.document.open();
    if (!Number.isInteger(pageNumber) || pageNumber < 1 || pageNumber > document.numPages) {
      throw new Error(`Invalid page number: ${pageNumber}.`);
    }
    return document.getPage(pageNumber);
  }

  /** The parser does one thing after the other: when it answers, it turns to what comes next. Answers what to call when the page is done. */
  private takeParser(pageNumber: number): () => void {
    const isFree = async () => (await this.document.open()).getPageMode();
    const own = { pageNumber, since: 0 };
    let isDone = false;
    const begin = () => {
      own.since = performance.now();
      if (!isDone) this.parsed = own;
    };
    const end = () => {
      if (this.parsed === own) this.parsed = undefined;
    };
    void isFree().then(begin, () => {});
    return () => {
      isDone = true;
      void isFree().then(end, end);
    };
  }

  /** Onto the scratch canvas. Answers false when it was cancelled. */
  private async draw(pageNumber: number, picture: Picture, purpose?: DrawingFor): Promise<boolean> {
    const { clip, scale } = picture;
    const tone = this.pagesWithOwnGround.has(pageNumber) ? undefined : picture.tone;
    const page = await this.getPage(pageNumber);
    const letParserGo = this.takeParser(pageNumber);
    const whole = page.getViewport({ scale });
    const viewport = clip ? page.getViewport({ scale, offsetX: -clip.x * scale, offsetY: -clip.y * scale }) : whole;
    const width = Math.max(1, Math.round(clip ? clip.width * scale : whole.width));
    const height = Math.max(1, Math.round(clip ? clip.height * scale : whole.height));
    Object.assign(this.scratch, { width, height });
    const context = this.scratch.getContext("2d", { alpha: false, willReadFrequently: true })!;
    let task: RenderTask | undefined;
    const size = { width, height, pageArea: whole.width * whole.height };
    this.recolouring = tone && new Recolouring(tone, size, () => isDrawingMask(task));
    // Those of the picture before.
    for (const name of Object.getOwnPropertyNames(context)) Reflect.deleteProperty(context, name);
    this.recolouring?.applyTo(context);
    try {
      task = page.render({ canvasContext: context as never, canvas: null, viewport });
      this.current = purpose && { ...purpose, task };
      task.onContinue = givingWay();
      await task.promise;
      this.recolouring?.finish(context);
      if (!tone || clip || !hasOwnGround(context, tone)) return true;
      this.pagesWithOwnGround.add(pageNumber);
    } catch (error) {
      if ((error as Error).name === "RenderingCancelledException") return false;
      throw error;
    } finally {
      letParserGo();
      this.current = undefined;
      this.recolouring = undefined;
      this.letGoOf(page);
    }
    return this.draw(pageNumber, picture, purpose);
  }
}

/** Between the parts of a long page, messages get their turn: one of them may take the page away. */
function givingWay(): (go: () => void) => void {
  let lastAt = performance.now();
  return (go) => {
    if (performance.now() - lastAt < 15) return go();
    setTimeout(() => {
      lastAt = performance.now();
      go();
    });
  };
}

/** The library tells nobody, but its task knows. */
function isDrawingMask(task: RenderTask | undefined): boolean {
  const internal = task as unknown as { _internalRenderTask?: { gfx?: { smaskStack?: unknown[] } } } | undefined;
  return (internal?._internalRenderTask?.gfx?.smaskStack?.length ?? 0) > 0;
}

function isUniform(canvas: OffscreenCanvas): boolean {
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
  const pixels = new Uint32Array(data.buffer);
  return pixels.every((pixel) => pixel === pixels[0]);
}
