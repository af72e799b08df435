/*
 * Reads mind maps out of ordinary canvas items, as trees in which arrows join a node to its
 * parent, and keeps that reading cached until the store changes. A change that touches a map drops
 * the cache and queues a frame task, which marks levels on the elements, measures the words,
 * places the nodes and attaches the edges again, in that order, since a level's look can change
 * the size of its words. Commands and drops write to the store as undoable steps, while the layout
 * writes without diff tracking. The drawing mode at the end turns a press into a new map.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { FrameTask } from "../canvas/frame_scheduler.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import { reattachedArrow } from "../items/attached_arrows.ts";
import { BRANCH_COLOUR, getColorToUse } from "../items/colours.ts";
import type { ArrowItem, DrawingItem, TextItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import {
  attachmentFor,
  descendantsOf,
  layOutMindMap,
  levelOf,
  type MindMapNode,
  mindMapNodes,
  neighbourOf,
  type Side,
  sideOf,
  type Way,
} from "../items/mind_map.ts";
import type { Point } from "../items/points.ts";
import { arrowPath } from "../items/shape_paths.ts";
import type { ItemLayers } from "../render/item_layers.ts";
import type { DrawingStoreChange } from "../store/canvas_store.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";
import type { DrawingSelectionMode } from "./select_tool.ts";

interface MindMapsOptions extends ToolContext {
  layers: ItemLayers;
  editText(item: DrawingItem): boolean;
  /**
   * While this answers true, the queued layout marks levels but moves nothing.
   */
  isPointerDown(): boolean;
}

export type Relation = "child" | "sibling_before" | "sibling_after";

const ROOT_FONT_SIZE = 20;
const NODE_FONT_SIZE = 15;
/**
 * Holds only until `measure` finds the element of the node and takes the size of its words.
 */
const FIRST_SIZE = { width: 60, height: 34 };
const EDGE_THICKNESS = 3;

/** Keeps the mind maps of a canvas tidy while they grow, and joins and parts their branches. */
export class MindMaps {
  /**
   * Undefined means out of date: `nodeOf`, `isEdge` and `markLevels` build it again when they need
   * it. A node taken from here is a snapshot, so read it anew after a change to the store.
   */
  private nodes?: Map<string, MindMapNode>;
  private frame?: FrameTask;
  /**
   * Set while the layout writes its own results. `follow` then still drops the cached nodes but
   * queues no further layout, which would otherwise lead to the next one without end.
   */
  private isApplyingLayout = false;
  /** What has the look of a node now. */
  private marked = new Set<string>();
  /** Texts that are as high as they were before they got another look. */
  private readonly toMeasure = new Set<string>();
  private readonly stopListening: () => void;
  /** The node that is being dragged, and where it would go. */
  readonly attachment = new ReactiveVar<{ parentId: string; side: Side } | undefined>(undefined);

  constructor(private readonly options: MindMapsOptions) {
    this.stopListening = options.store.subscribe((change) => this.follow(change));
    // Elements that have just been shown carry no level yet.
    options.layers.shown.addListener(() => this.markLevels());
    // This first pass only marks levels, so that the nodes stay at their stored places.
    this.queueLayout(false);
  }

  dispose(): void {
    this.stopListening();
  }

  nodeOf(itemId: string): MindMapNode | undefined {
    this.nodes ??= mindMapNodes(this.options.store.getItemsArray());
    return this.nodes.get(itemId);
  }

  /** All that hangs on these nodes. */
  followersOf(ids: ReadonlySet<string>): string[] {
    // Ids that belong to no node, such as those of edges, drop out here. If a node is given
    // together with its ancestor, the answer can repeat ids and contain given ones.
    const nodes = [...ids].flatMap((id) => this.nodeOf(id) ?? []);
    return nodes.flatMap((node) => descendantsOf(node).flatMap(({ item, edge }) => [item._id, edge!._id]));
  }

