/*
 * Joins text selection, area marking, search, highlights and guided reading on the canvas of one
 * open PDF, and answers other code as its viewer and sentence searcher. Two reactive values carry
 * the state: the text selection and the open highlight. Pointer and click handlers set or clear
 * them, and the copy, reference and note keys act on whichever is there. Page positions come from
 * the renderer in workspace units and are turned into page units before they are stored. The
 * constructor subscribes to several sources, which dispose has to undo.
 */
import type { DCClientPoint, Point } from "#client/drawing/items/points.ts";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { ForeignStep } from "#client/drawing/store/undo_redo.ts";
import { copyAsImage } from "#client/editor/images/image_copies.ts";
import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { readStoredFile } from "#client/model/files/stored_files.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { GuidedReadingPageReveal } from "../canvas/guided_page_reveal.ts";
import type { OpenedPdf, PageMark, ReadingTools } from "../canvas/opened_pdf.ts";
import { isDarkPdf } from "../canvas/pdf_theme_choice.ts";
import { autoHighlightPDFs } from "../reader_settings.ts";
import { type PdfViewer, registerViewer } from "../sources/open_viewers.ts";
import { PdfFind } from "../text/pdf_find.ts";
import type { SentenceContext } from "../text/sentence_finder.ts";
import { findPageOfSentence } from "../text/sentence_page_worker.ts";
import type { PdfSentenceLookup, SentenceSearcher } from "../text/shared_lookup.ts";
import { type PdfTextSelection, PdfTextSelectionMode } from "../text/text_selection_mode.ts";
import { PdfAreaMode } from "./area_mode.ts";
import { isWrittenOn, openHighlightNotes } from "./highlight_popup_actions.ts";
import { PdfHighlightsSubmodule } from "./highlights_module.ts";
import { type PdfHighlight, positionOfTextRects } from "./pdf_highlight.ts";
import "./highlights.css";

/** How far keys move the pages, in parts of what is seen. */
const scrollKeys: Record<string, Point | undefined> = {
  ArrowLeft: { x: -0.1, y: 0 },
  ArrowRight: { x: 0.1, y: 0 },
  ArrowUp: { x: 0, y: -0.1 },
  ArrowDown: { x: 0, y: 0.1 },
  PageUp: { x: 0, y: -0.9 },
  PageDown: { x: 0, y: 0.9 },
  " ": { x: 0, y: 0.9 },
  Home: { x: 0, y: Number.NEGATIVE_INFINITY },
  End: { x: 0, y: Number.POSITIVE_INFINITY },
};

/**
 * Held weakly, so an entry goes with its canvas.
 */
const toolsByCanvas = new WeakMap<PageCanvas, PdfReadingTools>();

export const readingToolsOf = (canvas: PageCanvas): PdfReadingTools | undefined => toolsByCanvas.get(canvas);

/** Called when a PDF is laid below a canvas. Its pages may not be known yet. */
export function openReadingTools(pdf: OpenedPdf): ReadingTools {
  const tools = new PdfReadingTools(pdf);
  toolsByCanvas.set(pdf.canvas, tools);
  return tools;
}

/** Selecting and marking on one open PDF. */
export class PdfReadingTools implements ReadingTools, PdfViewer, SentenceSearcher {
  readonly highlights: PdfHighlightsSubmodule;
  readonly text: PdfTextSelectionMode;
  readonly find: PdfFind;
  /** The highlight whose bar is open. */
  readonly openHighlight = new ReactiveVar<PdfHighlight | undefined>(undefined, Object.is, "openPDFHighlight");
  readonly guidedReading: GuidedReadingPageReveal;
  private readonly area: PdfAreaMode;
  /**
   * One abort takes off both listeners that the constructor puts on the canvas element.
   */
  private readonly listeners = new AbortController();
  private readonly stopListening: () => void;
  private readonly forgetViewer: () => void;
  private readonly theme;
  private readonly file;

