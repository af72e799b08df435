import type { Box, Point } from "#client/drawing/items/points.ts";
import type { ForeignStep } from "#client/drawing/store/undo_redo.ts";
import { noteAsHtml } from "#client/editor/clipboard/copied_note.ts";
import { saveImage } from "#client/model/files/stored_images.ts";
import { bringBackZib } from "#client/model/trash/bring_back.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { pulseElements } from "#client/ui/controls/pulse_elements.ts";
import type { OpenedPdf, PageMark } from "../canvas/opened_pdf.ts";
import { doRectsOverlap, type Rect } from "../text/text_layout.ts";
import type { PdfTextSelection } from "../text/text_selection_mode.ts";
import { AreaItems } from "./area_items.ts";
import { screenshotIncludeDrawing } from "./area_picture.ts";
import { confirmDeletion } from "./highlight_popup_actions.ts";
import {
  createHighlightOnPDFZib,
  highlightZibsOf,
  type NewHighlight,
  removeHighlightZib,
  removeTemporaryHighlight,
} from "./highlight_zibs.ts";
import { HighlightsLayer } from "./highlights_layer.ts";
import {
  type PdfHighlight,
  type PdfHighlightPosition,
  positionOfTextRects,
  rectsOfHighlight,
  scaledRectToWorkspace,
  workspaceRectToScaled,
} from "./pdf_highlight.ts";
import { PdfHighlightIndex } from "./pdf_highlight_index.ts";

/** The highlights of one open PDF: made, shown, found and removed. */
export class PdfHighlightsSubmodule {
  readonly index: PdfHighlightIndex;
  private readonly layer: HighlightsLayer;
  private readonly areas: AreaItems;
  private readonly stopListening: () => void;
  /** Removed by deleting their items: the history of the canvas brings those back, and the notes follow. */
  private readonly removedWithItem = new Set<string>();

  constructor(private readonly pdf: OpenedPdf) {
    this.index = new PdfHighlightIndex(pdf.pdfZib);
    this.layer = new HighlightsLayer(pdf, this.index);
    this.areas = new AreaItems({
      pdf,
      index: this.index,
      positionOf: (box) => this.workspaceRectToScaledPosition(box),
      bringsBackNote: (zibId) => this.bringBackWithItem(zibId),
    });
    this.stopListening = this.index.changes.addListener(() => this.draw());
    inBackground(this.removeLeftOverTemporaryOnes());
  }

  dispose(): Promise<void> {
    this.stopListening();
    this.layer.dispose();
    this.index.dispose();
    return this.areas.dispose();
  }

  draw(): void {
    this.layer.draw();
    this.areas.sync();
  }

  async marksOnPage(pageNumber: number): Promise<readonly PageMark[]> {
    await this.index.getHighlightsAsync();
    return this.layer.marksOnPage(pageNumber);
  }

  /** Nothing for a selection that lies on no page. */
  async addTextHighlight(
    { rects, rows: _rows, ...content }: PdfTextSelection,
    color?: HighlightColorName,
  ): Promise<ZibObject | undefined> {
    const position = positionOfTextRects(rects, this.pdf.renderer.getPDFPageNumberToWorkspaceRect());
    return position && this.addHighlight({ content, position, color });
  }

  async addAreaHighlight(area: Box): Promise<ZibObject | undefined> {
    const position = this.workspaceRectToScaledPosition(area);
    const picture = position && (await screenshotIncludeDrawing(this.pdf, area));
    // The file first: a note never names one that is not there.
    if (!picture) return undefined;
    const imageUrl = await saveImage(picture, this.pdf.pdfZib.owner);
    return this.addHighlight({ content: { imageUrl }, position });
  }

  /** The new highlight is on the clipboard afterwards, to be pasted into notes. */
  async addHighlight(highlight: NewHighlight): Promise<ZibObject> {
    const zib = await createHighlightOnPDFZib(this.pdf.pdfZib, highlight);
    this.pdf.canvas.undoRedo.addForeignStep(undoStepOf(zib, "add"));
    await this.copyReference(zib, highlight.content.text);
    return zib;
  }

  async copyReference(zib: ZibObject, text = zib.getKeyAsString()): Promise<void> {
    const entries = { "text/plain": text, "text/html": noteAsHtml(zib._id, text) };
    // Without the focus the window may not write there, which is no failure of the highlight.
    await navigator.clipboard.write([new ClipboardItem(entries)]).catch(() => {});
  }

  async removeHighlight({ zib }: PdfHighlight): Promise<void> {
    if (!(await removeHighlightZib(zib, RemoveReason.HIGHLIGHT_POPUP))) return;
    this.pdf.canvas.undoRedo.addForeignStep(undoStepOf(zib, "remove"));
  }

