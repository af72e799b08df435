/*
 * Lets somebody pull an arrow out of a selected item, or click its dot, and go on to the next
 * item. While the arrow is being drawn it stands in the store outside diff tracking, so undo knows
 * nothing of it until it is tied to something. A head that has snapped to an item settles the
 * arrow on release. Otherwise it waits in `open`, which `connectNew`, `connectTo` and `giveUp`
 * read and clear; a click that finds an item at the proposed end connects to it at once.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { Spot } from "../canvas/selection_view.ts";
import type { ArrowItem, DrawingItem, ShapeItem, TextItem } from "../items/drawing_item.ts";
import { type Box, DCClientPoint, type Point, roundCoordinate } from "../items/points.ts";
import { arrowBetween, arrowEnds, type Edge, edgePoint } from "../items/shape_paths.ts";
import { movedEnd, type SpotDrag } from "./arrow_editing.ts";
import { showArrowTargets, takesArrows, withEnd } from "./arrow_ends.ts";
import type { ToolContext } from "./canvas_tool.ts";

interface ConnectorsOptions extends ToolContext {
  select(ids: readonly string[]): void;
  editText(item: DrawingItem): boolean;
}

/** An arrow that leads into empty space. Whoever answers says what stands there. */
export interface OpenConnector {
  arrow: ArrowItem;
  source: DrawingItem;
  /** In the window. */
  clientX: number;
  clientY: number;
}

export type ConnectedKind = "shape" | "stickynote" | "text";

/** Above, there is the handle that turns the item. */
const EDGES: readonly Edge[] = ["left", "right", "bottom"];
const offsets: Partial<Record<Edge, Point>> = {
  left: { x: -18, y: 0 },
  right: { x: 18, y: 0 },
  bottom: { x: 0, y: 18 },
};
const opposite: Record<Edge, Edge> = { left: "right", right: "left", top: "bottom", bottom: "top" };
/** So far away a click finds or proposes what comes next. */
const ACROSS = 88;
/**
 * These distances are added to the tail in item coordinates, whereas `LEAST_DRAG` is compared
 * between two points in the window.
 */
const DOWN = 100;
const LEAST_DRAG = 6;

/** Dots beside a selected box, from which an arrow leads to the next one. */
export class Connectors {
  /**
   * Holds the arrow that still lacks a second item. While it is set, that arrow is in the store
   * without a recorded diff, so it has to end in `connectTo` or `giveUp`.
   */
  readonly open = new ReactiveVar<OpenConnector | undefined>(undefined, Object.is, "openConnector");

  constructor(private readonly options: ConnectorsOptions) {}

  spotsOf(item: DrawingItem): Spot[] {
    // Nodes of mind maps have buttons of their own there.
    if (!takesArrows(item) || item.type === "mindmap") return [];
    return EDGES.map((edge) => ({ name: edge, point: edgePoint(item, edge), offset: offsets[edge], isQuiet: true }));
  }

  /**
   * Starts with an arrow of no length, tied to the source by its tail. Nothing is put into the
   * store until the first `show`, which then adds the arrow again under the same id for every
   * change.
   */
  startAt(source: DrawingItem, edge: Edge, start: DCClientPoint): SpotDrag {
    const { store, toolSettingsManager, undoRedo } = this.options;
    const { color, thickness, arrowType, shape } = toolSettingsManager.getToolSettings("arrow");
    const tail = edgePoint(source, edge);
    // Ends whatever step was under way, so that the new arrow does not become part of it.
    undoRedo.closeStep();
    const bare: ArrowItem = {
      _id: generateId(),
      type: "arrow",
      createdAt: currentTimeMs(),
      opacity: 1,
      color,
      thickness,
      arrowType,
      shape,
      zIndex: store.getZIndexForNewItem(),
      ...arrowBetween(tail, tail, thickness),
    };
    const arrow = withEnd(bare, "tail", { point: tail, itemId: source._id, edge });
    let latest = arrow;
    const show = (next: ArrowItem) => {
      latest = next;
      store.withoutDiffTracking(() => store.addItem(next));
      showArrowTargets(this.options, next);
    };
    return {
      // Computed from the first `arrow`, not from `latest`, so that moves do not add up.
      moveTo: (point, event) => show(movedEnd(this.options, arrow, "head", point, event)),
      finish: (event) => {
        const isClick = start.distanceToOther(DCClientPoint.fromEvent(event)) < LEAST_DRAG;
        // Has to come before `release`, since it sets `latest`. It starts from `arrow` again,
        // which drops the few pixels that the pointer may have moved during the click.
        if (isClick) show(this.proposed(arrow, edge));
        showArrowTargets(this.options);
        this.release(latest, source, event, isClick);
      },
      cancel: () => {
        showArrowTargets(this.options);
        this.remove(arrow);
      },
    };
  }

  /** Where the open arrow ends, and which edge of an item belongs there. */
  get end(): { point: Point; edge: Edge } | undefined {
    const arrow = this.open.getNonReactive()?.arrow;
    // An arrow that leaves the right edge of its source enters the left edge of what follows.
    return arrow && { point: arrowEnds(arrow).head, edge: opposite[arrow.snapTailEdge as Edge] };
  }

