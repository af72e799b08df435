/*
 * Turns presses, drags and clicks on the pages of a PDF into selected text, draws its rectangles
 * and tells the owner once a selection stands. A press loads the boxes of the visible pages,
 * builds a layout from them and keeps the place where a drag may begin; moves redraw the
 * rectangles, and the words are gathered at release. Loading is asynchronous, so presses and drag
 * ends take turns under one lock, and the drag and sentence paths check that no newer press or
 * click has come. Lookups such as findPassage build a layout of their own, so they do not replace
 * the one a drag is using.
 */
import type { FrameTask } from "#client/drawing/canvas/frame_scheduler.ts";
import type { DrawingCanvasPointerEvent } from "#client/drawing/canvas/pointer_input.ts";
import { DCClientPoint } from "#client/drawing/items/points.ts";
import type { DrawingCanvasMode } from "#client/drawing/tools/canvas_tool.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import type { SelectableTextBox } from "../engine/pdf_types.ts";
import { type SelectedPDFTextData, selectedTextOf } from "./selected_text.ts";
import { closestSentence, type SentenceContext } from "./sentence_finder.ts";
import {
  compare,
  type PagePlace,
  type PdfTextCursor,
  type PdfTextCursorIdentity,
  PdfTextLayout,
  type Rect,
  type TextRange,
  unionOf,
} from "./text_layout.ts";

/**
 * The rows are filled in by selectionBetween but absent from what findPassage returns, so a reader
 * must cope without them.
 */
export interface PdfTextSelection extends SelectedPDFTextData {
  /** On the canvas. */
  rects: readonly Rect[];
  /** The same words for other programs. */
  rows?: string;
}

/**
 * A single click asks takesClick before its sentence is looked up; drags and double clicks do not
 * ask. By the time onSelected runs, the selection is already set and drawn.
 */
export interface TextSelectionOptions {
  /** Answers whether something else, such as a highlight or a link, takes the click. */
  takesClick(point: DCClientPoint): Promise<boolean>;
  /** The pointer was released, and there are words. */
  onSelected(selection: PdfTextSelection, how: "drag" | "word" | "sentence"): void;
}

/**
 * In screen pixels. cursorAt divides it by the zoom, so at zoom 2 it reaches 25 workspace units.
 */
const FARTHEST_FROM_TEXT = 50;
/** Less is a click with an unsteady hand. */
const SMALLEST_DRAG = { mouse: 3, pen: 3, touch: 30 };
/**
 * Scrolling begins this many pixels inside the top or bottom of the canvas, not at its border.
 */
const EDGE = 40;
/**
 * The most pixels by which one frame may pan.
 */
const FASTEST_SCROLL = 24;
const DOUBLE_CLICK_MS = 400;

/** Selects text on the pages: a drag takes letters, a double click the word, a click the sentence. */
export class PdfTextSelectionMode implements DrawingCanvasMode {
  /** What is selected, once the pointer is up. */
  readonly selection = new ReactiveVar<PdfTextSelection | undefined>(undefined, Object.is, "selectedPDFText");

  private readonly element = document.createElement("div");
  private readonly pool: HTMLElement[] = [];
  /**
   * Unique to each instance, so that two open documents do not wait for each other.
   */
  private readonly lock = `pdfTextSelection:${generateId()}`;
  /**
   * Empty until the first load, so cursors can be asked for without checking that a layout exists.
   */
  private layout = new PdfTextLayout([], () => undefined);
  /**
   * By page number, kept from one press to the next. Each shared layout is rebuilt from it.
   */
  private readonly loadedBoxes = new Map<number, SelectableTextBox[]>();
  /**
   * Set only while a drag fetches further pages. It keeps a second fetch from starting, and the
   * end of the drag waits for it.
   */
  private loading?: Promise<void>;
  /**
   * An identity, not a cursor: a cursor holds an index into the boxes of one layout, and the
   * layout is replaced whenever pages load during the drag.
   */
  private start?: PdfTextCursorIdentity;
  /**
   * Set only while the pointer is down; following, scrolling and late sentences look at it.
   */
  private press?: DrawingCanvasPointerEvent;
  /**
   * Unlike press, this survives the release, so work that is still waiting can tell whether a
   * newer press has replaced its own.
   */
  private latestPress?: DrawingCanvasPointerEvent;
  private last?: DrawingCanvasPointerEvent;
  private hadSelection = false;
  private isPanning = false;
  private scrolling?: FrameTask;
  /**
   * Replaced by a new object at each click, so comparing references shows whether another click
   * came in between.
   */
  private lastClick = { time: 0, x: 0, y: 0 };

