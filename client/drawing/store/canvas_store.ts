import RBush from "rbush";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { compareZOrder, type DrawingItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import type { DrawingBounds, DrawingPageInfo } from "../items/pages.ts";
import type { Box } from "../items/points.ts";
import { type DrawingItemDiff, diffItems } from "./item_diffs.ts";

/** What has changed since the last one. An item that came and went in between is in none of the sets. */
export interface DrawingStoreChange {
  addedItemIds: ReadonlySet<string>;
  updatedItemIds: ReadonlySet<string>;
  removedItemIds: ReadonlySet<string>;
  /** Where all of these lay before, and lie now. */
  boxes: readonly Box[];
  /** It is stored already: another window or device has made it. */
  isFromStorage: boolean;
}

export type ItemFields = Record<string, unknown>;

interface TreeEntry {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
  id: string;
}

/**
 * The items of one canvas, and the only door through which they change. Whoever shows, saves or undoes them listens to
 * `changes`, so that no caller can forget one of these.
 */
export class DrawingCanvasStore {
  readonly changes = new EventHub<DrawingStoreChange>("DrawingCanvasStore.changes");
  readonly selectionChanges = new EventHub("DrawingCanvasStore.selectionChanges");
  readonly pageChanges = new EventHub("DrawingCanvasStore.pageChanges");

  private readonly items = new Map<string, DrawingItem>();
  private readonly tree = new RBush<TreeEntry>();
  private readonly treeEntries = new Map<string, TreeEntry>();
  /** From the back to the front. Absent after a change that was more than a new item in front. */
  private sorted?: DrawingItem[];
  private selectedIds: readonly string[] = [];

  private pending?: { added: Set<string>; updated: Set<string>; removed: Set<string>; boxes: Box[] };
  private batchDepth = 0;
  private isFromStorage = false;
  private isTrackingDiffs = true;
  private diffs: DrawingItemDiff[] = [];

  constructor(
    private bounds: DrawingBounds = { type: "infinite" },
    private pagesInfo: readonly DrawingPageInfo[] = [],
  ) {}

  getItem(id: string): DrawingItem | undefined {
    return this.items.get(id);
  }

  get size(): number {
    return this.items.size;
  }

  getItemsArray(): readonly DrawingItem[] {
    return [...this.items.values()];
  }

  getItemsSortedByZIndex(): readonly DrawingItem[] {
    this.sorted ??= [...this.items.values()].sort(compareZOrder);
    return this.sorted;
  }

  /** The items whose boxes meet this one, in no order. */
  queryRect({ x, y, width, height }: Box): DrawingItem[] {
    const found = this.tree.search({ minX: x, minY: y, maxX: x + width, maxY: y + height });
    return found.map(({ id }) => this.items.get(id)!);
  }

  /** Where the highest item begins. Without any it is infinite. */
  getTopOfItems(): number {
    return this.tree.toJSON().minY;
  }

  getZIndexForNewItem(): number {
    return (this.getItemsSortedByZIndex().at(-1)?.zIndex ?? 0) + 1;
  }

  addItem(item: DrawingItem): void {
    this.addItems([item]);
  }

  addItems(items: readonly DrawingItem[]): void {
    this.batchItemChangeNotifications(() => {
      // Ten thousand at once take a tenth of the time that they would take one by one.
      const isLoadedAtOnce = items.length > 50 && !items.some(({ _id }) => this.items.has(_id));
      if (isLoadedAtOnce) {
        this.sorted = undefined;
        this.tree.load(items.map((item) => this.entryOf(item)));
      }
      for (const item of items) {
        if (this.items.has(item._id)) {
          this.replaceItem(item._id, item);
          continue;
        }
        this.put(this.stamped(item), isLoadedAtOnce);
        this.note("added", item._id);
        if (this.isTrackingDiffs && !this.isFromStorage) this.diffs.push({ type: "add", item });
      }
    });
  }

  removeItem(id: string): void {
    this.removeItems([id]);
  }

  removeItems(ids: Iterable<string>): void {
    this.batchItemChangeNotifications(() => {
      for (const id of ids) {
        const item = this.items.get(id);
        if (!item) continue;
        this.pending!.boxes.push(drawnBox(item));
        this.items.delete(id);
        this.dropFromTree(id);
        this.sorted = undefined;
        this.note("removed", id);
        if (this.isTrackingDiffs && !this.isFromStorage) this.diffs.push({ type: "delete", item });
      }
      if (this.selectedIds.some((id) => !this.items.has(id))) this.selectItems(this.selectedIds);
    });
  }

  /** A field that becomes undefined goes. Nothing happens to an item that is gone. */
  updateItem(id: string, fields: ItemFields): void {
    const item = this.items.get(id);
    if (!item) return;
    const changed = Object.entries({ ...item, ...fields }).filter(([, value]) => value !== undefined);
    this.replaceItem(id, Object.fromEntries(changed) as unknown as DrawingItem);
  }

  updateItems(updates: readonly (ItemFields & { _id: string })[]): void {
    this.batchItemChangeNotifications(() => {
      for (const update of updates) this.updateItem(update._id, update);
    });
  }

  replaceItem(id: string, item: DrawingItem): void {
    const before = this.items.get(id);
    const diff = before && diffItems(before, item);
    if (!diff) return;
    this.batchItemChangeNotifications(() => {
      this.pending!.boxes.push(drawnBox(before));
      this.dropFromTree(id);
      this.sorted = undefined;
      this.put(this.stamped(item));
      this.note("updated", id);
      if (this.isTrackingDiffs && !this.isFromStorage) this.diffs.push(diff);
    });
  }

  getSelectedItemIds(): readonly string[] {
    return this.selectedIds;
  }

  selectItems(ids: readonly string[]): void {
    const next = ids.filter((id) => this.items.has(id));
    if (next.length === this.selectedIds.length && next.every((id, i) => id === this.selectedIds[i])) return;
    this.selectedIds = next;
    this.selectionChanges.dispatchEvent();
  }

  getBounds(): DrawingBounds {
    return this.bounds;
  }

  setBounds(bounds: DrawingBounds): void {
    this.bounds = bounds;
    this.pageChanges.dispatchEvent();
  }

  getPagesInfo(): readonly DrawingPageInfo[] {
    return this.pagesInfo;
  }

  setPagesInfo(pagesInfo: readonly DrawingPageInfo[]): void {
    this.pagesInfo = pagesInfo;
    this.pageChanges.dispatchEvent();
  }

  subscribe(listener: (change: DrawingStoreChange) => void): () => void {
    return this.changes.addListener(listener);
  }

  /** Tells the listeners once, of all that `change` does. */
  batchItemChangeNotifications(change: () => void): void {
    this.pending ??= { added: new Set(), updated: new Set(), removed: new Set(), boxes: [] };
    this.batchDepth++;
    try {
      change();
    } finally {
      this.batchDepth--;
      if (this.batchDepth === 0) this.tellListeners();
    }
  }

  /** For what undo is not to know of, or records itself. */
  withoutDiffTracking(change: () => void): void {
    const before = this.isTrackingDiffs;
    this.isTrackingDiffs = false;
    try {
      this.batchItemChangeNotifications(change);
    } finally {
      this.isTrackingDiffs = before;
    }
  }

  /** Takes in what is stored. Not to be called within another change. */
  applyFromStorage(change: () => void): void {
    this.isFromStorage = true;
    try {
      this.batchItemChangeNotifications(change);
    } finally {
      this.isFromStorage = false;
    }
  }

  recordDiff(diff: DrawingItemDiff | undefined): void {
    if (diff) this.diffs.push(diff);
  }

  /** All that the user has changed since this was called last. */
  takeDiffs(): DrawingItemDiff[] {
    const taken = this.diffs;
    this.diffs = [];
    return taken;
  }

  private stamped(item: DrawingItem): DrawingItem {
    return this.isFromStorage ? item : { ...item, updatedAt: currentTimeMs() };
  }

  private put(item: DrawingItem, isInTree = false): void {
    this.items.set(item._id, item);
    if (!isInTree) this.tree.insert(this.entryOf(item));
    this.pending!.boxes.push(drawnBox(item));
    // A new stroke lies in front of all others: it must not sort ten thousand of them anew.
    const last = this.sorted?.at(-1);
    if (this.sorted && (!last || compareZOrder(last, item) < 0)) this.sorted = [...this.sorted, item];
    else this.sorted = undefined;
  }

  private entryOf(item: DrawingItem): TreeEntry {
    const { x, y, width, height } = drawnBox(item);
    const entry = { minX: x, minY: y, maxX: x + width, maxY: y + height, id: item._id };
    this.treeEntries.set(item._id, entry);
    return entry;
  }

  private dropFromTree(id: string): void {
    const entry = this.treeEntries.get(id);
    if (entry) this.tree.remove(entry);
    this.treeEntries.delete(id);
  }

  private note(kind: "added" | "updated" | "removed", id: string): void {
    const { added, updated, removed } = this.pending!;
    if (kind === "added") {
      if (removed.delete(id)) updated.add(id);
      else added.add(id);
    } else if (kind === "removed") {
      updated.delete(id);
      if (!added.delete(id)) removed.add(id);
    } else if (!added.has(id)) updated.add(id);
  }

  private tellListeners(): void {
    const { added, updated, removed, boxes } = this.pending!;
    this.pending = undefined;
    if (added.size + updated.size + removed.size === 0) return;
    this.changes.dispatchEvent({
      addedItemIds: added,
      updatedItemIds: updated,
      removedItemIds: removed,
      boxes,
      isFromStorage: this.isFromStorage,
    });
  }
}
