/*
 * Turns pointer events into one gesture at a time: a press, a selection band, a lasso, the drag of
 * a spot, or a transform that moves, sizes or turns the selection. A pointer down picks the
 * gesture, moves advance it through `drag`, and `endGesture` takes it away on release or cancel. A
 * transform keeps the items as they were and works out each new state from these, so steps don't
 * add up. Strokes are shown lifted meanwhile and reach the store at the end, while other items are
 * replaced on each move. Diffs are recorded once, in `settle`, between two calls of `closeStep`,
 * which makes the whole movement one undo step.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { EdgeScroll } from "../canvas/edge_scroll.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { FrameSides, Spot } from "../canvas/selection_view.ts";
import { type ArrowHandle, arrowHandles } from "../items/arrow_handles.ts";
import { reattachedArrow } from "../items/attached_arrows.ts";
import { getColorToUse } from "../items/colours.ts";
import { type ArrowItem, compareZOrder, type DrawingItem, hasWords, isSquiggleItem } from "../items/drawing_item.ts";
import { isPointOn, touchesBox } from "../items/hit_testing.ts";
import { drawnBox } from "../items/item_box.ts";
import {
  type Box,
  boxAround,
  boxAroundPoints,
  DCClientPoint,
  DCWorkspaceFrameRect,
  doBoxesMeet,
  type Point,
} from "../items/points.ts";
import type { Edge } from "../items/shape_paths.ts";
import type { ItemLayers } from "../render/item_layers.ts";
import { LiftedStrokes } from "../render/lifted_strokes.ts";
import { diffItems } from "../store/item_diffs.ts";
import { areasHeldBy, coversOn, isWithin, withItemsInGroups } from "../store/item_operations.ts";
import { ArrowDrag, type SpotDrag } from "./arrow_editing.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";
import type { Connectors } from "./connectors.ts";
import { isInLasso, isTakenInBulk } from "./selection_filters.ts";
import { snapResized } from "./snapped_resizing.ts";
import { snapBox } from "./snapping.ts";
import { type BoxHandle, movedItem, resizedItem, turnedItem } from "./transforms.ts";

export interface SelectionOptions extends ToolContext {
  layers: ItemLayers;
  /** Puts the caret into an item: where the pointer is, or with all of its text selected. Answers whether it takes text. */
  editText(item: DrawingItem, at?: DCClientPoint): boolean;
  /** Items that follow one of these, such as the branches of a mind map. */
  followersOf?(ids: ReadonlySet<string>): readonly string[];
  /**
   * Called on each move of a drag, not while sizing or turning. The ids are those selected,
   * without followers or members of groups that move along.
   */
  onDragged?(ids: ReadonlySet<string>): void;
  /** Nothing after a cancelled drag. */
  onDropped?(ids: ReadonlySet<string>): void;
  connectors: Connectors;
}

/**
 * In client pixels, whatever the zoom. Below this distance a press stays a click.
 */
const DRAG_FROM = 4;
/**
 * Screen pixels, divided by the zoom before use: at zoom 2 a box snaps from 4 workspace units
 * away.
 */
const SNAP_PIXELS = 8;
const REACH_PIXELS = 6;
const WORDS_REACH_PIXELS = 12;
/**
 * The longer side of a band must be more than this on the screen before it selects, so a shaky
 * click on the background takes nothing.
 */
const LEAST_BAND_PIXELS = 10;
/**
 * 15 degrees, the step of a turn while shift is held.
 */
const TURN_STEP = Math.PI / 12;
const DOUBLE_CLICK_MS = 500;

/** One movement of the selection. All of it goes back in one step. */
interface Transform {
  /**
   * Starts as the frame of the selection and is replaced on each move. `finish` places the strokes
   * by the last one.
   */
  frame: DCWorkspaceFrameRect;
  /** As they were, with all that moves along. */
  before: ReadonlyMap<string, DrawingItem>;
  /**
   * Arrows that don't move themselves but have an end on something that does. They are in `before`
   * too, so that a cancel and the recorded diffs include them.
   */
  arrows: readonly ArrowItem[];
  /**
   * Boxes to snap to, collected once when the movement begins.
   */
  others: readonly Box[];
  lifted?: LiftedStrokes;
  /**
   * Set for moving alone. It decides which items come along and whether `onDragged` and
   * `onDropped` are called.
   */
  isDrag?: boolean;
  /** The item as it lies in the frame of now. */
  apply(item: DrawingItem, frame: DCWorkspaceFrameRect): DrawingItem;
  /**
   * May snap and show guides. It measures from the frame at the start, so calling it again for the
   * same point adds nothing.
   */
  frameAt(point: Point, event: DrawingCanvasPointerEvent): DCWorkspaceFrameRect;
}

