/*
 * Drags one end or the middle of an arrow and leaves a single diff for the whole drag. Each move
 * computes the arrow anew from the one before the drag and puts it into the store untracked.
 * `finish` then records the difference between the first and the last state, while `cancel` puts
 * the first one back.
 */
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import { type ArrowHandle, bentArrow } from "../items/arrow_handles.ts";
import type { ArrowItem } from "../items/drawing_item.ts";
import type { Point } from "../items/points.ts";
import { arrowBetween, arrowEnds } from "../items/shape_paths.ts";
import { diffItems } from "../store/item_diffs.ts";
import { type ArrowPart, arrowEndAt, onAngleStep, showArrowTargets, withEnd } from "./arrow_ends.ts";
import type { ToolContext } from "./canvas_tool.ts";

const SNAP_PIXELS = 6;

/** A drag that knows itself what it moves. */
export interface SpotDrag {
  moveTo(point: Point, event: DrawingCanvasPointerEvent): void;
  finish(event: DrawingCanvasPointerEvent): void;
  cancel(): void;
}

/** Moves an end of an arrow, or the middle of its way. */
export class ArrowDrag implements SpotDrag {
  constructor(
    private readonly context: ToolContext,
    private readonly before: ArrowItem,
    private readonly handle: ArrowHandle,
  ) {
    context.undoRedo.closeStep();
  }

  moveTo(point: Point, event: DrawingCanvasPointerEvent): void {
    const { context, handle, before } = this;
    // Pixels on the screen become canvas units: at zoom 2 the 6 pixels are 3 units. Alt turns
    // snapping off.
    const snap = event.altKey ? 0 : SNAP_PIXELS / context.zoomModule.zoomLevel;
    const moved =
      handle === "middle" ? bentArrow(before, point, snap) : movedEnd(context, before, handle, point, event);
    context.store.withoutDiffTracking(() => context.store.replaceItem(before._id, moved));
    if (handle !== "middle") showArrowTargets(context, moved);
  }

  finish(): void {
    showArrowTargets(this.context);
    const { store, undoRedo } = this.context;
    const now = store.getItem(this.before._id);
    // An arrow that is gone from the store by now leaves no diff.
    if (now) store.recordDiff(diffItems(this.before, now));
    undoRedo.closeStep();
  }

  cancel(): void {
    showArrowTargets(this.context);
    const { store } = this.context;
    store.withoutDiffTracking(() => store.replaceItem(this.before._id, this.before));
  }
}

/** The arrow with one end led to the point, where it takes hold of what lies there. */
export function movedEnd(
  context: ToolContext,
  arrow: ArrowItem,
  part: ArrowPart,
  point: Point,
  { shiftKey, altKey }: Pick<DrawingCanvasPointerEvent, "shiftKey" | "altKey">,
): ArrowItem {
  const ends = arrowEnds(arrow);
  // The item that holds the other end is left out of the search, so both ends don't snap onto the
  // same one.
  const [fixed, heldBy] =
    part === "tail" ? [ends.head, arrow.snapHeadOntoItemId] : [ends.tail, arrow.snapTailOntoItemId];
  // Shift wins over Alt. Either gives an end without an item, and `withEnd` then deletes the old
  // hold.
  const free = shiftKey ? onAngleStep(fixed, point) : altKey ? point : undefined;
  const end = free ? { point: free } : arrowEndAt(context, point, { without: heldBy });
  const [tail, head] = part === "tail" ? [end.point, fixed] : [fixed, end.point];
  // The new geometry comes last, as `withEnd` still carries the old one.
  return { ...withEnd(arrow, part, end), ...arrowBetween(tail, head, arrow.thickness) };
}
