import type { HierarchyEditorTreeController } from "./controller.ts";
import { EditorNodeType, type EditorTreeNode, isNodeWithin } from "./editor_tree_node.ts";
import type { OutlineView } from "./outline_view.ts";
import { followPointer } from "./pointer_gesture.ts";

/** Further right than this behind the start of a text, the lines become children of that line. */
const CHILD_OFFSET = 30;

interface DropPlace {
  parent: EditorTreeNode;
  index: number;
  /** Where the bar shows it. */
  top: number;
  left: number;
}

/** Moves lines with the pointer: the selected ones when the press was on one of them, else the pressed one. */
export function dragLines(
  press: PointerEvent,
  pressed: EditorTreeNode,
  outline: HierarchyEditorTreeController,
  view: OutlineView,
): void {
  const selected = outline.focus.selectedNodes;
  const nodes = selected.includes(pressed) ? selected : [pressed];
  const bar = document.createElement("div");
  bar.className = "outline-drop-bar";
  let place: DropPlace | undefined;
  followPointer(press, view.scroller, {
    begin() {
      if (outline.readOnly) return false;
      view.element.classList.add("is-dragging");
      view.element.append(bar);
      return true;
    },
    move(x, y) {
      place = dropPlaceAt(x, y, nodes, view);
      bar.hidden = !place;
      if (place) bar.style.cssText = `top: ${place.top}px; left: ${place.left}px`;
      return true;
    },
    end(isReleased) {
      bar.remove();
      view.element.classList.remove("is-dragging");
      if (!isReleased || !place) return;
      const { parent, index } = place;
      const isBehind = nodes[0].parentNode === parent && nodes[0].nodePositionAmongstSiblings < index;
      void outline.moves.move(nodes, parent, isBehind ? index - nodes.length : index, "dragZibs");
    },
  });
}

/** Before or after the nearest line, or below it. Nothing inside the dragged lines themselves. */
function dropPlaceAt(
  x: number,
  y: number,
  dragged: readonly EditorTreeNode[],
  view: OutlineView,
): DropPlace | undefined {
  const line = view.nodeAtHeight(y);
  if (!line?.parentNode || dragged.some((node) => isNodeWithin(line, node))) return undefined;
  const { top, height, textLeft } = view.placeOnScreen(line);
  const origin = view.element.getBoundingClientRect();
  const isUpperHalf = y < top + height / 2;
  const bar = { top: (isUpperHalf ? top : top + height) - origin.top, left: textLeft - origin.left };
  const position = line.nodePositionAmongstSiblings;
  if (isUpperHalf) return { ...bar, parent: line.parentNode, index: position };
  const canHoldLines = line.nodeType === EditorNodeType.ZIB;
  // Directly below an open line stand its children.
  const isChild = line.childrenNodes.length > 0 || (canHoldLines && x > textLeft + CHILD_OFFSET);
  return isChild
    ? { ...bar, left: bar.left + 25, parent: line, index: 0 }
    : { ...bar, parent: line.parentNode, index: position + 1 };
}
