import type { DrawingItem } from "../items/drawing_item.ts";
import { type DrawingPageInfo, PAGE_GAP, pageRects } from "../items/pages.ts";
import type { DCWorkspaceFrameRect } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { copiesOf, removeItems } from "../store/item_operations.ts";
import type { DrawingUndoRedoModule } from "../store/undo_redo.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

interface PageManagerOptions {
  store: DrawingCanvasStore;
  zoomModule: DrawingZoomModule;
  undoRedo: DrawingUndoRedoModule;
  setPages(pages: readonly DrawingPageInfo[]): void;
  /** Those that may go. Asks before notes go with them. */
  removable(items: readonly DrawingItem[]): Promise<readonly DrawingItem[]>;
}

const MOST_MISSING_PAGES = 1000;

/** Pages of a canvas and what lies on them. Items know no page: those whose top is on one go where it goes. */
export class PageManager {
  constructor(private readonly options: PageManagerOptions) {}

  getPageCount(): number {
    return this.pages.length;
  }

  getPageRect(index: number): DCWorkspaceFrameRect | undefined {
    return pageRects(this.pages)[index];
  }

  /** The one that takes up the middle of the view. */
  getCurrentVisiblePageIndex(): number {
    const { y } = this.options.zoomModule.getVisibleWorkspaceRect().getCenterPoint();
    const index = pageRects(this.pages).findIndex((page) => y < page.y + page.height + PAGE_GAP);
    return index < 0 ? Math.max(0, this.pages.length - 1) : index;
  }

  getPageBackground(index: number): string {
    return this.pages[index]?.background ?? "blank";
  }

  setPageBackground(index: number, background: string): void {
    const page = this.pages[index];
    if (!page) throw new Error(`Page not found at index ${index}`);
    this.asStep(() => this.options.setPages(this.pages.with(index, { ...page, background })));
  }

  /** Above or below the current one, and as large. */
  insertPage(where: "above" | "below", index = this.getCurrentVisiblePageIndex()): number {
    const at = where === "below" ? index + 1 : index;
    const { pdfPageNumber, ...page } = this.pages[index] ?? {};
    this.asStep(() => this.replacePages(this.pages.toSpliced(at, 0, page), (old) => (old < at ? old : old + 1)));
    this.showPage(at);
    return at;
  }

  async deletePage(index: number): Promise<void> {
    const items = this.itemsOn(index);
    const going = await this.options.removable(items);
    // What is to stay needs its page.
    if (going.length < items.length) return;
    this.asStep(() => {
      this.remove(items);
      this.replacePages(this.pages.toSpliced(index, 1), (old) => (old < index ? old : old - 1));
    });
  }

  async clearCurrentPage(index = this.getCurrentVisiblePageIndex()): Promise<void> {
    const going = await this.options.removable(this.itemsOn(index));
    this.asStep(() => this.remove(going));
  }

  private remove(items: readonly DrawingItem[]): void {
    removeItems(
      this.options.store,
      items.map(({ _id }) => _id),
    );
  }

  /** With all that lies on it, also what reaches into it from its neighbours. */
  copyCurrentPage(): void {
    const index = this.getCurrentVisiblePageIndex();
    const { store, undoRedo } = this.options;
    void undoRedo.runAsSingleUndoStep(() => {
      this.insertPage("below", index);
      const [from, to] = [this.getPageRect(index)!, this.getPageRect(index + 1)!];
      const items = store
        .getItemsSortedByZIndex()
        .filter(({ y, height }) => y < from.y + from.height && y + height > from.y);
      store.addItems(copiesOf(items, store, { x: 0, y: to.y - from.y }));
    });
  }

  /** How many pages are missing below, when something lies under the last one. */
  countMissingPages(): number {
    const last = pageRects(this.pages).at(-1);
    if (!last) return 0;
    const lowest = Math.max(...this.options.store.getItemsArray().map(({ y }) => y), 0);
    const below = lowest - (last.y + last.height);
    return below <= 0 ? 0 : Math.min(MOST_MISSING_PAGES, Math.ceil(below / (last.height + PAGE_GAP)));
  }

  addMissingPages(): void {
    const { pdfPageNumber, ...page } = this.pages.at(-1) ?? {};
    const missing = Array.from({ length: this.countMissingPages() }, () => page);
    if (missing.length > 0) this.asStep(() => this.options.setPages([...this.pages, ...missing]));
  }

  reorderPages(from: number, to: number): void {
    const page = this.pages[from];
    const target = Math.max(0, Math.min(to, this.pages.length - 1));
    if (!page || from === target) return;
    const order = this.pages
      .map((_, i) => i)
      .toSpliced(from, 1)
      .toSpliced(target, 0, from);
    this.asStep(() =>
      this.replacePages(
        order.map((i) => this.pages[i]!),
        (old) => order.indexOf(old),
      ),
    );
    // Whoever moves it once more means the same one.
    this.showPage(target);
  }

  private showPage(index: number): void {
    const { zoomModule } = this.options;
    const { x } = zoomModule.getVisibleWorkspaceRect();
    zoomModule.alignTopLeftOfCanvasToWorkspacePoint({ x, y: this.getPageRect(index)!.y - PAGE_GAP });
  }

  private get pages(): readonly DrawingPageInfo[] {
    return this.options.store.getPagesInfo();
  }

  /** Each page takes along what lies on it, whatever the heights of the others. */
  private replacePages(pages: readonly DrawingPageInfo[], newIndexOf: (index: number) => number): void {
    const { store, setPages } = this.options;
    const [before, after] = [pageRects(this.pages), pageRects(pages)];
    const moves = before.map((page, i) => {
      // Without the widest page the others stand elsewhere too.
      const { x, y } = after[newIndexOf(i)] ?? page;
      return { x: x - page.x, y: y - page.y };
    });
    const moved = store.getItemsArray().flatMap((item) => {
      const by = moves[this.indexAt(item.y)];
      return !by || (by.x === 0 && by.y === 0) ? [] : { _id: item._id, x: item.x + by.x, y: item.y + by.y };
    });
    setPages(pages);
    store.updateItems(moved);
  }

  /** Without what lies below the last page: nobody sees it there, and it waits for the pages that are missing. */
  private itemsOn(index: number): DrawingItem[] {
    const page = this.getPageRect(index);
    const end = page ? page.y + page.height + PAGE_GAP : Number.POSITIVE_INFINITY;
    const isOnPage = ({ y }: { y: number }) => this.indexAt(y) === index && y < end;
    return this.options.store.getItemsArray().filter(isOnPage);
  }

  /** The gap belongs to the page above it. */
  private indexAt(y: number): number {
    const index = pageRects(this.pages).findLastIndex((page) => y >= page.y);
    return Math.max(0, index);
  }

  private asStep(change: () => void): void {
    void this.options.undoRedo.runAsSingleUndoStep(change);
  }
}
