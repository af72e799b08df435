/*
 * Opens one PDF with pdf.js and answers what the page asks about its text, links, sizes, outline
 * and metadata; drawing is left to PagePictures and SpareParser. The first caller of open starts
 * the parser and the load, and later ones share its promise. Reading goes through one TaskQueue,
 * where an urgency comes with each task, and whatever reads a single page goes through withPage.
 * Boxes, links, sizes and metadata are kept as promises, while the structure is read anew each
 * time.
 */
import type { PDFDocumentLoadingTask, PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { charPrefixFractions, letterWidthsByFont } from "./letter_widths.ts";
import { loadPdfLibraryBuildModuleWithFallback, startParser } from "./library.ts";
import { PagePictures } from "./page_pictures.ts";
import type {
  DocumentInfo,
  InitializationArguments,
  InitializationProgress,
  LinkAnnotation,
  PageTextBoxes,
  PageViewport,
  PdfBookmark,
  PdfMetadata,
  PdfStructure,
  PdfThemeState,
  RenderAnswer,
  RenderRequest,
  SelectableTextBox,
  TextBox,
} from "./pdf_types.ts";
import { SoftMasks } from "./soft_masks.ts";
import { SpareParser } from "./spare_parser.ts";
import { TaskQueue, Urgency } from "./task_queue.ts";
import { type TextRun, textBoxesOf } from "./text_boxes.ts";
import { canvasFactoryFor } from "./worker_canvas.ts";

/**
 * The size of one piece of the file: 262144 bytes, so 1 MiB comes in four of them.
 */
const RANGE_BYTES = 256 * 1024;
const PROGRESS_EVERY_MS = 1000;
const PROGRESS_EVERY_PAGES = 10;

/** Those as wide as Times and as Helvetica, which many files name and do not bring. */
const TIMES = ["Times New Roman", "Times", "Liberation Serif", "Nimbus Roman", "Tinos", "TeX Gyre Termes", "FreeSerif"];
const HELVETICA = ["Helvetica", "Arial", "Liberation Sans", "Arimo", "Nimbus Sans", "TeX Gyre Heros", "FreeSans"];
/**
 * Makes "Arial Bold" of "Arial": local() looks for the full name of one face, not for a family and
 * a weight.
 */
const inBold = (names: readonly string[]) => names.map((name) => `${name} Bold`);

/**
 * Joins the names to one source list, of which the browser takes the first it finds. Where it
 * finds none, load rejects, and that becomes false, so the Promise.all below doesn't fail. The
 * face is added to no font set; it only serves to ask.
 */
const hasOneOf = (names: readonly string[]): Promise<boolean> =>
  new FontFace("Font of PDFs", names.map((name) => `local("${name}")`).join()).load().then(
    () => true,
    () => false,
  );

/**
 * Where this computer has none of them, also in bold, the library's own fonts are used: letters of another would run into each other.
 * Some fonts are here, and their bold ones can't be found by name.
 */
const hasKnownFonts = Promise.all([TIMES, inBold(TIMES), HELVETICA, inBold(HELVETICA)].map(hasOneOf)).then((found) =>
  found.every(Boolean),
);

/** One opened PDF: what its pages say, and where. The library works on one thing at a time, the most urgent first. */
export class PdfDocument {
  readonly queue = new TaskQueue();
  readonly pictures: PagePictures;
  private readonly softMasks = new SoftMasks();
  /**
   * Keyed by page number, from 1. Neither cleanup nor setTheme empties these three maps: text and
   * links don't depend on colours.
   */
  private readonly linksByPage = new PromiseMap<number, LinkAnnotation[]>();
  private readonly boxesByPage = new PromiseMap<number, TextBox[]>();
  private readonly selectableBoxesByPage = new PromiseMap<number, SelectableTextBox[]>();
  /**
   * Unset before the first call of open and again after a failed load.
   */
  private loading?: Promise<PDFDocumentProxy>;
  /**
   * Kept beside the promise because destroy must be able to end a load that is still under way.
   */
  private task?: PDFDocumentLoadingTask;
  private info?: Promise<DocumentInfo>;
  private metadata?: Promise<PdfMetadata>;
  /**
   * The last report, so that news of loaded bytes can be added to the stage it belongs to.
   */
  private progress: InitializationProgress = { stage: "" };
  private readonly spareParser: SpareParser;

  constructor(
    readonly options: InitializationArguments,
    private readonly onProgress: (progress: InitializationProgress) => void,
  ) {
    this.pictures = new PagePictures(this, options.pdfThemeState);
    // The theme is read when this is called, not now, so a second document starts with the colours
    // of that moment. It tells nobody of its progress, or the page would hear of two starts.
    const openAgain = () => new PdfDocument({ ...options, pdfThemeState: this.pictures.theme }, () => {});
    this.spareParser = new SpareParser(this.pictures, openAgain);
  }

  renderPage(request: RenderRequest): Promise<RenderAnswer> {
    return this.spareParser.renderPage(request);
  }

  /**
   * The new theme is set first, since openAgain reads it. A document that was opened before still
   * has the old theme in its options, so the spare parser is ended.
   */
  setTheme(theme: PdfThemeState): void {
    this.pictures.theme = theme;
    this.spareParser.end();
  }

  /** A failed load is forgotten: the next one who asks tries again. */
  open(): Promise<PDFDocumentProxy> {
    // Everyone who asks during a load gets this one promise, and with it the same error if it
    // fails. This isn't queued, so a task that already has its turn can wait for it.
    this.loading ??= this.load().catch((error) => {
      this.loading = undefined;
      throw withKnownName(error);
    });
    return this.loading;
  }

  /** Sizes that are known already spare the look at all pages, if the first one has kept its own. */
  getDocumentInfo(known?: readonly PageViewport[]): Promise<DocumentInfo> {
    // The first call decides: sizes that a later one brings are not looked at.
    this.info ??= this.readInfo(known);
    return this.info;
  }

  getTextBoxesOnPage(pageNumbers: readonly number[], cacheResults = true): Promise<PageTextBoxes[]> {
    // Whole books are read for their text. Nobody looks at it as it comes.
    const ask = { cacheResults, urgency: Urgency.LATER };
    return this.boxesOf(pageNumbers, ask, this.boxesByPage, (page) => this.readTextBoxes(page));
  }

  getSelectableTextBoxesOnPage(
    pageNumbers: readonly number[],
    cacheResults = true,
  ): Promise<PageTextBoxes<SelectableTextBox>[]> {
    const ask = { cacheResults, urgency: Urgency.TEXT };
    return this.boxesOf(pageNumbers, ask, this.selectableBoxesByPage, (page) => this.readSelectableBoxes(page));
  }

  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]> {
    return this.linksByPage.getOrAsk(pageNumber, () =>
      // A press on a word waits until it is known to be no link.
      this.withPage(pageNumber, Urgency.TEXT, (page) => this.readLinks(page)),
    );
  }

  getMetadata(): Promise<PdfMetadata> {
    this.metadata ??= this.queue
      .run(Urgency.TEXT, async () => {
        // The document's metadata can be walked as pairs of name and value. They are copied into a
        // plain object, because an object of a class loses its methods on the way to another
        // thread.
        const { info, metadata, contentDispositionFilename } = (await (await this.open()).getMetadata()) as unknown as {
          info?: Record<string, unknown>;
          metadata?: Iterable<[string, unknown]> | null;
          contentDispositionFilename?: string | null;
        };
        return {
          contentDispositionFilename: contentDispositionFilename ?? null,
          info: info ?? {},
          metadata: metadata ? Object.fromEntries(metadata) : null,
        };
      })
      .catch((error) => {
        // A failure isn't kept, so the next call asks the document again.
        this.metadata = undefined;
        throw error;
      });
    return this.metadata;
  }

  getStructure(): Promise<PdfStructure> {
    // Both parts are read in one turn of the queue. A file without an outline gives an empty list,
    // and one without labels gives undefined.
    return this.queue.run(Urgency.LATER, async () => {
      const pdf = await this.open();
      return {
        bookmarks: await readBookmarks(pdf, (await pdf.getOutline()) ?? []),
        pageLabels: (await pdf.getPageLabels()) ?? undefined,
      };
    });
  }

  /** Parsed pages and their pictures: what is needed again is read again. */
  cleanup(): Promise<void> {
    // It waits for its turn because pdf.js refuses to clean up while a page is being drawn. Such a
    // refusal is ignored, but a failed open still reaches the caller.
    return this.queue.run(Urgency.LATER, async () => {
      // Fonts stay: a page that is drawn again would wait for them.
      await (await this.open()).cleanup(true).catch(() => {});
    });
  }

  /**
   * This doesn't wait for a turn in the queue. If no load has come as far as getDocument, there is
   * no task to end.
   */
  async destroy(): Promise<void> {
    this.spareParser.end();
    await this.task?.destroy();
  }

  /** The page is let go afterwards. */
  withPage<T>(pageNumber: number, urgency: number, work: (page: PDFPageProxy) => Promise<T>): Promise<T> {
    // The turn lasts until the work has settled, and the page is let go of even when it throws. So
    // the work must not keep the page for later.
    return this.queue.run(urgency, async () => {
      const page = await this.pictures.getPage(pageNumber);
      try {
        return await work(page);
      } finally {
        this.pictures.letGoOf(page);
      }
    });
  }

  /**
   * The parser is started before the library is imported, and the import isn't waited for in
   * between. The task is stored before its promise is awaited, which lets destroy reach it early.
   */
  private async load(): Promise<PDFDocumentProxy> {
    const { urlToUse, cMapUrl, cMapPacked, standardFontDataUrl, wasmUrl, iccUrl } = this.options;
    this.report({ stage: "library-worker-module" });
    // Both halves load at once.
    const port = startParser();
    // This promise can only reject. It is needed for the race at the end: a parser that dies may
    // never answer, and the load would then wait forever.
    const parserFailure = new Promise<never>((_, reject) => {
      port.addEventListener("error", ({ message }) => reject(new Error(`The PDF parser failed: ${message}`)));
    });
    // It may come when nobody waits for the parser any more.
    parserFailure.catch(() => {});
    const { getDocument, PDFWorker } = await loadPdfLibraryBuildModuleWithFallback((moduleStage) =>
      this.report({ stage: "library-build-module", moduleStage }),
    );
    // The fonts were looked for when this module was loaded, so there is often nothing left to
    // wait for.
    const useSystemFonts = await hasKnownFonts;
    this.report({ stage: "pdf-document" });
    this.task = getDocument({
      worker: PDFWorker.create({ port } as Parameters<typeof PDFWorker.create>[0]),
      // As text, the library would ask the page for its own address.
      url: new URL(urlToUse),
      // The files of the user are served to this browser alone.
      withCredentials: true,
      rangeChunkSize: RANGE_BYTES,
      disableAutoFetch: true,
      // With a stream it takes the whole file, however little of it is needed.
      disableStream: true,
      isEvalSupported: false,
      cMapUrl,
      cMapPacked,
      standardFontDataUrl,
      useSystemFonts,
      wasmUrl,
      iccUrl,
      useWorkerFetch: true,
      // Without them, every letter is an empty box.
      ownerDocument: { fonts: (globalThis as unknown as { fonts: unknown }).fonts },
      CanvasFactory: canvasFactoryFor((context) => {
        // Runs for the contexts that the factory makes. Recolouring wraps drawImage as it finds
        // it, so it has to come second to keep what the soft masks may have put there. It is
        // looked up each time, because it is absent when colours stay as they are.
        this.softMasks.applyTo(context);
        this.pictures.recolouring?.applyTo(context);
      }),
      FilterFactory: this.softMasks.FilterFactory,
      verbosity: 0,
    } as unknown as Parameters<typeof getDocument>[0]);
    let reportedAt = 0;
    this.task.onProgress = ({ loaded, total }: { loaded: number; total: number }) => {
      // With a report at 0 ms, bytes that arrive at 400 ms are passed over and those at 1000 ms
      // are told. A new stage carries no byte count, so the comparison starts from 0 again.
      const isNews = loaded > (this.progress.loadedBytes ?? 0) && Date.now() - reportedAt >= PROGRESS_EVERY_MS;
      // After the last stage of the start, bytes are loaded for single pages and are no news of
      // it.
      if (!isNews || this.progress.stage === "document-cleanup") return;
      reportedAt = Date.now();
      this.report({ ...this.progress, loadedBytes: loaded, totalBytes: total });
    };
    return Promise.race([this.task.promise, parserFailure]);
  }

  private readInfo(known?: readonly PageViewport[]): Promise<DocumentInfo> {
    // All pages are measured in one turn of the queue, since the page needs the sizes to lay
    // itself out.
    return this.queue.run(Urgency.VISIBLE, async () => {
      const document = await this.open();
      const { numPages } = document;
      this.report({ stage: "page-viewports", numPages, scannedPages: 0 });
      const measure = async (pageNumber: number): Promise<PageViewport> => {
        const { width, height } = (await document.getPage(pageNumber)).getViewport({ scale: 1 });
        return { pageNumber, width, height };
      };
      // Page 1 is measured even when sizes are known, as a test of whether they belong to this
      // file. A document without pages skips the test and gives an empty list.
      const first = numPages > 0 ? await measure(1) : undefined;
      if (known && first && areSizesOf(known, numPages, first)) {
        this.report({ stage: "document-cleanup", numPages, scannedPages: 1 });
        return { numPages, pageViewports: [...known] };
      }
      const pageViewports = first ? [first] : [];
      for (let pageNumber = 2; pageNumber <= numPages; pageNumber++) {
        pageViewports.push(await measure(pageNumber));
        // With 25 pages this tells of 10, 20 and 25.
        const isTold = pageNumber % PROGRESS_EVERY_PAGES === 0 || pageNumber === numPages;
        if (isTold) this.report({ stage: "page-viewports", numPages, scannedPages: pageNumber });
      }
      this.report({ stage: "document-cleanup", numPages, scannedPages: numPages });
      return { numPages, pageViewports };
    });
  }

  /** Page by page, so that a picture that the user waits for comes in between. */
  private async boxesOf<Box extends TextBox>(
    pageNumbers: readonly number[],
    { cacheResults, urgency }: { cacheResults: boolean; urgency: number },
    cache: PromiseMap<number, Box[]>,
    read: (page: PDFPageProxy) => Promise<Box[]>,
  ): Promise<PageTextBoxes<Box>[]> {
    // Refuses 0, 2.5 and NaN before anything is queued. The result is compared with undefined
    // because a wrong 0 or NaN is falsy itself. A number beyond the last page is not noticed here.
    const wrong = pageNumbers.find((pageNumber) => !Number.isInteger(pageNumber) || pageNumber < 1);
    if (wrong !== undefined) throw new Error(`Invalid page number: ${wrong}.`);
    // A function that makes the task, so nothing is queued for a page whose boxes are already
    // kept.
    const readPage = (pageNumber: number) => () => this.withPage(pageNumber, urgency, read);
    // Duplicates are read once: [3, 1, 3] gives an answer for 3 and one for 1, in this order. Each
    // page is a task of its own, and one that fails rejects the whole answer. Without
    // cacheResults, kept boxes are still used, but new ones are not added.
    return Promise.all(
      [...new Set(pageNumbers)].map(async (pageNumber) => ({
        pageNumber,
        textBoxes: await (cacheResults
          ? cache.getOrAsk(pageNumber, readPage(pageNumber))
          : (cache.get(pageNumber) ?? readPage(pageNumber)())),
      })),
    );
  }

  private async readTextBoxes(page: PDFPageProxy): Promise<TextBox[]> {
    const { items, styles } = await page.getTextContent();
    // The transform turns the file's coordinates, which grow upwards, into those of the viewport,
    // which grow downwards.
    return textBoxesOf(page.pageNumber, items, styles, page.getViewport({ scale: 1 }).transform);
  }

  private async readSelectableBoxes(page: PDFPageProxy): Promise<SelectableTextBox[]> {
    const { items, styles } = await page.getTextContent();
    const boxes = textBoxesOf(page.pageNumber, items, styles, page.getViewport({ scale: 1 }).transform);
    // Without text the costly list of drawing operations isn't asked for.
    if (boxes.length === 0) return boxes;
    const { OPS } = await loadPdfLibraryBuildModuleWithFallback();
    const widthsByFont = letterWidthsByFont(await page.getOperatorList(), OPS);
    return boxes.map((box) => {
      // The fractions divide a width, which says nothing about letters that stand below each
      // other.
      if (styles[box.fontName]?.vertical) return box;
      // The length of the first column is the font size, also for turned text: [12, 0, 0, 12] and
      // [0, 12, -12, 0] both give 12.
      const [a, b] = (items[box.itemIndex] as TextRun).transform as [number, number];
      const widths = widthsByFont.get(box.fontName);
      const fractions = charPrefixFractions(box.text, box.width, Math.hypot(a, b), widths);
      return fractions ? { ...box, charPrefixFractions: fractions } : box;
    });
  }

  private async readLinks(page: PDFPageProxy): Promise<LinkAnnotation[]> {
    const { pageNumber } = page;
    const viewport = page.getViewport({ scale: 1 });
    const annotations = (await page.getAnnotations({ intent: "display" })) as Record<string, unknown>[];
    // Here k counts links, not all annotations: the third link of page 4 gets "4_2" if it has no
    // id of its own.
    const links = annotations
      .filter(({ subtype }) => subtype === "Link")
      .map(async ({ id, rect, dest, url, unsafeUrl, title }, k): Promise<LinkAnnotation> => {
        // The vertical axis is flipped, so the corners change places. On a page 800 high, [100,
        // 700, 200, 720] gets the heights 100 and 80, hence top 80 and height 20. A missing rect
        // becomes one without size.
        const [x1, y1, x2, y2] = viewport.convertToViewportRectangle((rect as number[]) ?? [0, 0, 0, 0]) as number[];
        return {
          id: typeof id === "string" && id ? id : `${pageNumber}_${k}`,
          pageNumber,
          left: Math.min(x1!, x2!),
          top: Math.min(y1!, y2!),
          width: Math.abs(x2! - x1!),
          height: Math.abs(y2! - y1!),
          targetPageNumber: await this.pageOfDestination(dest),
          ...(typeof url === "string" && { url }),
          ...(typeof unsafeUrl === "string" && { unsafeUrl }),
          ...(typeof title === "string" && { title }),
        };
      });
    // Links without an area can't be pressed and are dropped, those without a rect among them.
    return (await Promise.all(links)).filter(({ width, height }) => width > 0 && height > 0);
  }

  private async pageOfDestination(dest: unknown): Promise<number | undefined> {
    const document = await this.open();
    // A string is the name of a destination and has to be looked up. Otherwise the destination is
    // a list, whose first entry stands for the page.
    const explicit = typeof dest === "string" ? await document.getDestination(dest) : dest;
    const [page] = Array.isArray(explicit) ? explicit : [];
    if (page === null || page === undefined) return undefined;
    // Some files name the page by its index.
    if (typeof page === "number") return page + 1;
    return (await document.getPageIndex(page).catch(() => -2)) + 1 || undefined;
  }

  private report(progress: InitializationProgress): void {
    this.progress = progress;
    this.onProgress(progress);
  }
}