  constructor(
    private readonly pdf: OpenedPdf,
    private readonly options: TextSelectionOptions,
  ) {
    this.element.className = "pdf-text-selection";
    pdf.canvas.underlay.append(this.element);
  }

  dispose(): void {
    this.stopScrolling();
    this.element.remove();
  }

  getCursor(): string {
    return "text";
  }

  onModeExit(): void {
    this.clearSelection();
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    // Must be read before the next line clears the selection; click needs it later.
    this.hadSelection = this.selection.getNonReactive() !== undefined;
    this.clearSelection();
    this.press = this.latestPress = this.last = event;
    this.isPanning = false;
    // It may be released before the text of the page is there.
    void withLock(this.lock, async () => {
      await this.loadPages(this.visiblePages());
      // During the load a newer press or a cancel may have come, and this one must no longer set
      // the start.
      if (this.latestPress !== event) return;
      // A mouse or pen may begin up to 50 pixels beside the text, but a finger must touch a box,
      // since otherwise it pans.
      const cursor = this.cursorAt(event, FARTHEST_FROM_TEXT, event.pointerType === "touch");
      if (cursor) this.start = this.layout.identityOf(cursor);
      // A finger beside the text moves the page.
      else this.isPanning = event.pointerType === "touch";
      // Moves made during the load found no start and drew nothing, so the latest one is replayed.
      if (this.last && this.last !== event) this.follow(this.last);
    });
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    // The step is measured from the previous event, so this has to run before last is overwritten.
    // While panning no start is set, and follow returns at once.
    if (this.isPanning && this.last) {
      this.pdf.canvas.zoomModule.panBy(this.last.clientX - event.clientX, this.last.clientY - event.clientY);
    }
    this.last = event;
    this.follow(event);
  }

  onPointerUp(event: DrawingCanvasPointerEvent): void {
    const { press } = this;
    // Cleared first, so that a load that finishes later does not go on following a pointer that is
    // up.
    this.press = undefined;
    this.stopScrolling();
    if (!press || this.isPanning) return;
    if (this.isDrag(press, event)) {
      void withLock(this.lock, async () => {
        // The lock lets the press find its start first; this waits for pages that the drag has
        // reached but whose boxes are still on their way.
        await this.loading;
        if (this.latestPress === press) this.finish(event);
      });
      return;
    }
    const now = performance.now();
    const { time, x, y } = this.lastClick;
    // A second click 300 ms later and 3 pixels off both ways is 4.2 pixels away and counts as
    // double; at 3 and 4 pixels the distance is exactly 5 and it does not.
    const isDouble = now - time < DOUBLE_CLICK_MS && Math.hypot(x - event.clientX, y - event.clientY) < 5;
    // Stored for a double click too, which makes the pending sentence of the first click give up.
    this.lastClick = { time: now, x: event.clientX, y: event.clientY };
    if (isDouble) void this.selectWordAt(event);
    else void this.click(event);
  }

  onPointerCancel(): void {
    // Without a latest press, a load or drag end still waiting drops its result.
    this.press = this.latestPress = undefined;
    this.stopScrolling();
    this.clearSelection();
  }

  /** Another file has taken the place of the one whose words are known. */
  forgetPages(): void {
    this.clearSelection();
    this.loadedBoxes.clear();
  }

  clearSelection(): void {
    this.start = undefined;
    this.show([]);
    this.selection.set(undefined);
  }

  /** The sentence on which the point lies, or beside which. */
  async selectSentenceAtClientPoint(clientX: number, clientY: number): Promise<PdfTextSelection | undefined> {
    await this.loadPages(this.visiblePages());
    const cursor = this.cursorAt({ clientX, clientY }, FARTHEST_FROM_TEXT);
    if (!cursor) return undefined;
    // Offsets count within the text of one page, so the sentence is sought and bounded on the page
    // of the cursor.
    const { pageNumber } = this.layout.boxes[cursor.boxIndex]!;
    const sentence = this.layout.sentenceAt(pageNumber, this.layout.offsetOf(cursor));
    const start = sentence && this.layout.cursorAtOffset(pageNumber, sentence.start, "start");
    const end = sentence && this.layout.cursorAtOffset(pageNumber, sentence.end, "end");
    return start && end && this.selectionBetween(start, end);
  }

