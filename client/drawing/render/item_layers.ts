import { EventHub } from "#client/runtime/signals/event_hub.ts";
import type { FrameScheduler, FrameTask } from "../canvas/frame_scheduler.ts";
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import {
  compareZOrder,
  type DrawingItem,
  isSeeThrough,
  isSquiggleItem,
  type SquiggleItem,
} from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround, DCClientPoint } from "../items/points.ts";
import type { DrawingCanvasStore, DrawingStoreChange } from "../store/canvas_store.ts";
import { markerBlending } from "./draw_stroke.ts";
import { ItemView } from "./item_view.ts";
import { StrokeTiles } from "./stroke_tiles.ts";
import { workspaceTransform } from "./workspace_transform.ts";

export interface ItemLayersOptions {
  store: DrawingCanvasStore;
  zoomModule: DrawingZoomModule;
  frameScheduler: FrameScheduler;
  knowledgeBaseId: string;
  isDark(): boolean;
}

const NO_CHANGE = { addedItemIds: new Set<string>(), updatedItemIds: new Set(), removedItemIds: new Set() };

/**
 * Ink and markers are strokes. Those of a run have one layer each, the markers in front: since what lies below them is seen
 * through, nobody sees whether ink was written before or after.
 */
type Kind = "ink" | "markers" | "others";

const kindOf = (item: DrawingItem): Kind =>
  isSquiggleItem(item) ? (isSeeThrough(item.strokeType) ? "markers" : "ink") : "others";

/** Strokes that lie one above the other without another item between them, or such other items. */
interface Layer {
  element: HTMLElement;
  kind: Kind;
  first: DrawingItem;
  /** Above these, the next layer begins. */
  last: DrawingItem;
  key: string;
  /** Strokes are found by their places instead. */
  items: readonly DrawingItem[];
  length: number;
  tiles?: StrokeTiles;
}

/** Around the view, in parts of its size: who scrolls a little meets elements that are there already. */
const AROUND_VIEW = 0.5;

/**
 * The items from the back to the front. Strokes are drawn into tiles and all others are elements, so runs of both take
 * turns. Only a change of the runs makes new layers; a stroke in front of all others joins the last one. Elements are there
 * for what lies in the view and around it, and for what is selected.
 */
export class ItemLayers {
  readonly element = document.createElement("div");
  /** Further items have got elements. */
  readonly shown = new EventHub("ItemLayers.shown");
  private shownArea?: Box;
  private layers: Layer[] = [];
  private readonly views = new Map<string, ItemView>();
  private readonly stopListening: () => void;
  private readonly arrivedBoxes: Box[] = [];
  private arrival?: FrameTask;
  private liftedIds: ReadonlySet<string> = new Set();
  private offIds: ReadonlySet<string> = new Set();

  constructor(private readonly options: ItemLayersOptions) {
    this.element.className = "pointer-events-none absolute inset-0";
    this.stopListening = options.store.subscribe((change) => this.follow(change));
    this.layOut();
  }

  dispose(): void {
    this.stopListening();
    this.options.frameScheduler.cancel(this.arrival);
    for (const { tiles } of this.layers) tiles?.dispose();
    for (const view of this.views.values()) view.dispose();
    this.element.remove();
  }

  place(): void {
    const { zoomModule } = this.options;
    const transform = workspaceTransform(zoomModule);
    for (const { tiles, element } of this.layers) {
      if (tiles) tiles.place();
      else element.style.transform = transform;
    }
    if (this.shownArea && !isWithin(zoomModule.getVisibleWorkspaceRect(), this.shownArea)) this.showItemsInView();
  }

  /** In another theme all ink has other colours. */
  redrawAll(): void {
    for (const layer of this.layers) {
      layer.tiles?.redrawAll();
      this.blend(layer);
    }
    for (const view of this.views.values()) view.redraw(this.options.isDark());
  }

  /** Nothing for a stroke, and for what lies far away. */
  viewOf(itemId: string): ItemView | undefined {
    return this.views.get(itemId);
  }