/**
 * What `dragging`, `resizing` and `turning` supply; `begin` adds the state shared by all three.
 */
type TransformKind = Pick<Transform, "apply" | "frameAt" | "isDrag">;

type Gesture =
  | {
      kind: "press";
      /**
       * In client coordinates, since the distance that makes a drag is measured on the screen.
       */
      start: DCClientPoint;
      /**
       * Left out for a press on an empty place within the frame: a drag from there moves the
       * selection, and a click changes nothing.
       */
      item?: DrawingItem;
      isSecond: boolean;
      /**
       * Taken before the press changes the selection. Otherwise the click that selects an item
       * would open its text as well.
       */
      wasSelectedAlone: boolean;
      leavesCovers: boolean;
    }
  | { kind: "band"; start: Point; kept: readonly string[] }
  | { kind: "lasso"; points: Point[]; kept: readonly string[] }
  | { kind: "spot"; drag: SpotDrag }
  | { kind: "transform"; transform: Transform };

/** Selects, moves, sizes and turns what is on the canvas. */
export class DrawingSelectionMode implements DrawingCanvasMode {
  /** While something is moved, menus stay out of the way. */
  readonly isBusy = new ReactiveVar<boolean>(false, Object.is, "isSelectionBusy");
  private gesture?: Gesture;
  /**
   * With negative infinity the time since the last press is infinite, so the first press can't
   * count as a second one.
   */
  private lastPress = { time: Number.NEGATIVE_INFINITY, point: new DCClientPoint(0, 0) };

  private readonly edgeScroll: EdgeScroll;
  private readonly stopListening: readonly (() => void)[];

  constructor(private readonly options: SelectionOptions) {
    // Scrolling at the edge goes on through `drag`, so the gesture keeps up while the canvas
    // slides below the pointer.
    this.edgeScroll = new EdgeScroll({ ...options, onScrolled: (event) => this.drag(event) });
    // A transform changes the store on each move and draws its own frame, so store changes don't
    // redraw the selection then. `settle` does that at the end.
    this.stopListening = [
      options.store.selectionChanges.addListener(() => this.showSelection()),
      options.store.subscribe(() => this.gesture?.kind !== "transform" && this.showSelection()),
    ];
  }

  dispose(): void {
    for (const stop of this.stopListening) stop();
  }

  getCursor(): string {
    return "default";
  }