  constructor(readonly pdf: OpenedPdf) {
    const { canvas } = pdf;
    this.guidedReading = new GuidedReadingPageReveal(pdf.pdfZib._id);
    this.highlights = new PdfHighlightsSubmodule(pdf);
    this.text = new PdfTextSelectionMode(pdf, {
      // Answers true where the point lies on a highlight or a link, and opens the bar of the
      // highlight on the way.
      takesClick: (point) => this.takesClick(point),
      // A selection reported as "word" is never highlighted by itself. Others still have to pass
      // the setting and the overlap check in highlightByItself.
      onSelected: (_, how) => void (how !== "word" && this.highlightByItself()),
    });
    this.find = new PdfFind(this.text, pdf);
    this.area = new PdfAreaMode(canvas, (area) => void unwrittenWork.during(this.markArea(area)));
    canvas.addMode("pdf_text", this.text);
    canvas.addMode("pdf_area", this.area);
    // Reading begins with text. selectPage knows both modes by these names, so they have to be
    // changed together.
    canvas.setMode("pdf_text");
    // Read before the autorun starts, so that its first run finds the same address and forgets
    // nothing.
    let readURL = Tracker.nonreactive(() => pdf.loader.getRawPDFURL());
    this.file = Tracker.autorun(() => {
      const url = pdf.loader.getRawPDFURL();
      // Other changes of the note leave what is selected as it is.
      if (url !== readURL) {
        // Whatever forgetPages reads must not become a reason for this autorun to run again.
        Tracker.nonreactive(() => {
          this.text.forgetPages();
          this.find.forgetPages();
        });
      }
      // Each run compares with the address of the run before, not with the first one.
      readURL = url;
    }, "fileOfText");
    this.theme = Tracker.autorun(() => {
      const isDark = isDarkPdf(pdf.pdfZib);
      canvas.underlay.classList.toggle("dark", isDark);
      canvas.underlay.classList.toggle("is-dark-pdf", isDark);
      canvas.underlay.classList.toggle("light", !isDark);
    }, "themeOfHighlights");
    // Registered only here, when the fields that the viewer's methods use have been set.
    this.forgetViewer = registerViewer(this);
    this.stopListening = this.highlights.index.changes.addListener(() => this.followOpenHighlight());
    // Not waited for: it stands still until the first page is rendered.
    inBackground(this.readMetadata());
    const { signal } = this.listeners;
    // In the capture phase the press arrives here before it reaches elements within the canvas, so
    // the bar closes even where one of them stops the event. If the press becomes a click on a
    // highlight, takesClick opens the bar again.
    canvas.element.addEventListener("pointerdown", () => this.openHighlight.set(undefined), { signal, capture: true });
    canvas.element.addEventListener("keydown", (event) => this.onKeyDown(event), { signal });
  }

  dispose(): Promise<void> {
    // Listeners and autoruns end first, so none of them reaches into a mode that is already
    // disposed. The search closes before the text mode it was built on. Callers wait for the
    // highlights alone.
    this.listeners.abort();
    this.stopListening();
    this.theme.stop();
    this.file.stop();
    this.forgetViewer();
    this.find.close();
    this.text.dispose();
    this.area.dispose();
    return this.highlights.dispose();
  }

  drawHighlightsInView(): void {
    this.highlights.draw();
  }

  marksOnPage(pageNumber: number): Promise<readonly PageMark[]> {
    return this.highlights.marksOnPage(pageNumber);
  }

  /** An import or a long sync may have taken the note out of the memory: the index keeps it. */
  hasNotes(zibId: string): boolean {
    // A note that the index doesn't know counts as one without notes.
    const zib = this.highlights.index.ofZib(zibId)?.zib;
    return zib !== undefined && (zib.hasChildren() || isWrittenOn(zib));
  }

  removeAreaHighlights(zibIds: readonly string[]): Promise<void> {
    return this.highlights.captureRemoveAreaHighlightZibs(zibIds);
  }

  get sourceId(): string {
    return this.pdf.pdfZib._id;
  }