  /** A root with three children on its right, ready for the first word. */
  begin({ x, y }: Point): void {
    const { store, undoRedo, editText } = this.options;
    undoRedo.closeStep();
    // Centres the root on the point: a press at (300, 200) gives x 240 and y 174, and with 120 by
    // 52 the root reaches to 360 and 226.
    const root = this.makeNode({ x: x - 60, y: y - 26 }, ROOT_FONT_SIZE, { width: 120, height: 52 });
    store.addItem(root);
    for (let i = 0; i < 3; i++) this.addChild(root, "right", i);
    undoRedo.closeStep();
    // Runs at once instead of in the queued frame, so that the nodes have their places before the
    // caret goes in. The root is then read from the store again, because the layout may have
    // changed it.
    this.layOut();
    editText(store.getItem(root._id)!);
  }

  createMindmapNode(anchorId: string, relation: Relation, side?: Side): void {
    const { store, undoRedo, editText } = this.options;
    const anchor = this.nodeOf(anchorId);
    if (!anchor) return;
    undoRedo.closeStep();
    // A sibling hangs on the parent of the anchor. A root has none, so asking for its sibling
    // creates nothing.
    const parent = relation === "child" ? anchor : anchor.parent;
    if (!parent) return;
    // Without a given side, a new child joins the side of the first child there is, and a sibling
    // stays on the side of its anchor.
    const ownSide = side ?? sideOf(relation === "child" && anchor.children[0] ? anchor.children[0] : anchor);
    const { y, height } = anchor.item;
    const bottom = Math.max(y, ...parent.children.map(({ item }) => item.y + item.height));
    // Only a rough place that puts the node in order before the layout. With an anchor at y 100
    // and 34 high, a sibling before it starts at 99 and one after it at 135; a child starts where
    // the lowest child ends.
    const place = relation === "child" ? bottom : relation === "sibling_before" ? y - 1 : y + height + 1;
    const created = this.addChild(parent.item, ownSide, parent.children.length, place);
    undoRedo.closeStep();
    this.layOut();
    editText(store.getItem(created._id)!);
  }

  isEdge(itemId: string): boolean {
    this.nodes ??= mindMapNodes(this.options.store.getItemsArray());
    return [...this.nodes.values()].some(({ edge }) => edge?._id === itemId);
  }

  /** With one node selected: Tab makes a child, Enter a sibling, and the arrows lead to its neighbours. */
  onKeyDown(event: KeyboardEvent): boolean {
    const { store, zoomModule } = this.options;
    const [id, ...others] = store.getSelectedItemIds();
    // Two selected items, or one outside a map, leave the keys to others: false means that the key
    // was not used.
    const node = id && others.length === 0 ? this.nodeOf(id) : undefined;
    if (!node) return false;
    const { key, shiftKey } = event;
    if (Object.hasOwn(ways, key) && !(event.ctrlKey || event.metaKey || event.altKey || shiftKey)) {
      const next = neighbourOf(node, ways[key]!);
      if (next) {
        store.selectItems([next.item._id]);
        zoomModule.adjustViewportToContainWorkspaceRect(next.item);
      }
      // One that hangs on another stays where it belongs.
      return next !== undefined || node.parent !== undefined;
    }
    if (key !== "Tab" && key !== "Enter") return false;
    // A root has no siblings, so Enter makes a child there as Tab does.
    const isForChild = key === "Tab" || !node.parent;
    // Sorted in a copy, since sorting the children themselves would reorder the cached tree.
    const siblings = [...(node.parent?.children ?? [])].sort((a, b) => a.item.y - b.item.y);
    // Where an empty node may be filled before a new one is made: any child for Tab, only siblings
    // further down for Enter. Shift+Enter looks nowhere and so creates a node each time.
    const following = isForChild ? node.children : shiftKey ? [] : siblings.slice(siblings.indexOf(node) + 1);
    // A new map has nodes that wait for their words.
    const empty = following.find(({ item }) => item.type === "mindmap" && item.text.length === 0);
    if (empty) this.options.editText(empty.item);
    else this.createMindmapNode(node.item._id, isForChild ? "child" : shiftKey ? "sibling_before" : "sibling_after");
    return true;
  }