  /** `item`: what another tool means by the press; null is the background. */
  onPointerDown(event: DrawingCanvasPointerEvent, item = this.getItemAtPoint(this.toWorkspace(event)) ?? null): void {
    const { store, view } = this.options;
    this.onHoverEnd();
    const start = DCClientPoint.fromEvent(event);
    // Handles come first, then spots, then items: the controls lie over the content and would be
    // out of reach the other way round.
    const handle = view.handleAt(start);
    if (handle) {
      this.begin(handle === "turn" ? this.turning(event) : this.resizing(handle));
      return;
    }
    const drag = this.spotDragAt(start);
    if (drag) {
      this.gesture = { kind: "spot", drag };
      // A transform sets this in `begin`, but the drag of a spot doesn't pass through there.
      this.isBusy.set(true);
      return;
    }
    // Asked once per press, because asking also records the press. Presses on handles and spots
    // have returned by now and don't count towards a double click.
    const isSecond = this.isSecondPress(start);
    // The state before this press. The lines below change the selection in the store but go on
    // comparing with this list.
    const selected = store.getSelectedItemIds();
    const wasSelectedAlone = selected.length === 1 && selected[0] === item?._id;
    const isInFrame = this.frameOfSelection()?.containsPoint(this.toWorkspace(event));
    // Covers have a menu of their own, which is for them alone.
    const isOtherThanCovers = !item?.occlusionCard && this.getSelectedItems().some((each) => each.occlusionCard);
    // With covers selected, shift doesn't add another kind of item, and no gesture starts.
    if (event.shiftKey && item && isOtherThanCovers) return;
    if (event.shiftKey && item) {
      // Shift adds the item or takes it out. The press goes on after that, so a drag moves what is
      // selected then.
      const isSelected = selected.includes(item._id);
      store.selectItems(isSelected ? selected.filter((id) => id !== item._id) : [...selected, item._id]);
    } else if (item && !selected.includes(item._id)) store.selectItems([item._id]);
    else if (!item && !(isInFrame && selected.length > 0)) {
      // Without shift the old selection goes at once. With shift it is kept apart, so that the
      // band or lasso can add to it afresh.
      const kept = event.shiftKey ? selected : [];
      store.selectItems(kept);
      const from = this.toWorkspace(event);
      const isLasso = this.settings.shape === "lasso";
      this.gesture = isLasso ? { kind: "lasso", points: [from], kept } : { kind: "band", start: from, kept };
      return;
    }
    // True when an item that isn't a cover and wasn't selected is pressed while covers are. It has
    // just been selected so that a drag can move it; a plain click clears the selection again.
    const leavesCovers = item !== null && isOtherThanCovers && !selected.includes(item._id);
    this.gesture = { kind: "press", start, item: item ?? undefined, isSecond, wasSelectedAlone, leavesCovers };
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    this.drag(event);
    // Read after `drag`, which may just have turned the press into a transform. A press that is
    // still a click doesn't scroll the canvas.
    if (this.gesture && this.gesture.kind !== "press") this.edgeScroll.follow(event);
  }

  onHover(event: DrawingCanvasPointerEvent): void {
    const { store, view } = this.options;
    const item = this.isOnHandle(event) ? undefined : this.getItemAtPoint(this.toWorkspace(event));
    // Items already selected have their frame, so they aren't marked again, and arrows aren't
    // marked at all.
    const isNew = item && item.type !== "arrow" && !store.getSelectedItemIds().includes(item._id);
    view.showTargets(isNew ? [DCWorkspaceFrameRect.fromDrawingItem(item)] : [], "drawing-hovered");
  }

  onHoverEnd(): void {
    this.options.view.showTargets([]);
  }

  private drag(event: DrawingCanvasPointerEvent): void {
    const { gesture } = this;
    if (gesture?.kind === "press") {
      if (gesture.start.distanceToOther(DCClientPoint.fromEvent(event)) < DRAG_FROM) return;
      // Measured from where the press began, not from where it became a drag. The first pixels
      // count, and the item stays under the pointer.
      this.begin(this.dragging(gesture.start));
      // `begin` leaves the press in place when there is no frame, for instance after shift has
      // taken out the last item. Calling `drag` again without this check would never end.
      if (this.gesture?.kind !== "press") this.drag(event);
    } else if (gesture?.kind === "band") this.drawBand(gesture, this.toWorkspace(event));
    else if (gesture?.kind === "lasso") this.drawLasso(gesture, event);
    else if (gesture?.kind === "spot") gesture.drag.moveTo(this.toWorkspace(event), event);
    else if (gesture?.kind === "transform") this.follow(gesture.transform, event);
  }

  onPointerUp(event: DrawingCanvasPointerEvent): void {
    // The gesture is gone before its result is handled. A band needs nothing more here, since it
    // has selected on each move.
    const gesture = this.endGesture();
    if (gesture?.kind === "transform") this.finish(gesture.transform);
    else if (gesture?.kind === "lasso") this.takeLasso(gesture);
    else if (gesture?.kind === "spot") {
      this.isBusy.set(false);
      gesture.drag.finish(event);
    } else if (gesture?.kind === "press" && gesture.item && !event.shiftKey) {
      const { item, isSecond, leavesCovers, wasSelectedAlone } = gesture;
      // The first click selects, the next one writes. Beside covers it only leaves these, and a drag moves what it begins on.
      if (leavesCovers) this.options.store.selectItems([]);
      else if (isSecond) this.options.editText(item);
      else if ((item.type === "group" || hasWords(item)) && wasSelectedAlone)
        this.options.editText(item, DCClientPoint.fromEvent(event));
    }
  }