  isReady(): boolean {
    return this.pdf.renderer.initializedFlag.getReactive();
  }

  hasFailed(): boolean {
    // Not the opposite of isReady: while the PDF is loading, both can be false.
    return this.pdf.loader.state.error !== undefined;
  }

  getPagesCount(): number {
    return this.pdf.renderer.getPageCount();
  }

  getPageInView(): number | undefined {
    return this.pdf.renderer.getCurrentVisiblePDFPageNumberOneIndexed();
  }

  getSelectedText(): string | undefined {
    return this.text.selection.getNonReactive()?.text;
  }

  setPage(pageNumber: number): void {
    const { canvas, renderer } = this.pdf;
    const page = renderer.getPDFPageNumberToWorkspaceRect().get(pageNumber);
    // The left edge of the view is kept, so that only the height changes. With the view at x = -20
    // and page 4 at y = 802, the corner goes to (-20, 802). A page without a known place moves
    // nothing.
    const { x } = canvas.zoomModule.getVisibleWorkspaceRect();
    if (!page) return;
    this.guidedReading.reveal(pageNumber);
    canvas.zoomModule.alignTopLeftOfCanvasToWorkspacePoint({ x, y: page.y });
  }

  async scrollToHighlight(highlightId: string): Promise<boolean> {
    const isFound = await this.highlights.scrollToHighlightOnClick({ id: highlightId });
    // Asked after the scrolling, since before it the page in view would be the one that is left.
    if (isFound) this.guidedReading.reveal(this.getPageInView()!);
    return isFound;
  }

  addUndoStep(step: ForeignStep): void {
    this.pdf.canvas.undoRedo.addForeignStep(step);
  }

  /** A page that cannot be read has no text, and the others keep theirs. `untilText`: not behind the first page with some. */
  async getPageTexts({ untilText = false } = {}): Promise<string[]> {
    const { renderer } = this.pdf;
    // Page 1 stands at index 0.
    const texts: string[] = [];
    // One by one: the pages in view are drawn in between.
    for (let page = 1; page <= renderer.getPageCount(); page++) {
      texts.push(await renderer.getTextOnPage(page));
      // Looks at the page just added: for pages with "", " " and "Intro", the answer has three
      // texts and later pages are not read.
      if (untilText && texts.at(-1)!.trim()) break;
    }
    return texts;
  }

  async getClosestSentenceMatchOnPage(pageNumber: number, sentence: string, context?: SentenceContext) {
    const passage = await this.text.findPassage(pageNumber, sentence, context);
    // Undefined if no passage was found, and also if none of its rectangles lies on a known page.
    // Both end in an undefined answer.
    const position = passage && positionOfTextRects(passage.rects, this.pdf.renderer.getPDFPageNumberToWorkspaceRect());
    return position && { text: passage.text, place: passage.place, position };
  }

  /** On the pages that the citation names, then on all others. */
  async searchSentence(request: Omit<PdfSentenceLookup, "client">): Promise<PdfTextSelection | undefined> {
    const { text, sourcePageNumbers = [], onlySourcePages, signal } = request;
    // The first page with a match wins, in the order in which the citation names them.
    for (const pageNumber of sourcePageNumbers) {
      // Asked before each page, so that a cancelled search throws instead of going through the
      // rest.
      signal.throwIfAborted();
      const passage = await this.text.findPassage(pageNumber, text, request);
      if (passage) return passage;
    }
    // This reads the text of the whole PDF, so it comes only after the named pages have failed,
    // and not at all with onlySourcePages.
    const page = onlySourcePages ? undefined : await findPageOfSentence(await this.getPageTexts(), text);
    // Reading all pages takes long enough for the search to be cancelled meanwhile.
    signal.throwIfAborted();
    // The page is only a candidate: findPassage looks for the exact place and may still find none.
    return page === undefined ? undefined : this.text.findPassage(page, text, request);
  }