function areSizesOf(known: readonly PageViewport[], numPages: number, first: PageViewport): boolean {
  // As many different numbers as pages, all whole and from 1 to numPages, mean that each page is
  // there exactly once. For three pages, 1, 2, 2 gives a set of two and is refused.
  const numbers = new Set(known.map(({ pageNumber }) => pageNumber));
  const isSize = (length: number) => Number.isFinite(length) && length > 0;
  return (
    known.length === numPages &&
    numbers.size === numPages &&
    known.every(
      ({ pageNumber, width, height }) =>
        Number.isInteger(pageNumber) && pageNumber >= 1 && pageNumber <= numPages && isSize(width) && isSize(height),
    ) &&
    known.some(({ pageNumber, width, height }) => pageNumber === 1 && width === first.width && height === first.height)
  );
}

/** The library has one kind of failure for all answers of a server. */
function withKnownName(error: unknown): unknown {
  // Other errors pass unchanged. Of this one only the message goes on, under a name that tells a
  // missing file from any other bad answer.
  if (!(error instanceof Error) || error.name !== "ResponseException") return error;
  const name = (error as { missing?: boolean }).missing ? "MissingPDFException" : "UnexpectedResponseException";
  return Object.assign(new Error(error.message), { name });
}

type Outline = Awaited<ReturnType<PDFDocumentProxy["getOutline"]>>;

async function readBookmarks(pdf: PDFDocumentProxy, outline: Outline): Promise<PdfBookmark[]> {
  const bookmarks: PdfBookmark[] = [];
  // One entry after the other, each with its children before the next, which keeps the order of
  // the file. An empty list ends the recursion.
  for (const { title, dest, items } of outline) {
    bookmarks.push({ title, page: await pageOfDestination(pdf, dest), entries: await readBookmarks(pdf, items) });
  }
  return bookmarks;
}

/** Many files have entries that lead nowhere. */
async function pageOfDestination(pdf: PDFDocumentProxy, dest: string | unknown[] | null): Promise<number | undefined> {
  try {
    const [place] = (typeof dest === "string" ? await pdf.getDestination(dest) : dest) ?? [];
    // The library counts from 0, so index 4 is page 5. The same holds for the index that it finds
    // for a reference.
    if (typeof place === "number") return place + 1;
    return place ? (await pdf.getPageIndex(place as Parameters<typeof pdf.getPageIndex>[0])) + 1 : undefined;
  } catch {
    return undefined;
  }
}