  /** A text is wider than what is written in it, and the next one may begin there. In a mind map one sees all of it. */
  seenPartOf(item: DrawingItem): DrawingItem {
    const view = this.viewOf(item._id);
    if (item.type !== "text" || !view || view.element.dataset.mindMapLevel) return item;
    const { zoomModule } = this.options;
    const words = document.createRange();
    words.selectNodeContents(view.text);
    // A picture among them is higher than their line.
    const parts = [words, ...view.text.querySelectorAll(".linear-editor-item")];
    const { x: left, y: top, width, height } = boxAround(parts.map((part) => part.getBoundingClientRect()))!;
    const { x, y } = zoomModule.clientToWorkspacePoint(new DCClientPoint(left, top));
    const { zoomLevel } = zoomModule;
    return { ...item, x, y, width: width / zoomLevel, height: height / zoomLevel, rotation: 0 };
  }

  /** Also for what lies far away, if it is selected. */
  showSelected(itemId: string): ItemView | undefined {
    if (!this.views.has(itemId)) this.showItemsInView();
    return this.views.get(itemId);
  }

  private showItemsInView(): void {
    const { store, zoomModule } = this.options;
    const { x, y, width, height } = zoomModule.getVisibleWorkspaceRect();
    const [aside, above] = [width * AROUND_VIEW, height * AROUND_VIEW];
    this.shownArea = { x: x - aside, y: y - above, width: width + 2 * aside, height: height + 2 * above };
    const wanted = new Set(store.queryRect(this.shownArea).map(({ _id }) => _id));
    for (const id of store.getSelectedItemIds()) wanted.add(id);
    const before = this.views.size;
    for (const layer of this.layers) if (!layer.tiles) this.showViews(layer, wanted);
    for (const [id, view] of this.views) {
      if (wanted.has(id)) continue;
      view.dispose();
      this.views.delete(id);
    }
    if (this.views.size > before) this.shown.dispatchEvent();
  }

  /** Covers and tapes whose cards are not asked for look grey. */
  showAsOff(ids: ReadonlySet<string>): void {
    const changed = [...new Set([...ids, ...this.offIds])].filter((id) => ids.has(id) !== this.offIds.has(id));
    if (changed.length === 0) return;
    this.offIds = ids;
    const boxes = changed.flatMap((id) => this.options.store.getItem(id) ?? []).map(drawnBox);
    for (const { tiles } of this.layers) tiles?.redraw(boxes);
    for (const [id, { element }] of this.views) element.classList.toggle("is-off", ids.has(id));
  }

  readonly isOff = ({ _id }: DrawingItem): boolean => this.offIds.has(_id);

  /** Leaves these strokes out until they are put down: somebody else shows them. */
  liftStrokes(items: readonly DrawingItem[]): void {
    this.liftedIds = new Set(items.map(({ _id }) => _id));
    const boxes = items.map(drawnBox);
    for (const { tiles } of this.layers) tiles?.redraw(boxes);
  }

  /** Resolves when they can be seen again, and their picture can go. */
  async putStrokesDown(): Promise<void> {
    const boxes = [...this.liftedIds].flatMap((id) => this.options.store.getItem(id) ?? []).map(drawnBox);
    this.liftedIds = new Set();
    for (const { tiles } of this.layers) tiles?.redraw(boxes);
    await Promise.all(this.layers.map(({ tiles }) => tiles?.whenDrawn()));
  }

  private follow(change: DrawingStoreChange): void {
    if (!change.isFromStorage) {
      this.show(change, change.boxes);
      return;
    }
    // A large canvas comes in a hundred parts, several in one frame.
    this.arrivedBoxes.push(...change.boxes);
    this.arrival ??= this.options.frameScheduler.write(() => {
      this.arrival = undefined;
      this.show(undefined, this.arrivedBoxes.splice(0));
    });
  }

  private show(change: DrawingStoreChange | undefined, boxes: readonly Box[]): void {
    const { store } = this.options;
    const { addedItemIds, updatedItemIds, removedItemIds } = change ?? NO_CHANGE;
    const added = [...addedItemIds].map((id) => store.getItem(id)!);
    const [stroke] = added;
    const isNewStrokeInFront =
      added.length === 1 &&
      updatedItemIds.size + removedItemIds.size === 0 &&
      isSquiggleItem(stroke!) &&
      store.getItemsSortedByZIndex().at(-1) === stroke;
    const layer = isNewStrokeInFront ? this.frontLayerFor(stroke) : undefined;
    if (isNewStrokeInFront && layer) {
      layer.last = stroke;
      layer.length++;
      layer.tiles!.drawInFront(stroke, drawnBox(stroke));
      return;
    }
    const lengths = new Map(this.layers.map((layer) => [layer, layer.length]));
    this.layOut();
    const areSameRuns = lengths.size === this.layers.length && this.layers.every((layer) => lengths.has(layer));
    for (const layer of this.layers) {
      // With a text that goes or comes, strokes far away from it change their layer.
      if (areSameRuns || layer.length === lengths.get(layer)) layer.tiles?.redraw(boxes);
      else layer.tiles?.redrawAll();
    }
  }