  /** The canvas has removed the items, and can bring them back. */
  async captureRemoveAreaHighlightZibs(zibIds: readonly string[]): Promise<void> {
    for (const zibId of zibIds) {
      const highlight = this.index.ofZib(zibId);
      if (!highlight) continue;
      this.removedWithItem.add(zibId);
      await removeHighlightZib(highlight.zib, RemoveReason.HIGHLIGHT_POPUP);
    }
  }

  highlightAt(point: Point): PdfHighlight | undefined {
    const { canvas, renderer } = this.pdf;
    const item = canvas.store
      .queryRect({ ...point, width: 0, height: 0 })
      .find(({ type }) => type === "pdf_area_highlight");
    if (item?.type === "pdf_area_highlight") return this.index.ofZib(item.zibId);
    const pages = renderer.getPDFPageNumberToWorkspaceRect();
    return renderer
      .getPDFPageNumbersInView()
      .flatMap((pageNumber) => this.index.onPage(pageNumber))
      .findLast((highlight) =>
        this.workspaceRectsOf(highlight, pages).some(
          ({ left, top, width, height }) =>
            point.x >= left && point.x <= left + width && point.y >= top && point.y <= top + height,
        ),
      );
  }

  checkSelectionOverlapsExistingHighlights(rects: readonly Rect[]): boolean {
    const others = this.index.getHighlights().flatMap((highlight) => this.workspaceRectsOf(highlight));
    return rects.some((rect) => others.some((other) => doRectsOverlap(rect, other)));
  }

  workspaceRectsOf(highlight: PdfHighlight, pages = this.pdf.renderer.getPDFPageNumberToWorkspaceRect()): Rect[] {
    const item = this.areas.itemOf(highlight.zib._id);
    if (item) return [{ left: item.x, top: item.y, width: item.width, height: item.height }];
    return rectsOfHighlight(highlight).flatMap((rect) => {
      const page = pages.get(rect.pageNumber!);
      return page ? [scaledRectToWorkspace(rect, page)] : [];
    });
  }

  /** Shows the highlight and lets it flash. False when it is none of this PDF's, or has no place. */
  async scrollToHighlightOnClick({ id }: { id: string }): Promise<boolean> {
    const highlights = await this.index.getHighlightsAsync();
    const highlight = highlights.find((each) => each.id === id || each.zib._id === id);
    const [rect] = highlight ? this.workspaceRectsOf(highlight) : [];
    if (!highlight || !rect) return false;
    const { zoomModule, frameScheduler } = this.pdf.canvas;
    // The middle of the page stays in the middle: only the height is another one.
    const { x } = zoomModule.getVisibleWorkspaceRect().getCenterPoint();
    zoomModule.alignCenterOfCanvasToWorkspacePoint({ x, y: rect.top + rect.height / 2 });
    frameScheduler.postWrite(() => {
      this.draw();
      const area = this.areas.elementOf(highlight.zib._id);
      pulseElements(area ? [area] : this.layer.elementsOf(highlight));
    });
    return true;
  }

  /** An area over a page that the user has added belongs to the PDF page before it, else to the one behind it. */
  private workspaceRectToScaledPosition({ x, y, width, height }: Box): PdfHighlightPosition | undefined {
    const { renderer } = this.pdf;
    const middle = y + height / 2;
    const pages = [...renderer.getPDFPageNumberToWorkspaceRect()].sort(([, a], [, b]) => a.y - b.y);
    const [pageNumber, page] = pages.findLast(([, each]) => each.y <= middle) ?? pages[0] ?? [];
    const size = pageNumber && renderer.getViewportForPageNumber(pageNumber);
    if (!page || !size) return undefined;
    const boundingRect = workspaceRectToScaled({ left: x, top: y, width, height }, page, pageNumber, {
      width: size.width,
      height: size.height,
    });
    return { boundingRect, rects: [], pageNumber };
  }

  private bringBackWithItem(zibId: string): boolean {
    if (!this.removedWithItem.delete(zibId)) return false;
    inBackground(bringBackZib(zibId, this.pdf.pdfZib.owner));
    return true;
  }

  /** The window was closed while a cited sentence was shown. */
  private async removeLeftOverTemporaryOnes(): Promise<void> {
    for (const zib of await highlightZibsOf(this.pdf.pdfZib)) await removeTemporaryHighlight(zib);
  }
}

/** What the canvas takes back and does again. The note keeps its id, so that what refers to it leads there again. */
function undoStepOf(zib: ZibObject, action: "add" | "remove"): ForeignStep {
  const remove = async () => {
    // What was written below it since is no part of the step.
    if (await confirmDeletion(zib)) await removeHighlightZib(zib, RemoveReason.HIGHLIGHT_POPUP);
  };
  const bringBack = () => bringBackZib(zib._id, zib.owner);
  return action === "add" ? { undo: remove, redo: bringBack } : { undo: bringBack, redo: remove };
}
