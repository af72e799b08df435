import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { TextRow } from "../../line/line_editor.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";

/** What was at one edge of the view stays in sight at the other. */
const PAGE_OVERLAP = 80;

interface CaretMoveOptions {
  hasTitle: boolean;
  /** Makes a line live, with the caret in a row of its text, where that is nearest to `left`. */
  goLive(node: EditorTreeNode, row: TextRow, left: number): void;
  /** Leads the caret into a block. Answers whether there is a place for it. */
  enterBlock(node: EditorTreeNode, direction: 1 | -1, left: number): boolean;
  /** Leads the caret out of the outline, to what stands beside it. */
  leave(direction: 1 | -1, left: number): boolean;
}

/** Leads the caret from one line into another. Each function answers whether it has gone anywhere. */
export class CaretMoves {
  /** Several presses of an arrow key keep the column in which they began. */
  private column: { left: number; node: EditorTreeNode; offset: number | undefined } | undefined;

  constructor(
    private readonly outline: OutlineOnScreen,
    private readonly options: CaretMoveOptions,
  ) {}

  moveFocusHorizontal(from: EditorTreeNode, direction: 1 | -1): boolean {
    if (this.enterBlock(from, direction, direction > 0 ? 0 : END_OF_TEXT)) return true;
    const next = this.nextLine(from, direction);
    if (next) this.outline.controller.focus.focusOn(next, direction > 0 ? 0 : END_OF_TEXT);
    return next !== undefined || this.options.leave(direction, direction > 0 ? 0 : END_OF_TEXT);
  }

  /** `left` is where the caret stands on screen. */
  moveFocusVertical(from: EditorTreeNode, direction: 1 | -1, left: number): boolean {
    if (this.enterBlock(from, direction, left)) return true;
    const next = this.nextLine(from, direction);
    if (next) this.goInColumn(from, next, direction > 0 ? "first" : "last", left);
    return next !== undefined || this.options.leave(direction, left);
  }

  /** The view goes along, so that the caret keeps its place in it. It may be the same line that goes on there. */
  moveByPage(from: EditorTreeNode, direction: 1 | -1, caret: DOMRect): boolean {
    const { view } = this.outline;
    const distance = direction * Math.max(PAGE_OVERLAP, view.scroller.clientHeight - PAGE_OVERLAP);
    const height = (caret.top + caret.bottom) / 2;
    const near = view.nodeNear(caret.left, height + distance);
    const next = near && near.nodeType !== EditorNodeType.ZIB ? this.nextLine(near, direction) : near;
    const before = view.scroller.scrollTop;
    view.scrollBy(distance);
    const scrolled = view.scroller.scrollTop - before;
    if (next && Math.sign(next.row - from.row) !== -direction)
      this.goInColumn(from, next, height + distance - scrolled, caret.left);
    return true;
  }

  moveToEdge(direction: 1 | -1): boolean {
    const { controller, view } = this.outline;
    const { focus, grower, nodesAsList, tree } = controller;
    if (direction < 0) {
      view.scrollBy(-view.scrollTop);
      focus.focusOn(focus.nextLine(tree.root, 1) ?? tree.root, 0);
    } else if (grower.isDone) focus.focusNear(nodesAsList.length - 1);
    else void holdingKeys(() => grower.whenDone().then(() => this.moveToEdge(direction)));
    return true;
  }

  private enterBlock(from: EditorTreeNode, direction: 1 | -1, left: number): boolean {
    const beside = this.outline.controller.nodesAsList[from.row + direction];
    return beside?.nodeType === EditorNodeType.TABLE && this.options.enterBlock(beside, direction, left);
  }

  private nextLine(from: EditorTreeNode, direction: 1 | -1): EditorTreeNode | undefined {
    const next = this.outline.controller.focus.nextLine(from, direction);
    return next?.depth === 0 && !this.options.hasTitle ? undefined : next;
  }

  private goInColumn(from: EditorTreeNode, to: EditorTreeNode, row: TextRow, left: number): void {
    const offset = () => this.outline.controller.focus.editor?.core.selectionOffsets()?.focus;
    const isSameRun = this.column?.node === from && this.column.offset === offset();
    const column = isSameRun ? this.column!.left : left;
    this.options.goLive(to, row, column);
    this.column = { left: column, node: to, offset: offset() };
  }
}
