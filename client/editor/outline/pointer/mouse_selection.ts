import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { rangeBetween } from "../editing/range_selection.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { followPointer } from "./pointer_gesture.ts";

interface MouseSelectionOptions {
  /** The line in whose text the press was. */
  pressed?: EditorTreeNode;
  click?(): void;
}

/**
 * Selects the lines under a rectangle: from the margin at once, from a text as soon as the pointer leaves its line. Until
 * then the browser selects text there, and again when the pointer comes back.
 */
export function selectLinesByMouse(
  press: PointerEvent,
  { controller, view, signal }: OutlineOnScreen,
  { pressed, click }: MouseSelectionOptions,
): void {
  const { focus, selection } = controller;
  const rectangle = document.createElement("div");
  rectangle.className = "outline-selection-rectangle";
  /** From the top of the outline, which may scroll away. */
  const pressedAt = press.clientY - view.element.getBoundingClientRect().top;
  let textAnchor: number | undefined;
  let hasLeftText = false;

  const selectText = (x: number, y: number) => {
    if (focus.selectedNodes.length > 0) focus.focusOn(pressed!, textAnchor);
    const point = document.caretRangeFromPoint(x, y);
    const isInText = point && view.lineOf(pressed!)?.text.contains(point.startContainer);
    if (isInText) getSelection()?.extend(point.startContainer, point.startOffset);
  };

  followPointer(press, view.scroller, {
    signal,
    click,
    begin: () => true,
    move(x, y) {
      const lines = view.element.getBoundingClientRect();
      const startY = lines.top + pressedAt;
      const [from, to] = [pressed ?? view.nodeNear(press.clientX, startY), view.nodeNear(x, y)];
      if (pressed && to === pressed) {
        rectangle.remove();
        if (hasLeftText) selectText(x, y);
        return false;
      }
      if (pressed && !hasLeftText) {
        focus.editor?.captureSelection();
        textAnchor = focus.editor?.core.selectionOffsets()?.anchor;
      }
      hasLeftText = true;
      place(rectangle, [press.clientX, x], [startY, y], view.scroller.getBoundingClientRect());
      if (!rectangle.isConnected) document.body.append(rectangle);
      const coversLines = Math.max(startY, y) > lines.top && Math.min(startY, y) < lines.top + view.height;
      const range = coversLines && from && to && controller.tree.has(from) ? rangeBetween(from, to) : undefined;
      if (range) selection.select(range.nodes, range.isReversed);
      else if (focus.selectedNodes.length > 0) FocusManager.blurFocusedElement();
      return true;
    },
    end: () => rectangle.remove(),
  });
}

/** Between two corners, as far as they are in view. */
function place(rectangle: HTMLElement, xs: number[], ys: number[], view: DOMRect): void {
  const [left, right] = [Math.max(view.left, Math.min(...xs)), Math.min(view.right, Math.max(...xs))];
  const [top, bottom] = [Math.max(view.top, Math.min(...ys)), Math.min(view.bottom, Math.max(...ys))];
  rectangle.style.cssText = `left: ${left}px; top: ${top}px; width: ${right - left}px; height: ${bottom - top}px`;
}
