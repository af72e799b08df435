import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { hasClosedPopup } from "#client/ui/popups/layer_focus.ts";
import { isOnBadge } from "../badges/badge_clicks.ts";
import { type OutlineOnScreen, setActiveHierarchyEditorTree } from "../outlines_on_screen.ts";
import { EditorNodeType, type EditorTreeNode } from "../tree/editor_tree_node.ts";
import { dragColumnEdge } from "../view/column_widths.ts";
import { startDragging } from "./line_dragging.ts";
import { selectLinesByMouse } from "./mouse_selection.ts";
import { followTouch } from "./pointer_gesture.ts";

/** Shift has a meaning of its own on these. */
const OPENERS = ".outline-bullet, .outline-toggle, .reference, .outline-portal-origin";

/** A middle click opens these elsewhere. */
const FOLLOWED = ".reference, [data-link-url], [data-link-zib]";

interface LinePressOptions {
  /** Presses beside and below the lines are another outline's. */
  isPart?: boolean;
  /** Makes a line live and leaves it to the browser's own click to set the caret. */
  goLiveUnderPointer(node: EditorTreeNode): void;
}

/** What a press in and around an outline begins: a caret, a selection of lines, or a drag. */
export class LinePresses {
  /** A finger has taken hold of lines: it neither scrolls nor opens a menu. */
  private isHolding = false;

  constructor(
    private readonly outline: OutlineOnScreen,
    private readonly options: LinePressOptions,
  ) {
    const { view, signal } = outline;
    const { element, scroller } = view;
    const refuseWhileHolding = (event: Event) => this.isHolding && event.cancelable && event.preventDefault();
    element.addEventListener("pointerdown", (event) => this.onPress(event), { signal });
    element.addEventListener("touchmove", refuseWhileHolding, { signal, passive: false });
    element.addEventListener("touchend", refuseWhileHolding, { signal });
    element.addEventListener("contextmenu", refuseWhileHolding, { signal });
    // Images and links would begin the browser's own drag.
    element.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
    if (!options.isPart) scroller.addEventListener("pointerdown", (event) => this.onPressAround(event), { signal });
  }

  private onPress(event: PointerEvent): void {
    const { outline } = this;
    const { controller, view } = outline;
    const { target } = event;
    const node = view.nodeAt(target);
    this.isHolding = false;
    if (!(target instanceof Element) || !node) return;
    if (target.closest(".outline-block")) {
      if (event.button === 0) setActiveHierarchyEditorTree(outline);
      return;
    }
    // On Linux the browser pastes the selected text where the middle button is pressed, and its menu offers to paste.
    const isInSelection = controller.focus.isSelected(node);
    if ([1, 2].includes(event.button) && !isInSelection && target.closest(".outline-text") && !target.closest(FOLLOWED))
      this.options.goLiveUnderPointer(node);
    if (event.button !== 0) return;
    setActiveHierarchyEditorTree(outline);
    const hasCaret = controller.focus.caretLine?.node === node;
    if (event.shiftKey && controller.focus.isInOutline && !hasCaret && !target.closest(OPENERS)) {
      event.preventDefault();
      controller.selection.expandSelectionToInclude(node);
    } else if (isOnBadge(target)) {
      event.preventDefault();
    } else if (target.closest(".outline-column-grip")) {
      dragColumnEdge(event, node, controller, view);
    } else if (target.closest(".outline-bullet")) {
      // The caret stays where it is.
      event.preventDefault();
      startDragging(event, node, outline);
    } else if (event.pointerType === "touch") {
      if (!hasCaret) this.onTouch(event, node, target.closest(".outline-text") !== null);
    } else if (target.closest(".outline-text")) {
      this.options.goLiveUnderPointer(node);
      // A picture that becomes smaller leaves the pointer over the next line.
      if (!target.closest(".image-grip")) selectLinesByMouse(event, outline, { pressed: node });
    } else if (
      target.matches(".outline-line, .outline-row, .outline-portal, .outline-columns, .outline-column-lines")
    ) {
      event.preventDefault();
      selectLinesByMouse(event, outline, { click: () => this.clickBeside(node, event.clientX) });
    }
  }

  private onTouch(press: PointerEvent, node: EditorTreeNode, isOnText: boolean): void {
    const { controller } = this.outline;
    const takeHold = () => {
      this.isHolding = true;
      if (!controller.focus.selectedNodes.includes(node)) controller.selection.select([node]);
      startDragging(press, node, this.outline);
    };
    followTouch(press, {
      tap: () => isOnText && this.options.goLiveUnderPointer(node),
      longPress: controller.readOnly ? undefined : takeHold,
    });
  }

  /** Beside the lines a press selects some; below the last one a click goes on writing. */
  private onPressAround(event: PointerEvent): void {
    const { outline } = this;
    const { controller, view } = outline;
    const { element, scroller } = view;
    const { clientX, clientY, target } = event;
    const isAround = target instanceof Element && target.contains(element);
    const isOnScrollBar = event.offsetX > scroller.clientWidth && target === scroller;
    if (event.button !== 0 || !isAround || isOnScrollBar) return;
    setActiveHierarchyEditorTree(outline);
    // The browser would take the caret away.
    event.preventDefault();
    const y = clientY - element.getBoundingClientRect().top;
    const isBelowOther = [...scroller.querySelectorAll(".outline")].some(
      (other) => other !== element && other.getBoundingClientRect().top < clientY,
    );
    const click = () => {
      if (y < 0) this.leaveSelection();
      else if (y < view.height) this.clickBeside(view.nodeNear(clientX, clientY), clientX);
      else if (!controller.readOnly && !isBelowOther && !hasClosedPopup(event)) controller.edits.insertZibAtEnd();
    };
    if (event.pointerType === "touch") followTouch(event, { tap: click });
    else selectLinesByMouse(event, outline, { click });
  }

  /** The caret goes to that end of the text. A portal has none, and is selected. */
  private clickBeside(node: EditorTreeNode | undefined, x: number): void {
    const { controller, view } = this.outline;
    if (node?.nodeType === EditorNodeType.PORTAL) controller.selection.select([node]);
    if (node?.nodeType !== EditorNodeType.ZIB) return;
    const isLeft = x < view.placeOnScreen(node).textLeft;
    controller.focus.focusOn(node, isLeft === view.isRightToLeft(node) ? END_OF_TEXT : 0);
  }

  private leaveSelection(): void {
    const { focus } = this.outline.controller;
    const [first] = focus.selectedNodes;
    if (first) focus.focusNear(first.row);
  }
}
