/*
 * Keeps the marked areas of a PDF and the items on its canvas in step, in both directions. From
 * notes to canvas, `sync` adds items that are missing, removes those whose note is gone and
 * redraws the coloured grounds. From canvas to notes, `follow` collects the items that the user
 * changed in `moved`, and after a pause `takePictures` writes their new position and picture to
 * the notes. Both directions wait for the renderer to be initialized, since places are worked out
 * from the rectangles of its pages.
 */
import type { PdfAreaHighlightItem } from "#client/drawing/items/drawing_item.ts";
import { type Box, DCWorkspaceFrameRect } from "#client/drawing/items/points.ts";
import type { DrawingStoreChange } from "#client/drawing/store/canvas_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import { screenshotIncludeDrawing } from "./area_picture.ts";
import { updateImageHighlightZib } from "./highlight_zibs.ts";
import {
  isAreaHighlight,
  type PdfHighlight,
  type PdfHighlightPosition,
  rectsOfHighlight,
  scaledRectToWorkspace,
} from "./pdf_highlight.ts";
import type { PdfHighlightIndex } from "./pdf_highlight_index.ts";

interface AreaItemsOptions {
  pdf: OpenedPdf;
  index: PdfHighlightIndex;
  /**
   * Where this gives nothing, the note keeps its old position and picture.
   */
  positionOf(box: Box): PdfHighlightPosition | undefined;
  /** Whether the note of an item that is there again will follow. */
  bringsBackNote(zibId: string): boolean;
}

/** Items of older versions stand where the page once was. They are put in their place once. */
const PLACED_BY_POSITION_SINCE = 1_762_978_729_240;
/**
 * The wait starts again with each change, so a drag with many small steps leads to one picture,
 * half a second after the last step.
 */
const PICTURE_AFTER_MS = 500;

/**
 * Marked areas as items of the canvas, so that they can be moved and deleted like others. They follow from their notes: one
 * that nobody has moved is made anew at each opening, under the same id, and is not stored.
 */
export class AreaItems {
  /** Their grounds lie below the ink, where they can be seen through. */
  private readonly grounds = document.createElement("div");
  private readonly stopListening: () => void;
  /**
   * Ids of items, not of notes. An id stays here until a run of `takePicturesNow` picks it up.
   */
  private readonly moved = new Set<string>();
  private readonly pictureTimer = new NamedTimer(
    "pdf-area-pictures",
    () => inBackground(this.takePictures()),
    PICTURE_AFTER_MS,
  );
  private readonly takingPictures = new WaitableFlag("pdfAreaPictures");
  /**
   * `moved` is emptied before the first picture is taken, so it can't tell alone whether work is
   * left. The flag covers the time in which pictures are taken and notes are written.
   */
  private readonly forgetWork = unwrittenWork.add({
    has: () => this.moved.size > 0 || this.takingPictures.triggered,
    write: () => this.takePictures(),
  });
  private isSyncing = false;
  private isSyncWanted = false;
  private isDisposed = false;

  constructor(private readonly options: AreaItemsOptions) {
    const { canvas } = options.pdf;
    this.grounds.className = "pdf-highlights";
    canvas.underlay.append(this.grounds);
    this.stopListening = canvas.store.subscribe((change) => this.follow(change));
    this.sync();
  }

  /** Resolves when all that was moved has its picture: the file is needed until then. */
  async dispose(): Promise<void> {
    this.isDisposed = true;
    this.stopListening();
    this.pictureTimer.cancel();
    this.grounds.remove();
    // The timer is cancelled above, so what it would have done is done here at once. `finally`
    // takes the entry off the list of unwritten work even if a picture fails.
    await this.takePictures().finally(this.forgetWork);
  }

  itemOf(zibId: string): PdfAreaHighlightItem | undefined {
    return this.items().find((item) => item.zibId === zibId);
  }

  elementOf(zibId: string): Element | undefined {
    return this.grounds.querySelector(`[data-zib-id="${CSS.escape(zibId)}"]`) ?? undefined;
  }