  /** While a node is dragged: shows what it would hang on. */
  previewDrop(ids: ReadonlySet<string>): void {
    const { inkOverlay, isDark } = this.options;
    const target = this.attachmentOf(ids);
    this.attachment.set(target && { parentId: target.parent.item._id, side: target.side });
    if (!target) {
      inkOverlay.clear();
      return;
    }
    const { dragged } = target;
    // This arrow never reaches the store. It takes the look of the edge that the node has now, so
    // the preview matches what `drop` would add.
    const arrow = this.edgeBetween(target.parent.item, dragged.item, target.side, dragged.edge);
    inkOverlay.draw(drawnBox(arrow), (context) => {
      context.globalAlpha = 0.7;
      context.lineWidth = arrow.thickness;
      context.strokeStyle = getColorToUse(arrow.color, isDark());
      context.stroke(new Path2D(arrowPath(arrow).line));
    });
  }

  /** Hangs a dropped node on what is near, or takes it off its branch. */
  drop(ids: ReadonlySet<string>): void {
    const { store, inkOverlay } = this.options;
    inkOverlay.clear();
    this.attachment.set(undefined);
    const dragged = this.draggedNode(ids);
    if (!dragged) return;
    const target = this.attachmentOf(ids);
    const { edge, parent } = dragged;
    // The nodes were made anew meanwhile.
    if (parent?.item._id !== target?.parent.item._id) {
      if (edge) store.removeItem(edge._id);
      if (target) store.addItem(this.edgeBetween(target.parent.item, dragged.item, target.side, edge));
    }
    // Needed even if the parent is the same, because the drag has moved the node away from its
    // place in the layout.
    this.queueLayout(true);
  }

  private draggedNode(ids: ReadonlySet<string>): MindMapNode | undefined {
    const nodes = [...ids].flatMap((id) => this.nodeOf(id) ?? []);
    // Only a single item outside the maps is looked up here; otherwise the list is empty and
    // `item` undefined. Such an item then passes for a node without edge or children.
    const [item] = ids.size === 1 && nodes.length === 0 ? [...ids].map((id) => this.options.store.getItem(id)) : [];
    if (item && canJoin(item)) return { item, children: [] };
    // Leaves the tops of what is dragged. A node dragged with its whole branch counts as one, but
    // two separate branches leave two tops and hang on nothing.
    const roots = nodes.filter(({ parent }) => !parent || !ids.has(parent.item._id));
    return roots.length === 1 ? roots[0] : undefined;
  }

  private attachmentOf(ids: ReadonlySet<string>) {
    // The tree is read again so that distances are taken from where the items are now.
    // `draggedNode` fills it through `nodeOf`, and if no ids are given there is no dragged node
    // and the `nodes!` below is not reached.
    this.nodes = undefined;
    const dragged = this.draggedNode(ids);
    const target = dragged && attachmentFor(dragged, this.nodes!.values());
    return target && { ...target, dragged };
  }

  private follow({ addedItemIds, updatedItemIds, removedItemIds, isFromStorage }: DrawingStoreChange): void {
    const { store } = this.options;
    const isOfMap = (id: string) => {
      const type = store.getItem(id)?.type;
      // Texts, shapes and images that hang on a map have types of their own and are known only
      // from the cached nodes.
      return type === "mindmap" || type === "arrow" || this.nodes?.has(id);
    };
    const ids = [...addedItemIds, ...updatedItemIds, ...removedItemIds];
    // A removed item can no longer be asked for its type, so every removal counts as one that may
    // touch a map.
    if (removedItemIds.size === 0 && !ids.some(isOfMap)) return;
    this.nodes = undefined;
    // Two windows that measure a text differently would answer each other for ever.
    if (!this.isApplyingLayout) this.queueLayout(!isFromStorage);
  }

  private queueLayout(movesNodes: boolean): void {
    // One task waits at a time, and the latest call decides whether it moves nodes.
    this.options.frameScheduler.cancel(this.frame);
    this.frame = this.options.frameScheduler.write(() => {
      this.frame = undefined;
      if (movesNodes && !this.options.isPointerDown()) {
        this.layOut();
        return;
      }
      this.markLevels();
      // It would take back a node that is dragged, and push others below the eraser.
      if (movesNodes) this.queueLayout(true);
    });
  }