  /** Nothing has been moved. */
  onPointerCancel(): void {
    const gesture = this.endGesture();
    if (gesture?.kind === "spot") {
      this.isBusy.set(false);
      gesture.drag.cancel();
    }
    if (gesture?.kind !== "transform") return;
    const { before } = gesture.transform;
    // Puts the kept items back without recording it, so the undone movement leaves no diff of its
    // own.
    this.options.store.withoutDiffTracking(() => {
      for (const item of before.values()) this.options.store.replaceItem(item._id, item);
    });
    // The empty list tells `onDropped` that nothing was dropped. The rest of the clean-up is the
    // same as after a finished movement.
    this.settle(gesture.transform, []);
  }

  /**
   * Clears what is common to all gestures and hands the old one back, so that the caller can
   * finish or undo it. Answers undefined when none is under way.
   */
  private endGesture(): Gesture | undefined {
    const { gesture } = this;
    this.gesture = undefined;
    this.edgeScroll.stop();
    this.options.view.showBand(undefined);
    if (gesture?.kind === "lasso") this.options.inkOverlay.clear();
    return gesture;
  }

  onModeExit(): void {
    this.onHoverEnd();
    // Comes before the selection is cleared: a movement under way is undone first, and the frame
    // that `settle` shows again then goes with the selection.
    this.onPointerCancel();
    this.options.store.selectItems([]);
  }

  isOnHandle(event: { clientX: number; clientY: number }): boolean {
    const { view } = this.options;
    const point = DCClientPoint.fromEvent(event);
    return view.handleAt(point) !== undefined || view.spotAt(point) !== undefined;
  }

  private spotDragAt(point: DCClientPoint): SpotDrag | undefined {
    // Spots are shown for a single selected item, so the first one is the one they belong to.
    const [item] = this.getSelectedItems();
    const spot = item && this.options.view.spotAt(point);
    if (!spot) return undefined;
    // The name of a spot depends on its owner: `spotsOfArrow` gives handles of an arrow, the
    // connectors give edges. Both casts rest on that.
    return item.type === "arrow"
      ? new ArrowDrag(this.options, item, spot.name as ArrowHandle)
      : this.options.connectors.startAt(item, spot.name as Edge, point);
  }

  getItemAtPoint(point: Point): DrawingItem | undefined {
    const items = this.itemsAround(point);
    // Hits within reach, topmost first. `seen` is the first of them whose visible part is near the
    // point too.
    const there = items.filter((item) => isPointOn(item, point, this.reach));
    const seen = there.find((item) => this.isNearWords(item, point, REACH_PIXELS));
    // Nothing but other words comes before the empty part of a text: whoever pulls a label there means it, and not what lies below.
    const areWords = seen?.type === "text" || seen?.type === "mindmap";
    // Say the empty margin of text A covers the letters of text B: B is taken. If a shape lies
    // below instead, `seen` is no text, and A is taken as the topmost.
    return (
      (areWords ? seen : there[0]) ??
      // An empty shape can be taken inside too, where nothing else lies.
      items.find((item) => item.type === "shape" && DCWorkspaceFrameRect.fromDrawingItem(item).containsPoint(point))
    );
  }

  /** The topmost words there, whatever else lies over them. */
  getWordsAtPoint(point: Point): DrawingItem | undefined {
    // The point may be up to 12 pixels from the visible words, twice as far as for a press, but
    // still within 6 of the item itself.
    const isThere = (item: DrawingItem) =>
      isPointOn(item, point, this.reach) && this.isNearWords(item, point, WORDS_REACH_PIXELS);
    return this.itemsAround(point).find((item) => hasWords(item) && isThere(item));
  }

  private isNearWords(item: DrawingItem, point: Point, pixels: number): boolean {
    const { layers, zoomModule } = this.options;
    return isPointOn(layers.seenPartOf(item), point, pixels / zoomModule.zoomLevel);
  }

  private get reach(): number {
    // In workspace units, so that the reach looks the same at each zoom: at zoom 0.5 it is 12
    // units.
    return REACH_PIXELS / this.options.zoomModule.zoomLevel;
  }