  /** One at a time. What is asked for meanwhile is one further run. */
  sync(): void {
    // Set before the check, so that a run under way sees it at its next turn. Three calls during
    // one run lead to one more turn, not three.
    this.isSyncWanted = true;
    if (!this.isSyncing) inBackground(this.syncAreaHighlightsWithZibs());
  }

  private async syncAreaHighlightsWithZibs(): Promise<void> {
    const { pdf, index } = this.options;
    this.isSyncing = true;
    try {
      // Before both are read, what is missing may only not be loaded yet.
      await Promise.all([pdf.canvas.whenLoaded, pdf.renderer.initializedFlag.waitUntilTrue()]);
      while (this.isSyncWanted && !this.isDisposed) {
        // Cleared before the notes are read. A call that comes during the waits below sets it
        // again, and the loop then reads once more.
        this.isSyncWanted = false;
        const areas = (await index.getHighlightsAsync()).filter(isAreaHighlight);
        const gone = await this.itemsWithoutNote(new Set(areas.map(({ zib }) => zib._id)));
        // `dispose` may have been called during the two waits. Nothing may be put on the canvas
        // after that.
        if (this.isDisposed) return;
        this.addMissing(areas);
        if (gone.length > 0) pdf.canvas.store.withoutDiffTracking(() => pdf.canvas.store.removeItems(gone));
        this.draw();
      }
    } finally {
      this.isSyncing = false;
    }
  }

  private addMissing(areas: readonly PdfHighlight[]): void {
    const { canvas, renderer } = this.options.pdf;
    const items = new Map(this.items().map((item) => [item.zibId, item]));
    const pages = renderer.getPDFPageNumberToWorkspaceRect();
    const added: PdfAreaHighlightItem[] = [];
    for (const highlight of areas) {
      const [rect] = rectsOfHighlight(highlight);
      const page = rect && pages.get(rect.pageNumber!);
      const item = items.get(highlight.zib._id);
      // A page without a known rectangle gives no place to put the area. An existing item is
      // passed over if it was made since the fixed time; an older one gets a new place and the
      // present time as `createdAt`, so the next sync passes it over and leaves it where the user
      // moves it.
      if (!page || (item && item.createdAt >= PLACED_BY_POSITION_SINCE)) continue;
      const { left: x, top: y, width, height } = scaledRectToWorkspace(rect, page);
      const place = { x, y, width, height, createdAt: currentTimeMs() };
      if (item) canvas.store.withoutDiffTracking(() => canvas.store.updateItem(item._id, place));
      else {
        const { _id } = highlight.zib;
        added.push({ ...place, _id, type: "pdf_area_highlight", zibId: _id, rotation: 0, opacity: 1, zIndex: 0 });
      }
    }
    if (added.length > 0) canvas.store.applyFromStorage(() => canvas.store.addItems(added));
  }

  private async itemsWithoutNote(zibIds: ReadonlySet<string>): Promise<string[]> {
    // Missing from the index is not enough to remove an item. A note that will follow is waited
    // for, and the others are looked up in the collection, so that an item goes when its note is
    // found in neither.
    const left = this.items().filter(({ zibId }) => !zibIds.has(zibId) && !this.options.bringsBackNote(zibId));
    const collection = getZibCollection(this.options.pdf.pdfZib.owner);
    const notes = await Promise.all(left.map(({ zibId }) => collection.findOneAsync(zibId)));
    return left.filter((_, i) => !notes[i]).map(({ _id }) => _id);
  }

  private draw(): void {
    const elements = this.items().flatMap(({ zibId, x, y, width, height }) => {
      const highlight = this.options.index.ofZib(zibId);
      // An item can be there before its note is in the index. It gets no ground until a later
      // `draw` finds the note.
      if (!highlight) return [];
      const element = document.createElement("div");
      // Styles of the user's own go by the colour and the tags.
      const colour = `pdf-viewer__highlight-container--${(highlight.color ?? "Yellow").toLowerCase()}`;
      element.className = `pdf-viewer__highlight-container pdf-area-highlight ${colour}`;
      element.dataset.zibTags = tagsOf(highlight.zib);
      element.style.cssText = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
      Object.assign(element.dataset, { highlight: highlight.color, highlightId: highlight.id, zibId });
      return [element];
    });
    this.grounds.replaceChildren(...elements);
  }