  private layOut(): void {
    const { store } = this.options;
    this.nodes = undefined;
    this.markLevels();
    this.measure();
    // Read again after measuring, so that the layout works with the new sizes.
    this.nodes = mindMapNodes(store.getItemsArray());
    // A node without parent and children has nothing to be arranged with and stays where it was
    // put.
    const roots = [...this.nodes!.values()].filter(({ parent, children }) => !parent && children.length > 0);
    const moves = roots.flatMap((root) => [...layOutMindMap(root)]).map(([_id, place]) => ({ _id, ...place }));
    this.isApplyingLayout = true;
    try {
      store.withoutDiffTracking(() => {
        store.updateItems(moves);
        for (const { edge, item, parent } of this.nodes!.values()) {
          if (!edge || !parent) continue;
          // The places come from the store, as the items in the tree still have those from before
          // the move. A child at x 40 under a parent at 200 is on the left: its edge leaves the
          // parent's left and meets the child's right.
          const side = store.getItem(item._id)!.x < store.getItem(parent.item._id)!.x ? "left" : "right";
          const edges = { snapTailEdge: side, snapHeadEdge: side === "left" ? "right" : "left" };
          const attached = { ...edge, ...edges } as ArrowItem;
          store.replaceItem(edge._id, reattachedArrow(attached, (id) => store.getItem(id)) ?? attached);
        }
      });
    } finally {
      // Reset even after an error, or later changes would queue no layout any more.
      this.isApplyingLayout = false;
    }
  }

  /** A node is as large as its words, around the middle that it had. */
  private measure(): void {
    const { store, layers } = this.options;
    // All sizes are read before anything is written. Reading an offset size makes the browser
    // apply the level marks just set, so the numbers fit the new look.
    const sizes = [...this.nodes!.values()].flatMap(({ item }) => {
      const text = layers.viewOf(item._id)?.text;
      // An element that is missing or not displayed has no width to read, and the stored size
      // stays. Joined texts, shapes and images are not resized to their words here.
      if (item.type !== "mindmap" || !text?.offsetWidth) return [];
      const { offsetWidth: width, offsetHeight: height } = text;
      if (width === item.width && height === item.height) return [];
      // A node at x 100 that grows from 60 to 100 wide moves to x 80, so its middle stays at 130.
      const { x, y } = { x: item.x + (item.width - width) / 2, y: item.y + (item.height - height) / 2 };
      return { _id: item._id, x, y, width, height };
    });
    // A plain text keeps its width and its top; only the height follows the words.
    const heights = [...this.toMeasure].flatMap((_id) => {
      const height = store.getItem(_id)?.type === "text" && layers.viewOf(_id)?.text.offsetHeight;
      return height ? [{ _id, height }] : [];
    });
    this.toMeasure.clear();
    this.isApplyingLayout = true;
    store.withoutDiffTracking(() => store.updateItems([...sizes, ...heights]));
    this.isApplyingLayout = false;
  }

  /** The eye finds the levels by their grounds, which no item stores. */
  private markLevels(): void {
    this.nodes ??= mindMapNodes(this.options.store.getItemsArray());
    // Includes what was marked before, so that an item which has left its map loses its mark.
    for (const id of new Set([...this.marked, ...this.nodes.keys()])) {
      const dataset = this.options.layers.viewOf(id)?.element.dataset;
      const node = this.nodes.get(id);
      // Levels beyond 2 share one look: a node on level 5 is marked "2".
      const level = node && String(Math.min(2, levelOf(node)));
      if (!dataset || dataset.mindMapLevel === level) continue;
      if (level) dataset.mindMapLevel = level;
      else delete dataset.mindMapLevel;
      this.toMeasure.add(id);
    }
    this.marked = new Set(this.nodes.keys());
  }

  private addChild(parent: DrawingItem, side: Side, index: number, y = parent.y + parent.height + index): TextItem {
    const { store } = this.options;
    // Leaves a gap of 64 on either side. Beside a parent at x 240 that is 120 wide, a right child
    // starts at 424, and a left one, 60 wide, at 116.
    const x = side === "right" ? parent.x + parent.width + 64 : parent.x - 64 - FIRST_SIZE.width;
    const node = this.makeNode({ x, y }, NODE_FONT_SIZE, FIRST_SIZE);
    store.addItems([node, this.edgeBetween(parent, node, side)]);
    this.nodes = undefined;
    return node;
  }