  /** The topmost first. */
  private itemsAround({ x, y }: Point): DrawingItem[] {
    const { reach } = this;
    // A square around the point just to find candidates. Callers test the exact outline
    // themselves.
    const around = { x: x - reach, y: y - reach, width: 2 * reach, height: 2 * reach };
    // Below all ink, whatever their numbers: old ink has none.
    const isArea = ({ type }: DrawingItem) => Number(type === "pdf_area_highlight");
    // Highlighted areas count as 1 and sort to the end, which is the bottom. The rest compare with
    // their arguments swapped, which puts the highest first.
    const inFront = this.options.store.queryRect(around).sort((a, b) => isArea(a) - isArea(b) || compareZOrder(b, a));
    return inFront.filter(({ type }) => type !== "viewable_occlusion_area");
  }

  getSelectedItems(): DrawingItem[] {
    const { store } = this.options;
    // Ids whose item is no longer in the store are dropped, so this can be shorter than the list
    // of ids.
    return store.getSelectedItemIds().flatMap((id) => store.getItem(id) ?? []);
  }

  /** Upright around several items; one item keeps its own turn. */
  frameOfSelection(): DCWorkspaceFrameRect | undefined {
    const items = this.getSelectedItems();
    // An arrow is measured by its drawn box even when alone, so it takes the way below.
    if (items.length === 1 && items[0]!.type !== "arrow") return DCWorkspaceFrameRect.fromDrawingItem(items[0]!);
    return boxAround(
      items.map((item) =>
        item.type === "arrow" ? drawnBox(item) : DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox(),
      ),
    );
  }

  showSelection(): void {
    const { view, connectors } = this.options;
    const items = this.getSelectedItems();
    // Undefined for none and for several: spots belong to one item alone.
    const [item] = items.length === 1 ? items : [];
    view.showSpots(item?.type === "arrow" ? spotsOfArrow(item) : item ? connectors.spotsOf(item) : []);
    // An arrow has ends, and a node is as large as its words.
    const frame = item?.type === "arrow" ? undefined : this.frameOfSelection();
    view.showFrame(frame, {
      hasHandles: item?.type !== "mindmap",
      sides: sidesOf(items),
      canTurn: canTurn(items),
    });
  }

  private toWorkspace(event: { clientX: number; clientY: number }): Point {
    return this.options.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  }

  private isSecondPress(point: DCClientPoint): boolean {
    const { time, point: last } = this.lastPress;
    const now = performance.now();
    // Both must hold, less than 500 ms and less than 50 client pixels between the two presses.
    const isSecond = now - time < DOUBLE_CLICK_MS && last.distanceToOther(point) < 50;
    // A second press resets the time, so a third starts anew: presses at 1000, 1200 and 1400 ms
    // give false, true, false.
    this.lastPress = { time: isSecond ? Number.NEGATIVE_INFINITY : now, point };
    return isSecond;
  }

  private drawBand({ start, kept }: Extract<Gesture, { kind: "band" }>, end: Point): void {
    const { store, view, zoomModule } = this.options;
    // The smaller coordinates make the corner, whichever way the band is pulled: from (50, 80) to
    // (20, 100) it starts at (20, 80) and measures 30 by 20.
    const [x, y] = [Math.min(start.x, end.x), Math.min(start.y, end.y)];
    const band = new DCWorkspaceFrameRect(x, y, Math.abs(end.x - start.x), Math.abs(end.y - start.y));
    view.showBand(band);
    if (Math.max(band.width, band.height) * zoomModule.zoomLevel <= LEAST_BAND_PIXELS) return;
    // Starts from `kept` on each move and not from the current selection, so items that the band
    // leaves again are let go.
    this.selectBeside(
      kept,
      store.queryRect(band).filter((item) => isInBand(item, band)),
    );
  }

  private drawLasso({ points }: Extract<Gesture, { kind: "lasso" }>, event: DrawingCanvasPointerEvent): void {
    const { inkOverlay, zoomModule } = this.options;
    // Takes the samples of the event rather than one point for each, which keeps a quick lasso
    // from being cut at its corners.
    points.push(...event.samples.map((sample) => this.toWorkspace(sample)));
    // Not undefined, since the list begins with the point of the press.
    const box = boxAroundPoints(points)!;
    inkOverlay.draw(box, (context) => {
      context.beginPath();
      // On an empty path the first `lineTo` just sets the starting point, so no `moveTo` is
      // needed. The fill closes the path by itself, while the dashed line stays open.
      for (const { x, y } of points) context.lineTo(x, y);
      context.fillStyle = "rgb(0 71 214 / 0.08)";
      context.fill();
      // The path is in workspace units, so widths and dashes are divided by the zoom to look the
      // same on the screen.
      context.lineWidth = 1.5 / zoomModule.zoomLevel;
      context.setLineDash([6 / zoomModule.zoomLevel, 4 / zoomModule.zoomLevel]);
      context.strokeStyle = getColorToUse(1, this.options.isDark());
      context.stroke();
    });
  }