  /** Puts a new item at the end of the arrow, and the caret into it. */
  connectNew(kind: ConnectedKind): void {
    const { open, end, options } = this;
    if (!end) return;
    const { source } = open.getNonReactive()!;
    const item = newItemLike(source, kind, end, options.store.getZIndexForNewItem());
    // Has to come before `editText`: the new item gets into the store only here.
    this.connectTo(item);
    options.editText(item);
  }

  /** The item may be a new one. */
  connectTo(item: DrawingItem): void {
    const { store, undoRedo, select } = this.options;
    // Read before `open` is cleared, because the getter takes its value from there.
    const { end } = this;
    const connector = this.open.getNonReactive();
    if (!connector || !end) return;
    this.open.set(undefined);
    const { tail } = arrowEnds(connector.arrow);
    const head = edgePoint(item, end.edge);
    const held = withEnd(connector.arrow, "head", { point: head, itemId: item._id, edge: end.edge });
    // The head moves from where it was let go to the middle of the item's edge, so the path
    // between both ends is computed anew.
    const arrow = { ...held, ...arrowBetween(tail, head, held.thickness) };
    store.withoutDiffTracking(() => store.replaceItem(arrow._id, arrow));
    // Recorded as one plain addition in its final form, together with a new item in the same step.
    // Undo therefore doesn't go through the stages of the drag.
    store.recordDiff({ type: "add", item: arrow });
    if (!store.getItem(item._id)) store.addItem(item);
    undoRedo.closeStep();
    select([item._id]);
  }

  giveUp(): void {
    const connector = this.open.getNonReactive();
    this.open.set(undefined);
    if (connector) this.remove(connector.arrow);
  }

  private remove({ _id }: ArrowItem): void {
    // The arrow was put in without a diff, so it is taken out without one too.
    this.options.store.withoutDiffTracking(() => this.options.store.removeItem(_id));
  }

  /** Without a drag it leads to where the next item would stand. */
  private proposed(arrow: ArrowItem, edge: Edge): ArrowItem {
    const { tail } = arrowEnds(arrow);
    // With the tail at (100, 50), the right edge gives a head at (188, 50) and the bottom edge one
    // at (100, 150).
    const head = {
      x: tail.x + (edge === "left" ? -ACROSS : edge === "right" ? ACROSS : 0),
      y: tail.y + (edge === "top" ? -DOWN : edge === "bottom" ? DOWN : 0),
    };
    return { ...arrow, ...arrowBetween(tail, head, arrow.thickness) };
  }

  private release(
    arrow: ArrowItem,
    source: DrawingItem,
    { clientX, clientY }: DrawingCanvasPointerEvent,
    isClick: boolean,
  ): void {
    const { store, undoRedo, select } = this.options;
    if (arrow.snapHeadOntoItemId) {
      store.recordDiff({ type: "add", item: arrow });
      undoRedo.closeStep();
      select([arrow._id]);
      return;
    }
    // Set even when an item is found below, since `connectTo` takes the arrow from here.
    this.open.set({ arrow, source, clientX, clientY });
    const { head } = arrowEnds(arrow);
    // After a click, the proposed end may already lie on an item. The source itself is left out,
    // and the first other item that takes arrows wins.
    const there =
      isClick &&
      store.queryRect({ ...head, width: 0, height: 0 }).find((item) => item._id !== source._id && takesArrows(item));
    if (there) this.connectTo(there);
  }
}

const TEXT_SIZE = { width: 180, height: 26 };
const SHAPE_SIZE = { width: 160, height: 80 };
const NOTE_SIZE = { width: 140, height: 140 };

/** A box after a box is as large as that one, and looks like it. */
function newItemLike(
  source: DrawingItem,
  kind: ConnectedKind,
  { point, edge }: { point: Point; edge: Edge },
  zIndex: number,
) {
  // Both are sticky notes or neither is. This is also true for text after a rectangle, which is
  // why `kind` is asked again for the size and the type.
  const isLike = source.type === "shape" && (source.shape === "stickynote") === (kind === "stickynote");
  const size = isLike ? source : { text: TEXT_SIZE, shape: SHAPE_SIZE, stickynote: NOTE_SIZE }[kind];
  const box = boxWithEdgeAt(point, edge, kind === "text" ? TEXT_SIZE : size);
  const base = { _id: generateId(), createdAt: currentTimeMs(), text: [], ...box, rotation: 0, opacity: 1, zIndex };
  if (kind === "text") return { ...base, type: "text", fontSize: 18 } satisfies TextItem;
  // After a sticky note, a shape becomes a rectangle of 160 by 80 with these defaults; after
  // another shape it takes over form, color, thickness and size.
  const { shape, color, thickness } = isLike
    ? source
    : { shape: kind === "shape" ? "rect" : kind, color: 0, thickness: 2 };
  return { ...base, type: "shape", shape, color, thickness, dashing: "solid" } satisfies ShapeItem;
}

/** The middle of its edge lies at the point. */
export function boxWithEdgeAt(at: Point, edge: Edge, { width, height }: Pick<Box, "width" | "height">): Box {
  // A box of 160 by 80 whose left edge is to lie at (188, 50) gets x = 188 and y = 50 - 40 = 10.
  // Along the axis that the edge doesn't fix, the box is centered.
  const x = edge === "left" ? at.x : edge === "right" ? at.x - width : at.x - width / 2;
  const y = edge === "top" ? at.y : edge === "bottom" ? at.y - height : at.y - height / 2;
  return { x: roundCoordinate(x), y: roundCoordinate(y), width, height };
}