  /** Nothing where another item lies in front of all such strokes. */
  private frontLayerFor(stroke: SquiggleItem): Layer | undefined {
    const front = this.layers.slice(this.layers.findLastIndex(({ kind }) => kind === "others") + 1);
    return front.find(({ kind }) => kind === kindOf(stroke));
  }

  private layOut(): void {
    const runs: DrawingItem[][] = [];
    for (const item of this.options.store.getItemsSortedByZIndex()) {
      const run = runs.at(-1);
      if (run && isSquiggleItem(run[0]!) === isSquiggleItem(item)) run.push(item);
      else runs.push([item]);
    }
    const old = new Map(this.layers.map((layer) => [layer.key, layer]));
    this.layers = runs.flatMap((run, i) => {
      const kinds: readonly Kind[] = isSquiggleItem(run[0]!) ? ["ink", "markers"] : ["others"];
      return kinds.flatMap((kind) => {
        const items = run.filter((item) => kindOf(item) === kind);
        if (items.length === 0) return [];
        // By what lies below: the strokes themselves come and go all the time.
        const key = `${kind} above ${runs[i - 1]?.at(kind === "others" ? 0 : -1)?._id}`;
        const layer = old.get(key) ?? this.makeLayer(items, key, kind);
        old.delete(key);
        const shown = kind === "others" ? items : [];
        return Object.assign(layer, { first: items[0], last: items.at(-1), length: items.length, items: shown });
      });
    });
    for (const { tiles, element } of old.values()) {
      tiles?.dispose();
      element.remove();
    }
    const elements = this.layers.map(({ element }) => element);
    // Only when their order is another one: elements that are put in anew lose what is selected in them.
    if (elements.some((element, i) => this.element.children[i] !== element)) this.element.replaceChildren(...elements);
    this.showItemsInView();
    this.place();
  }

  private makeLayer(run: readonly DrawingItem[], key: string, kind: Kind): Layer {
    const layer: Layer = {
      element: document.createElement("div"),
      kind,
      first: run[0]!,
      last: run.at(-1)!,
      key,
      items: [],
      length: run.length,
    };
    if (kind === "others") {
      layer.element.className = "absolute left-0 top-0 origin-top-left";
      return layer;
    }
    const holds = (item: DrawingItem) =>
      kindOf(item) === kind &&
      !this.liftedIds.has(item._id) &&
      compareZOrder(layer.first, item) <= 0 &&
      compareZOrder(item, layer.last) <= 0;
    layer.tiles = new StrokeTiles({ ...this.options, holds, isOff: this.isOff });
    layer.element = layer.tiles.element;
    this.blend(layer);
    return layer;
  }

  /** With all that lies below them, the pages of a PDF too: within a tile, markers meet only each other. */
  private blend({ kind, element }: Layer): void {
    if (kind === "markers") element.style.mixBlendMode = markerBlending(this.options.isDark());
  }

  private showViews(layer: Layer, wanted: ReadonlySet<string>): void {
    const { knowledgeBaseId, isDark } = this.options;
    const elements: HTMLElement[] = [];
    for (const item of layer.items) {
      if (!wanted.has(item._id)) continue;
      let view = this.views.get(item._id);
      if (view) view.update(item, isDark());
      else {
        view = new ItemView(item, knowledgeBaseId, isDark());
        view.element.classList.toggle("is-off", this.offIds.has(item._id));
        this.views.set(item._id, view);
      }
      elements.push(view.element);
    }
    const { children } = layer.element;
    // Only when there are others: elements that are put in anew lose what is selected in them.
    if (elements.length === children.length && elements.every((element, i) => children[i] === element)) return;
    const kept = new Set<Element>(elements);
    for (const element of [...children]) if (!kept.has(element)) element.remove();
    for (const [i, element] of elements.entries()) {
      if (children[i] !== element) layer.element.insertBefore(element, children[i] ?? null);
    }
  }
}

const isWithin = (inner: Box, outer: Box): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;