  private takeLasso({ points, kept }: Extract<Gesture, { kind: "lasso" }>): void {
    const box = boxAroundPoints(points)!;
    // The box narrows down the candidates, and `isInLasso` decides by the drawn line.
    this.selectBeside(
      kept,
      this.options.store.queryRect(box).filter((item) => isInLasso(item, points)),
    );
  }

  private selectBeside(kept: readonly string[], items: readonly DrawingItem[]): void {
    // The filter is for newly caught items. Those in `kept` stay as they are, and the set drops an
    // item that is in both.
    const taken = items.filter((item) => isTakenInBulk(item, this.settings));
    this.options.store.selectItems([...new Set([...kept, ...taken.map(({ _id }) => _id)])]);
  }

  private get settings() {
    return this.options.toolSettingsManager.getToolSettings("selection");
  }

  /** What is sized and turned with the selection. A group can be made larger around what lies in it. */
  private itemsInFrame(selected: ReadonlySet<string>): DrawingItem[] {
    const { store } = this.options;
    // Covers on the selected items are sized and turned with them. The set keeps a cover that is
    // selected as well from coming twice.
    const items = new Set([...this.getSelectedItems(), ...coversOn(selected, store)]);
    const areas = areasHeldBy(new Set([...items].map(({ _id }) => _id)), store);
    return [...items, ...areas].sort(compareZOrder);
  }

  private begin(transform: TransformKind | undefined): void {
    const frame = this.frameOfSelection();
    // Leaves the current gesture untouched, which `drag` relies on.
    if (!transform || !frame) return;
    const { store, layers, zoomModule, isDark, undoRedo, followersOf } = this.options;
    // Ends the step before this one, so that earlier edits aren't undone together with the
    // movement.
    undoRedo.closeStep();
    const selected = new Set(store.getSelectedItemIds());
    // A drag takes along the content of groups and the followers. Sizing and turning leave the
    // content of a group alone.
    const items = transform.isDrag
      ? withItemsInGroups([...selected, ...(followersOf?.(selected) ?? [])], store)
      : this.itemsInFrame(selected);
    const ids = new Set(items.map(({ _id }) => _id));
    // Searches the whole store and not just what is visible, since an arrow with an attached end
    // must follow wherever it lies. Arrows that move themselves are left out.
    const arrows = store
      .getItemsArray()
      .filter(
        (item): item is ArrowItem =>
          item.type === "arrow" &&
          !ids.has(item._id) &&
          (ids.has(item.snapTailOntoItemId ?? "") || ids.has(item.snapHeadOntoItemId ?? "")),
      );
    // Neither moving items nor arrows are targets for snapping: the selection would otherwise snap
    // to its own old place.
    const others = store
      .queryRect(zoomModule.getVisibleWorkspaceRect())
      .filter((item) => !ids.has(item._id) && item.type !== "arrow")
      .map((item) => DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox());
    const strokes = items.filter(isSquiggleItem);
    const look = { isDark: isDark(), isOff: layers.isOff };
    const lifted = strokes.length > 0 ? new LiftedStrokes({ strokes, frame, zoomModule, ...look }) : undefined;
    if (lifted) {
      layers.element.after(lifted.element);
      layers.liftStrokes(strokes);
    }
    // Holds the items themselves, not copies. `apply` must therefore return a new item and leave
    // the given one unchanged, or a cancel would have nothing to go back to.
    const before = new Map([...items, ...arrows].map((item) => [item._id, item]));
    this.gesture = { kind: "transform", transform: { ...transform, frame, before, arrows, others, lifted } };
    this.isBusy.set(true);
  }