  /** The selected words, or what the open highlight marks: an area is an image. */
  async copySelection(): Promise<void> {
    const selected = this.text.selection.getNonReactive()?.rows;
    // Both come from the same highlight, so zib is there whenever content is.
    const { content, zib } = this.openHighlight.getNonReactive() ?? {};
    // Selected words go before the picture, even while an area is open.
    if (!selected && content?.imageUrl) return copyAsImage(await readStoredFile(content.imageUrl, zib!.owner));
    // An empty selection text also falls back to the text of the highlight.
    const text = selected || content?.text;
    if (!text) return;
    // The key handler doesn't wait for the copy, so a refusal by the browser is logged here
    // instead of being left unhandled.
    await navigator.clipboard.writeText(text).catch((error) => console.error("Copying failed", error));
  }

  /** The highlight whose bar is open, or else a new one on the selected words. */
  private async takeMarked(): Promise<ZibObject | undefined> {
    // Both are read before they are cleared. Clearing comes before the new highlight is written,
    // so a second key press during the write finds nothing to mark again.
    const selection = this.text.selection.getNonReactive();
    const open = this.openHighlight.getNonReactive();
    this.text.clearSelection();
    this.openHighlight.set(undefined);
    // If there is a selection as well as an open highlight, the selection is taken.
    return selection ? this.highlights.addTextHighlight(selection) : open?.zib;
  }

  private async referToMarked(): Promise<void> {
    const zib = await this.takeMarked();
    if (zib) await this.highlights.copyReference(zib);
  }

  private addNoteToMarked(): Promise<void> {
    // What is typed next is the note.
    return holdingKeys(async () => {
      const zib = await this.takeMarked();
      if (zib) await openHighlightNotes(this.pdf.pdfZib, zib, true);
    });
  }

  /** It may have got another colour, or be gone. */
  private followOpenHighlight(): void {
    const open = this.openHighlight.getNonReactive();
    // Undefined for a highlight that is gone, which closes the bar. The variable compares with
    // Object.is, so one that was read anew counts as a change though its note is the same.
    if (open) this.openHighlight.set(this.highlights.index.ofZib(open.zib._id));
  }

  private async takesClick(point: DCClientPoint): Promise<boolean> {
    const place = this.pdf.canvas.zoomModule.clientToWorkspacePoint(point);
    // A highlight lying over a link gets the click, and the links are then not read at all.
    const highlight = this.highlights.highlightAt(place);
    if (highlight) this.openHighlight.set(highlight);
    return highlight !== undefined || (await this.isOnLink(place));
  }

  private async isOnLink(point: Point): Promise<boolean> {
    const { renderer } = this.pdf;
    for (const [pageNumber, page] of renderer.getPDFPageNumberToWorkspaceRect()) {
      // Links are compared from the corner of their page: with page 4 at (0, 802), the point (50,
      // 812) becomes (50, 10), which lies on a link with left 40, top 5, width 30 and height 10.
      const [x, y] = [point.x - page.x, point.y - page.y];
      if (x < 0 || y < 0 || x > page.width || y > page.height) continue;
      // If the links of a page cannot be read, the click counts as beside any link.
      const links = await renderer.getLinkAnnotationsOnPage(pageNumber).catch(() => []);
      // The first page that holds the point decides, and later pages are not tried.
      return links.some(
        ({ left, top, width, height }) => x >= left && x <= left + width && y >= top && y <= top + height,
      );
    }
    return false;
  }

  /** Once for each file: title, authors and keywords as it names them. */
  private async readMetadata(): Promise<void> {
    const { pdfZib, renderer } = this.pdf;
    // Checked before the wait, so a file in another state costs nothing on opening.
    if (pdfZib[ZibFieldKeys.TITLE_GENERATION_STATE] !== "JustUploaded") return;
    await renderer.initialPageRenderedFlag.waitUntilTrue();
    const metadata = await renderer.getMetadata();
    await writeGuarantee("pdfMetadata", { pauseUndoRedo: true }, () =>
      UploadedPDFPowerup.setUploadedPDFFileMetadata(pdfZib, metadata),
    );
  }

