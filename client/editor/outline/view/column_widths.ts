/*
 * Moves the border between a column and its next sibling while the pointer drags it. During the
 * drag the flex-grow of both elements is set directly; the notes are written once, on release, and
 * only if the width has changed.
 */
import type { HierarchyEditorTreeController } from "../controller.ts";
import { followPointer } from "../pointer/pointer_gesture.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "./outline_view.ts";

/** What the narrower one of two columns keeps of the width of both. */
const LEAST_SHARE = 0.1;

/** Shares the width of two columns anew between them. The others stay as they are. */
export function dragColumnEdge(
  press: PointerEvent,
  column: EditorTreeNode,
  { notes, readOnly, writes }: HierarchyEditorTreeController,
  view: OutlineView,
): void {
  const next = column.parentNode?.childrenNodes[column.nodePositionAmongstSiblings + 1];
  const [left, right] = [column, next].map((node) => node && view.lineOf(node)?.element);
  if (readOnly || !next || !left || !right) return;
  press.preventDefault();
  // A column without a stored width counts as 1. The sum of both stays fixed, so the other columns
  // keep their share.
  const widthOf = (node: EditorTreeNode) => notes.look(node.zibId, node.portalId).columnWidth ?? 1;
  const total = widthOf(column) + widthOf(next);
  const show = (width: number) => {
    left.style.flexGrow = String(width);
    right.style.flexGrow = String(total - width);
  };
  const before = widthOf(column);
  let width = before;
  followPointer(press, view.scroller, {
    begin() {
      left.classList.add("is-dragging");
      return true;
    },
    move(x) {
      const [start, end] = [left.getBoundingClientRect().left, right.getBoundingClientRect().right];
      // With a total of 2, edges at 100 and 500 and the pointer at 400, the left column gets 1.5
      // and the right one 0.5. Past the right edge it stops at 1.8.
      width = total * Math.min(1 - LEAST_SHARE, Math.max(LEAST_SHARE, (x - start) / (end - start)));
      show(width);
      return false;
    },
    end(isReleased) {
      left.classList.remove("is-dragging");
      // A gesture that ends without a release puts the old widths back and writes nothing.
      if (!isReleased) show(before);
      else if (width !== before) {
        const widths = new Map([
          [column.zibId, width],
          [next.zibId, total - width],
        ]);
        void writes.add("resize", () => notes.setColumnWidths(widths));
      }
    },
  });
}