  private follow(transform: Transform, event: DrawingCanvasPointerEvent): void {
    const { store, view } = this.options;
    const frame = transform.frameAt(this.toWorkspace(event), event);
    transform.lifted?.follow(frame);
    // Strokes are left out, as `lifted` already shows them in the new place.
    this.move(transform, frame, (item) => !isSquiggleItem(item));
    // Kept for `finish`, which gets no point of its own from the pointer up.
    transform.frame = frame;
    this.options.view.showSpots([]);
    // A single arrow has no frame, here as in `showSelection`.
    if (store.getSelectedItemIds().length > 1 || this.getSelectedItems()[0]?.type !== "arrow") view.showFrame(frame);
    if (transform.isDrag) this.options.onDragged?.(new Set(this.options.store.getSelectedItemIds()));
  }

  /** Puts the items where the frame is, and the arrows after them. */
  private move(
    { before, arrows, apply }: Transform,
    frame: DCWorkspaceFrameRect,
    takes: (item: DrawingItem) => boolean,
  ) {
    const { store } = this.options;
    const attached = new Set(arrows.map(({ _id }) => _id));
    // Steps on the way aren't recorded. `settle` compares the start with the end instead.
    store.withoutDiffTracking(() => {
      for (const item of before.values()) {
        // Attached arrows aren't moved as a whole; the second loop sets their ends.
        if (!attached.has(item._id) && takes(item)) store.replaceItem(item._id, apply(item, frame));
      }
      // Also those that were moved themselves: their ends stay on what they are attached to.
      for (const { _id } of before.values()) {
        // Read anew from the store, after the first loop has placed everything. In one loop an
        // arrow could be fitted to an item that hasn't moved yet.
        const arrow = store.getItem(_id);
        const held = arrow?.type === "arrow" && reattachedArrow(arrow, (id) => store.getItem(id));
        if (held) store.replaceItem(_id, held);
      }
    });
  }

  private finish(transform: Transform): void {
    // Until now their pixels have moved, not they.
    this.move(transform, transform.frame, isSquiggleItem);
    this.settle(transform);
  }

  /**
   * The common end of a finished and a cancelled movement. The items must have their final state
   * in the store before this is called.
   */
  private settle(transform: Transform, dropped = this.options.store.getSelectedItemIds()): void {
    const { store, view, layers, undoRedo, onDropped } = this.options;
    view.showGuides([]);
    for (const item of transform.before.values()) {
      const now = store.getItem(item._id);
      // An item that has been removed in the meantime has no end state to compare with and is
      // passed over.
      if (now) store.recordDiff(diffItems(item, now));
    }
    const { lifted } = transform;
    // The lifted picture stays until the layers have put the strokes down, so that they don't
    // vanish in between.
    if (lifted) void layers.putStrokesDown().then(() => lifted.dispose());
    if (transform.isDrag) onDropped?.(new Set(dropped));
    // Must follow the recorded diffs, which would otherwise fall into the next step.
    undoRedo.closeStep();
    this.isBusy.set(false);
    this.showSelection();
  }

  private dragging(start: DCClientPoint): TransformKind | undefined {
    const { zoomModule, view } = this.options;
    const from = zoomModule.clientToWorkspacePoint(start);
    const frame = this.frameOfSelection();
    if (!frame) return undefined;
    return {
      isDrag: true,
      // The distance from the frame at the start. If it goes from x 100 to 130 and snaps back by
      // 2, each item moves by 28 from its old place.
      apply: (item, to) => movedItem(item, { x: to.x - frame.x, y: to.y - frame.y }),
      frameAt: (point, event) => {
        const moved = new DCWorkspaceFrameRect(
          frame.x + point.x - from.x,
          frame.y + point.y - from.y,
          frame.width,
          frame.height,
          frame.rotation,
        );
        // Read at the time of the move, since `begin` collects the boxes after this function has
        // been made. Holding alt leaves none to snap to.
        const { gesture } = this;
        const others = gesture?.kind === "transform" && !event.altKey ? gesture.transform.others : [];
        // Snaps the upright box around a turned frame. Moving both by the same distance keeps them
        // together, so the result can be added to the frame itself.
        const { by, guides } = snapBox(moved.getUnrotatedBoundingBox(), others, SNAP_PIXELS / zoomModule.zoomLevel);
        view.showGuides(guides);
        return new DCWorkspaceFrameRect(moved.x + by.x, moved.y + by.y, frame.width, frame.height, frame.rotation);
      },
    };
  }