  private follow({ addedItemIds, updatedItemIds, isFromStorage }: DrawingStoreChange): void {
    // Such changes are not moves by the user. Counted as moves, they would have pictures taken
    // again for nothing.
    if (isFromStorage) return;
    const isArea = (id: string) => this.options.pdf.canvas.store.getItem(id)?.type === "pdf_area_highlight";
    // An item can come back without its note being known here, as when a deletion is undone. The
    // sync brings its ground back.
    if ([...addedItemIds].some(isArea)) this.sync();
    for (const id of updatedItemIds) if (isArea(id)) this.moved.add(id);
    // This looks at what has gathered, not at this change alone: while a moved area waits for its
    // picture, any further change that isn't from storage puts the picture off again.
    if (this.moved.size === 0) return;
    this.draw();
    this.pictureTimer.startOrRestart();
  }

  /** What was moved shows something else now. */
  private takePictures(): Promise<void> {
    return this.takingPictures.withLock(() => this.takePicturesNow());
  }

  private async takePicturesNow(): Promise<void> {
    const { pdf, index, positionOf } = this.options;
    // Asked before `moved` is emptied, so that the ids are kept for a later run.
    if (!pdf.renderer.initializedFlag.triggered) return;
    // Copied and emptied before the first wait. An area that is moved again while its picture is
    // taken gets back into `moved` and has its turn in the next run.
    const ids = [...this.moved];
    this.moved.clear();
    for (const id of ids) {
      // Looked up anew for each id, because the item may have been deleted or moved further while
      // earlier pictures were taken.
      const item = this.items().find(({ _id }) => _id === id);
      const highlight = item && index.ofZib(item.zibId);
      if (!highlight) continue;
      const box = DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox();
      if (this.isInPlace(highlight, box)) continue;
      const position = positionOf(box);
      // Position and picture are written together or not at all, so a note doesn't show one place
      // and point to another.
      const imageBlob = position && (await screenshotIncludeDrawing(pdf, box));
      if (imageBlob) await updateImageHighlightZib(highlight.zib, position, { imageBlob });
    }
  }

  /** It went along with its page, and its note keeps the picture that was taken first. */
  private isInPlace(highlight: PdfHighlight, { x, y, width, height }: Box): boolean {
    const [rect] = rectsOfHighlight(highlight);
    const page = rect && this.options.pdf.renderer.getPDFPageNumberToWorkspaceRect().get(rect.pageNumber!);
    // With no page to compare with, the area counts as moved, and `positionOf` decides whether
    // there is a place for it.
    if (!page) return false;
    const place = scaledRectToWorkspace(rect, page);
    const moves = [place.left - x, place.top - y, place.width - width, place.height - height];
    // Less than one unit on each side is taken for rounding. With the note at left 100 and the
    // item at x 100.4, and the rest equal, the area is in place; a width that differs by 3 makes
    // it moved.
    return moves.every((by) => Math.abs(by) < 1);
  }

  private items(): PdfAreaHighlightItem[] {
    return this.options.pdf.canvas.store
      .getItemsArray()
      .flatMap((item) => (item.type === "pdf_area_highlight" ? item : []));
  }
}

/**
 * The tags are read without making a computation that happens to be running depend on them. A tag
 * without a default name gives the text of its key, and the names are joined with commas.
 */
const tagsOf = (zib: ZibObject): string =>
  Tracker.nonreactive(() =>
    zib
      .typeParentZib()
      .map((tag) => tag.defaultPowerupName() ?? tag.getKeyAsString())
      .join(","),
  );