  /** The sentence of the page that is most like this one. */
  async findPassage(
    pageNumber: number,
    sentence: string,
    context?: SentenceContext,
  ): Promise<PdfTextSelection | undefined> {
    const layout = await this.layoutOf(pageNumber);
    const { text } = layout.buildPageTextIndex(pageNumber);
    const range = closestSentence(text, sentence, context);
    const start = range && layout.cursorAtOffset(pageNumber, range.start, "start");
    const end = range && layout.cursorAtOffset(pageNumber, range.end, "end");
    if (!start || !end) return undefined;
    return { ...selectedTextOf(layout, start, end), rects: layout.buildSelectionRectsBetweenCursors(start, end) };
  }

  /** For a search, which goes through all pages once. Where each letter stands would take several times as long. */
  async wordsOf(pageNumber: number): Promise<string> {
    const [boxes = []] = await this.pdf.renderer.getTextBoxesOnPages([pageNumber], { cacheResults: false });
    return new PdfTextLayout(boxes, (page) => this.placeOf(page)).buildPageTextIndex(pageNumber).text;
  }

  /** Marks words without selecting them. Answers where they stand. */
  async markWords(pageNumber: number, { start, end }: TextRange): Promise<Rect | undefined> {
    const layout = await this.layoutOf(pageNumber);
    const first = layout.cursorAtOffset(pageNumber, start, "start");
    const last = layout.cursorAtOffset(pageNumber, end, "end");
    const rects = first && last ? layout.buildSelectionRectsBetweenCursors(first, last) : [];
    // Has to come before the marks are drawn: both use the same elements, and clearing would hide
    // them. For the same reason the next press removes the marks.
    this.clearSelection();
    this.show(rects);
    return rects.length > 0 ? rects.reduce(unionOf) : undefined;
  }

  /** Of its own: somebody may be selecting. */
  private async layoutOf(pageNumber: number): Promise<PdfTextLayout> {
    const [boxes = []] = await this.pdf.renderer.getSelectableTextBoxesOnPages([pageNumber]);
    return new PdfTextLayout(boxes, (page) => this.placeOf(page));
  }

  /** For the bar of actions: around what is visible of the selection. */
  getPDFTextSelectionWorkspaceFrame(): Rect | undefined {
    const rects = this.selection.getNonReactive()?.rects ?? [];
    if (rects.length === 0) return undefined;
    const visible = this.pdf.canvas.zoomModule.getVisibleWorkspaceRect();
    // Only the height is compared. With a view from 100 to 600, a rectangle from 90 to 110 is in
    // view, while one from 80 to 100 just misses it. If none is in view, the frame goes around
    // them all.
    const inView = rects.filter(({ top, height }) => top + height > visible.y && top < visible.y + visible.height);
    return (inView.length > 0 ? inView : rects).reduce(unionOf);
  }

  /** Where a passage begins and ends that is known by its first and last words. */
  async getTextSelectionWorkspacePoints(
    start: { text: string; pageNumber: number },
    end: { text: string; pageNumber: number },
  ): Promise<{ x: number; y: number }[]> {
    // Both ends may lie on one page. The Set drops a list that comes back twice as the same array,
    // so its boxes do not enter the layout double.
    const boxes = await this.pdf.renderer.getSelectableTextBoxesOnPages([start.pageNumber, end.pageNumber]);
    // A layout of its own: somebody may be selecting.
    const layout = new PdfTextLayout([...new Set(boxes)].flat(), (pageNumber) => this.placeOf(pageNumber));
    return [layout.pointOfAnchor(start, "start"), layout.pointOfAnchor(end, "end")];
  }

  private async click(event: DrawingCanvasPointerEvent): Promise<void> {
    // Copied before the wait, because another press or click may overwrite both fields while
    // takesClick is answering.
    const { hadSelection, lastClick } = this;
    const isTaken = await this.options.takesClick(DCClientPoint.fromEvent(event));
    // The first click after a selection only takes that away.
    if (!isTaken && !hadSelection && this.lastClick === lastClick) await this.handleSelectSentence(event);
  }

  private async handleSelectSentence({ clientX, clientY }: DrawingCanvasPointerEvent): Promise<void> {
    const { lastClick } = this;
    const selection = await this.selectSentenceAtClientPoint(clientX, clientY).catch(() => undefined);
    // Meanwhile it has become a double click, or another press.
    if (selection && !this.press && this.lastClick === lastClick) this.select(selection, "sentence");
  }