  private async highlightByItself(): Promise<void> {
    const selection = this.text.selection.getNonReactive();
    if (!selection || !autoHighlightPDFs.getNonReactive()) return;
    // Words that touch a highlight stay selected, so that they can still be copied or marked by
    // hand.
    if (this.highlights.checkSelectionOverlapsExistingHighlights(selection.rects)) return;
    // The selection was read above, so clearing it takes nothing from the highlight that is made
    // next.
    this.text.clearSelection();
    await this.highlights.addTextHighlight(selection);
  }

  private async markArea(area: Parameters<PdfHighlightsSubmodule["addAreaHighlight"]>[0]): Promise<void> {
    // Errors end here, because the area mode's callback drops the promise and the user would learn
    // nothing.
    try {
      await this.highlights.addAreaHighlight(area);
    } catch (error) {
      console.error("An area could not be marked", error);
      toast.error(translate("The area could not be highlighted."));
    }
  }

  /** The canvas has keys of its own for what is drawn. */
  private onKeyDown(event: KeyboardEvent): void {
    // The first of the three that acts takes the key, and the later ones are not asked. Escape
    // with something marked therefore never gets as far as scrolling. A key that none of them
    // takes goes on unchanged.
    if (!this.selectPage(event) && !this.actOnMarked(event) && !this.scroll(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** For whoever reads. All that is drawn, on all pages, is meant only while some of it is selected. */
  private selectPage(event: KeyboardEvent): boolean {
    const { canvas } = this.pdf;
    const isAll = (event.ctrlKey || event.metaKey) && !event.altKey && letterOfKey(event) === "a";
    const isReading = ["pdf_text", "pdf_area"].includes(canvas.getCurrentMode());
    const isDrawnSelected = canvas.store.getSelectedItemIds().length > 0;
    // In a field within the canvas, the same keys have to select what is written there, so only
    // the canvas itself counts as target.
    if (!isAll || !isReading || isDrawnSelected || event.target !== canvas.element) return false;
    // Also leaves the area mode, since it is text that gets selected.
    canvas.setMode("pdf_text");
    void this.text.selectPageInView();
    return true;
  }

  private actOnMarked(event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, key, target } = event;
    // With nothing marked the keys are left to others, Escape among them.
    if (!this.text.selection.getNonReactive() && !this.openHighlight.getNonReactive()) return false;
    // Copying works wherever the focus is within the canvas. The configurable shortcuts need it on
    // the canvas itself, as isFor checks.
    const isCopy = (ctrlKey || metaKey) && key.toLowerCase() === "c";
    const isFor = (action: ShortcutActionId) =>
      target === this.pdf.canvas.element && matchesShortcutAction(event, action);
    if (isCopy || isFor("CopyAsImageOrPlainText")) void this.copySelection();
    else if (isFor("HighlightReference")) void this.referToMarked();
    else if (isFor("HighlightNote")) void this.addNoteToMarked();
    else if (key === "Escape") {
      // Both are cleared, since a selection and an open bar can be there together.
      this.text.clearSelection();
      this.openHighlight.set(undefined);
    } else return false;
    return true;
  }

  /** What is selected on the canvas is moved by the same keys, and who writes there means letters. */
  private scroll({ key, ctrlKey, metaKey, altKey, shiftKey, target }: KeyboardEvent): boolean {
    const { element, store, zoomModule } = this.pdf.canvas;
    const by = scrollKeys[key];
    // Shift counts too: Shift and Space together do not move the pages.
    if (!by || ctrlKey || metaKey || altKey || shiftKey) return false;
    if (target !== element || store.getSelectedItemIds().length > 0) return false;
    // On a canvas 800 high, PageDown moves by 0.9 * 800 = 720. Home and End pass an infinite
    // distance, with 0 across.
    zoomModule.panBy(by.x * zoomModule.canvasWidth, by.y * zoomModule.canvasHeight);
    return true;
  }
}
