import type { HierarchyEditorTreeController } from "./controller.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";
import type { OutlineView } from "./outline_view.ts";
import { followPointer } from "./pointer_gesture.ts";
import { rangeBetween } from "./range_selection.ts";

/**
 * Selects lines with the mouse: from the margin at once, from a text as soon as the pointer leaves its line. Until then the
 * browser selects text there.
 */
export function selectLinesByMouse(
  press: PointerEvent,
  pressed: EditorTreeNode | undefined,
  outline: HierarchyEditorTreeController,
  view: OutlineView,
): void {
  let hasSelected = false;
  followPointer(press, view.scroller, {
    begin: () => true,
    move(x, y) {
      const from = pressed ?? view.nodeNear(press.clientX, press.clientY);
      const to = view.nodeNear(x, y);
      const range = from && to && (to !== pressed || hasSelected) ? rangeBetween(from, to) : undefined;
      if (!range) return hasSelected;
      hasSelected = true;
      outline.selection.select(range.nodes, range.isReversed);
      return true;
    },
    end() {},
  });
}