  private makeNode({ x, y }: Point, fontSize: number, size: { width: number; height: number }): TextItem {
    return {
      _id: generateId(),
      type: "mindmap",
      createdAt: currentTimeMs(),
      x: Math.round(x),
      y: Math.round(y),
      ...size,
      rotation: 0,
      opacity: 1,
      text: [],
      fontSize,
      zIndex: this.options.store.getZIndexForNewItem() + 1,
    };
  }

  /** Looks like the line before it, where the child had one. */
  private edgeBetween(parent: DrawingItem, child: DrawingItem, side: Side, before?: ArrowItem): ArrowItem {
    // The defaults step in only for undefined, so a colour or opacity of 0 is kept.
    const { color = BRANCH_COLOUR, opacity = 1, shape = "curve", thickness = EDGE_THICKNESS } = before ?? {};
    const arrow: ArrowItem = {
      _id: generateId(),
      type: "arrow",
      createdAt: currentTimeMs(),
      x: parent.x,
      y: parent.y,
      width: 1,
      height: thickness,
      rotation: 0,
      opacity,
      color,
      thickness,
      arrowType: "line",
      shape,
      snapTailOntoItemId: parent._id,
      snapTailEdge: side,
      snapHeadOntoItemId: child._id,
      snapHeadEdge: side === "right" ? "left" : "right",
      // Below the words that it joins.
      zIndex: (parent.zIndex ?? 0) - 0.5,
    };
    // The lookup answers from the two items given, because `addChild` asks for the edge before the
    // new node is in the store. The place and size above remain only if no attached arrow comes
    // back.
    return reattachedArrow(arrow, (id) => (id === parent._id ? parent : child)) ?? arrow;
  }
}

const ways: Record<string, Way> = { ArrowLeft: "left", ArrowRight: "right", ArrowUp: "above", ArrowDown: "below" };

/** What lies beside a map can be hung on it. */
const canJoin = ({ type, occlusionCard }: DrawingItem): boolean =>
  !occlusionCard && (type === "text" || type === "shape" || type === "image");

/** A press on the background begins a map there. Texts and nodes can be taken while the tool is in the hand. */
export class DrawingMindMapMode implements DrawingCanvasMode {
  private pressed?: Point;
  private isSelecting = false;

  constructor(
    private readonly mindMaps: MindMaps,
    private readonly selectionMode: DrawingSelectionMode,
    private readonly toWorkspace: (event: { clientX: number; clientY: number }) => Point,
    private readonly onPlaced: () => void,
  ) {}

  getCursor(): string {
    return "crosshair";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    const point = this.toWorkspace(event);
    const words = this.selectionMode.getWordsAtPoint(point);
    // Words in any other item, such as a shape, do not count, and a map begins over them.
    this.isSelecting = words?.type === "text" || words?.type === "mindmap";
    if (this.isSelecting) this.selectionMode.onPointerDown(event, words);
    else this.pressed = point;
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    // A drag on the background is ignored: the map begins where the press was, wherever the
    // release is.
    if (this.isSelecting) this.selectionMode.onPointerMove(event);
  }

  onPointerUp(event: DrawingCanvasPointerEvent): void {
    if (this.isSelecting) {
      this.isSelecting = false;
      this.selectionMode.onPointerUp(event);
      return;
    }
    const { pressed } = this;
    // Cleared before `onPlaced`, so that a change of mode from there finds no press to cancel.
    // `begin` comes last, as it ends by placing the caret.
    this.pressed = undefined;
    if (!pressed) return;
    this.onPlaced();
    this.mindMaps.begin(pressed);
  }

  onPointerCancel(): void {
    if (this.isSelecting) this.selectionMode.onPointerCancel();
    this.isSelecting = false;
    this.pressed = undefined;
  }

  onModeExit(): void {
    this.onPointerCancel();
  }
}
