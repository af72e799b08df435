/*
 * Keeps a selection as two fixed points and derives its order in the text from them. Moving an
 * edge turns its point into an absolute offset, steps from there, and yields a new selection.
 */
import type { LinearPoint, LinearRange } from "./items.ts";
import { type MoveUnit, moveOffset } from "./move_units.ts";
import { type LinearText, offsetToPoint, pointToOffset } from "./points.ts";

/** Where a selection began and where its moving end is. */
export class LinearEditorSelection implements LinearRange {
  constructor(
    readonly anchor: LinearPoint,
    readonly focus: LinearPoint = anchor,
  ) {}

  get isBackwards(): boolean {
    const { anchor, focus } = this;
    return focus.path < anchor.path || (focus.path === anchor.path && focus.offset < anchor.offset);
  }

  get start(): LinearPoint {
    return this.isBackwards ? this.focus : this.anchor;
  }

  get end(): LinearPoint {
    return this.isBackwards ? this.anchor : this.focus;
  }

  /**
   * Compares points, not offsets: the end of one item and the start of the next count as apart.
   */
  isCollapsed(): boolean {
    return this.anchor.path === this.focus.path && this.anchor.offset === this.focus.offset;
  }

  moveEdges(editor: LinearText, anchorSteps: number, focusSteps: number, unit: MoveUnit): LinearEditorSelection {
    // An edge with no steps keeps its very point, since the way through offsets could shift it
    // from the start of an item to the end of the one before.
    const move = (point: LinearPoint, steps: number) =>
      steps === 0 ? point : offsetToPoint(editor, moveOffset(editor.text, pointToOffset(editor, point), steps, unit));
    return new LinearEditorSelection(move(this.anchor, anchorSteps), move(this.focus, focusSteps));
  }
}