  private async selectWordAt(event: DrawingCanvasPointerEvent): Promise<void> {
    await this.loadPages(this.visiblePages());
    const cursor = this.cursorAt(event, FARTHEST_FROM_TEXT);
    const selection = cursor && this.selectionBetween(...this.layout.expandCursorRangeToWord(cursor));
    if (selection) this.select(selection, "word");
  }

  async selectPageInView(): Promise<void> {
    // Pages count from one, so a falsy number can only mean that there is no page.
    const pageNumber = this.pdf.renderer.getCurrentVisiblePDFPageNumberOneIndexed();
    if (!pageNumber) return;
    await this.loadPages([pageNumber]);
    const { length } = this.layout.buildPageTextIndex(pageNumber).text;
    const start = this.layout.cursorAtOffset(pageNumber, 0, "start");
    const end = this.layout.cursorAtOffset(pageNumber, length, "end");
    const selection = start && end && this.selectionBetween(start, end);
    // Not as a drag, which marks at once where people want that.
    if (selection) this.select(selection, "word");
  }

  private select(selection: PdfTextSelection, how: "drag" | "word" | "sentence"): void {
    this.show(selection.rects);
    this.selection.set(selection);
    this.options.onSelected(selection, how);
  }

  /**
   * Measured straight from the press, not along the path. With a mouse, 2 pixels right and 2 down
   * is 2.8 and still a click; 3 and 1 is 3.2 and a drag. A pointer that returns to its press is
   * therefore a click again.
   */
  private isDrag(press: DrawingCanvasPointerEvent, { clientX, clientY, pointerType }: DrawingCanvasPointerEvent) {
    return Math.hypot(clientX - press.clientX, clientY - press.clientY) > SMALLEST_DRAG[pointerType];
  }

  /** While the pointer is down only the rectangles are computed. */
  private follow(event: DrawingCanvasPointerEvent): void {
    if (!this.press || !this.start) return;
    // Back near the press there is no range, and the rectangles drawn so far are hidden.
    const range = this.isDrag(this.press, event) ? this.rangeTo(event) : undefined;
    this.show(range ? this.layout.buildSelectionRectsBetweenCursors(...range) : []);
    if (!range) return;
    this.scrollAtEdges();
    void this.loadPagesOfRange();
  }

  private finish(event: DrawingCanvasPointerEvent): void {
    // Computed anew from the release, since the layout may have gained pages after the last move.
    const range = this.rangeTo(event);
    const selection = range && this.selectionBetween(...range);
    if (selection) this.select(selection, "drag");
    else this.clearSelection();
  }

  private rangeTo(event: DrawingCanvasPointerEvent): [PdfTextCursor, PdfTextCursor] | undefined {
    const start = this.start && this.layout.cursorOf(this.start);
    const end = this.cursorAt(event);
    if (!start || !end) return undefined;
    // A drag upwards or backwards ends before its start, but the layout is given the earlier
    // cursor first.
    const [first, last] = compare(start, end) <= 0 ? [start, end] : [end, start];
    // A finger hides the letters that it points to.
    if (event.pointerType !== "touch") return [first, last];
    return [this.layout.expandCursorRangeToWord(first)[0], this.layout.expandCursorRangeToWord(last)[1]];
  }

  private selectionBetween(start: PdfTextCursor, end: PdfTextCursor): PdfTextSelection | undefined {
    const rects = this.layout.buildSelectionRectsBetweenCursors(start, end);
    const data = selectedTextOf(this.layout, start, end);
    // A range without rectangles or without words counts as no selection, so callers need only
    // test for undefined.
    return rects.length > 0 && data.text
      ? { ...data, rects, rows: this.layout.rowsBetweenCursors(start, end) }
      : undefined;
  }

  /** In pixels of the screen. Without a limit the nearest text counts, however far it is. */
  private cursorAt(
    { clientX, clientY }: { clientX: number; clientY: number },
    farthest = Number.POSITIVE_INFINITY,
    mustContain = false,
  ): PdfTextCursor | undefined {
    const { zoomModule } = this.pdf.canvas;
    const point = zoomModule.clientToWorkspacePoint(new DCClientPoint(clientX, clientY));
    const boxIndex = mustContain
      ? this.layout.findBoxIndexContainingPoint(point)
      : this.layout.findClosestBoxIndex(point, farthest / zoomModule.zoomLevel);
    return boxIndex === undefined ? undefined : this.layout.cursorAt(point, boxIndex);
  }