  private resizing(handle: BoxHandle): TransformKind | undefined {
    const frame = this.frameOfSelection();
    const items = this.getSelectedItems();
    if (!frame) return undefined;
    // One such item is enough to keep the ratio for the whole selection.
    const keepsRatio = items.some(({ type }) => type === "image" || type === "text" || type === "mindmap");
    return {
      apply: (item, to) => {
        // Starts from the original item and the frame at the start on each move, so sizing down
        // and up again loses nothing.
        const sized = resizedItem(item, frame, to);
        // At its side a text gets room, not larger letters.
        return handle.y === 0 && "fontSize" in item && "fontSize" in sized
          ? { ...sized, fontSize: item.fontSize }
          : sized;
      },
      frameAt: (point, event) => {
        const { gesture } = this;
        const others = gesture?.kind === "transform" && !event.altKey ? gesture.transform.others : [];
        const distance = SNAP_PIXELS / this.options.zoomModule.zoomLevel;
        // Shift reverses the rule: an image, which keeps its ratio, is then sized freely, and a
        // plain shape keeps its ratio.
        const sized = snapResized(frame, handle, point, {
          keepsRatio: keepsRatio !== event.shiftKey,
          others,
          distance,
        });
        this.options.view.showGuides(sized.guides);
        return sized.frame;
      },
    };
  }

  private turning(event: DrawingCanvasPointerEvent): TransformKind | undefined {
    const frame = this.frameOfSelection();
    if (!frame) return undefined;
    const center = frame.getCenterPoint();
    const angleOf = ({ x, y }: Point) => Math.atan2(y - center.y, x - center.x);
    // The angle at which the handle was taken, so that the selection doesn't jump when the turn
    // begins.
    const start = angleOf(this.toWorkspace(event));
    return {
      // Several items turn around the common centre by the same angle, and not each around its
      // own.
      apply: (item, to) => turnedItem(item, center, to.rotation - frame.rotation),
      frameAt: (point, { shiftKey }) => {
        // Taken straight above the centre at -90 degrees and pulled to its right at 0, an upright
        // frame gets 0 + 0 + 90 = 90 degrees.
        const angle = frame.rotation + angleOf(point) - start;
        // Rounds the whole rotation, not the change, so turned items come back to even angles: 40
        // degrees becomes 45.
        const rotation = shiftKey ? Math.round(angle / TURN_STEP) * TURN_STEP : angle;
        return new DCWorkspaceFrameRect(frame.x, frame.y, frame.width, frame.height, rotation);
      },
    };
  }
}

/** A text is as high as its words, and ink is sized as a whole. */
function sidesOf(items: readonly DrawingItem[]): FrameSides {
  const [item] = items;
  // Several items have all sides, whatever their types; the limits below are for one alone.
  if (items.length !== 1) return "all";
  if (item!.type === "text") return "across";
  return isSquiggleItem(item!) || item!.type === "pdf_area_highlight" ? "none" : "all";
}

/** Titles of groups and texts of documents are to be read, and what is marked in a PDF stands upright there. */
const upright: readonly DrawingItem["type"][] = ["group", "document_embed", "pdf_area_highlight"];

/** Covers stand on words, and turn only with the picture below them. */
export const canTurn = (items: readonly DrawingItem[]): boolean =>
  items.some(({ occlusionCard }) => !occlusionCard) && !items.some(({ type }) => upright.includes(type));

/**
 * The handle becomes the name of the spot, by which `spotDragAt` knows which part of the arrow to
 * drag.
 */
const spotsOfArrow = (arrow: ArrowItem): Spot[] =>
  arrowHandles(arrow).map(({ handle, point }) => ({ name: handle, point }));

/** What the band touches; a group only when all of it lies inside. */
function isInBand(item: DrawingItem, band: Box): boolean {
  // Settles the case of a group that lies wholly inside, before the next line turns down the other
  // groups.
  if (isWithin(item, band)) return true;
  // The boxes are compared first, which spares the exact test for items that are out of the band's
  // way.
  if (item.type === "group" || !doBoxesMeet(drawnBox(item), band)) return false;
  return touchesBox(item, band);
}