  private async loadPagesOfRange(): Promise<void> {
    if (this.loading || !this.start) return;
    // The start may have scrolled out of view. Begun on page 3 with 6 and 7 visible, the drag
    // needs 3 to 7, including the pages between that were passed over.
    const pages = [...this.visiblePages(), this.start.pageNumber];
    const [first, last] = [Math.min(...pages), Math.max(...pages)];
    const missing = Array.from({ length: last - first + 1 }, (_, i) => first + i).filter(
      (page) => !this.loadedBoxes.has(page),
    );
    if (missing.length === 0) return;
    this.loading = this.loadPages(missing).finally(() => {
      // Must be cleared before following, which comes back to this method and would otherwise
      // return early without looking for pages still missing.
      this.loading = undefined;
      if (this.press && this.last) this.follow(this.last);
    });
    await this.loading;
  }

  /** Without their neighbours, whose words nobody should wait for. */
  private visiblePages(): number[] {
    const { renderer } = this.pdf;
    return renderer.getPDFPageNumbersInView().filter((page) => renderer.getVisiblePageClip(page));
  }

  /** A page whose text cannot be read leaves the selection on the others. */
  private async loadPages(pageNumbers: readonly number[]): Promise<void> {
    const missing = pageNumbers.filter((page) => !this.loadedBoxes.has(page));
    if (missing.length > 0) {
      const lists = await this.pdf.renderer.getSelectableTextBoxesOnPages(missing).catch(() => []);
      // Lists are matched to pages by position: the first belongs to the first missing page.
      for (const [i, boxes] of lists.entries()) this.loadedBoxes.set(missing[i]!, boxes);
    }
    // Places change with the pages that the user adds.
    this.layout = new PdfTextLayout([...this.loadedBoxes.values()].flat(), (page) => this.placeOf(page));
  }

  private placeOf(pageNumber: number): PagePlace | undefined {
    const rect = this.pdf.renderer.getPDFPageNumberToWorkspaceRect().get(pageNumber);
    const size = this.pdf.renderer.getViewportForPageNumber(pageNumber);
    // Workspace units per unit of the page: a page 600 wide that is laid out 1200 wide has a scale
    // of 2. Without a rectangle or a size there is no place.
    return rect && size && { ...rect, scaleX: rect.width / size.width, scaleY: rect.height / size.height };
  }

  private scrollAtEdges(): void {
    // Following calls this again on every frame, so a running task must not be joined by another.
    if (this.scrolling || this.getEdgeScrollDeltaYPx() === 0) return;
    const { frameScheduler, zoomModule } = this.pdf.canvas;
    this.scrolling = frameScheduler.write(
      () => {
        const delta = this.getEdgeScrollDeltaYPx();
        // Read before panning. If the view has not moved afterwards, the pointer has left the edge
        // or the canvas can go no farther, and the task ends. Otherwise new text lies under a
        // resting pointer, and the range is computed again.
        const { y } = zoomModule.getVisibleWorkspaceRect();
        if (delta !== 0) zoomModule.panBy(0, delta);
        if (zoomModule.getVisibleWorkspaceRect().y === y) this.stopScrolling();
        else if (this.last) this.follow(this.last);
      },
      { repeats: true },
    );
  }

  private stopScrolling(): void {
    this.pdf.canvas.frameScheduler.cancel(this.scrolling);
    // Emptied so that the next move near an edge can start a new task.
    this.scrolling = undefined;
  }

  /** The faster, the farther the pointer is beyond the edge. */
  private getEdgeScrollDeltaYPx(): number {
    if (!this.press || !this.last) return 0;
    const { canvasY, canvasHeight } = this.pdf.canvas.zoomModule;
    // On a canvas from 0 to 600, a pointer at 590 is 30 past the lower line at 560, which gives 10
    // pixels a frame; at 650 it is 90 past, and 30 is cut to 24. Near the top the sign is
    // negative, and between the two lines the result is 0.
    const above = canvasY + EDGE - this.last.clientY;
    const below = this.last.clientY - (canvasY + canvasHeight - EDGE);
    const beyond = Math.max(above, below, 0);
    return Math.sign(below - above) * Math.min(FASTEST_SCROLL, beyond / 3);
  }

  private show(rects: readonly Rect[]): void {
    // Elements are reused and never removed, since this runs on every move. After five rectangles,
    // a call with three hides the last two, and an empty list hides them all.
    while (this.pool.length < rects.length) this.pool.push(this.element.appendChild(document.createElement("div")));
    for (const [i, element] of this.pool.entries()) {
      const rect = rects[i];
      element.hidden = !rect;
      if (!rect) continue;
      const { left, top, width, height } = rect;
      element.style.cssText = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
    }
  }
}
