/*
 * Lets fingers tick lines of an outline on screen while choosing is active. Presses are caught on
 * the outline's element before its lines get them, and become a toggle or a dragged range in the
 * outline's ChosenLines. A reactive run then carries each change of that state back to the classes
 * of the mounted rows.
 */
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { OutlineAddition } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import { followTouch } from "../pointer/pointer_gesture.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import "./line_choosing.css";
import { ChosenLines } from "./chosen_lines.ts";

/**
 * Weak keys: an outline that nobody holds any longer takes its chosen lines with it.
 */
const chosenByOutline = new WeakMap<HierarchyEditorTreeController, ChosenLines>();

/**
 * Made at the first request; later ones for the same controller get the same object, so they share
 * its ticks.
 */
export function chosenLinesOf(outline: HierarchyEditorTreeController): ChosenLines {
  let chosen = chosenByOutline.get(outline);
  if (!chosen) chosenByOutline.set(outline, (chosen = new ChosenLines(outline.tree)));
  return chosen;
}

/** For fingers: while lines are chosen, a tap ticks one, and a finger that rests first ticks all that it passes. */
export class LineChoosing implements OutlineAddition {
  private readonly chosen: ChosenLines;
  private readonly following: { stop(): void };
  private isDragging = false;

  constructor(private readonly outline: OutlineOnScreen) {
    const { controller, signal, view } = outline;
    this.chosen = chosenLinesOf(controller);
    const { element } = view;
    // The state is asked at each event, so the listeners can stay in place, and events pass
    // untouched while nothing is being chosen.
    const whileActive = (act: (event: Event) => void) => (event: Event) => {
      if (!this.chosen.isActive.getNonReactive()) return;
      event.stopPropagation();
      act(event);
    };
    const options = { signal, capture: true };
    element.addEventListener(
      "pointerdown",
      whileActive((event) => this.onPress(event as PointerEvent)),
      options,
    );
    // Nobody writes meanwhile: no press may set the caret or open anything.
    for (const type of ["mousedown", "click", "contextmenu"]) {
      element.addEventListener(
        type,
        whileActive((event) => event.preventDefault()),
        options,
      );
    }
    // A listener must not be passive for preventDefault to keep the page from scrolling under the
    // dragging finger.
    const scroll = (event: Event) => this.isDragging && event.cancelable && event.preventDefault();
    element.addEventListener("touchmove", scroll, { signal, passive: false });
    this.following = Tracker.autorun(() => {
      const isActive = this.chosen.isActive.get();
      // Read only so that a change of the ticks runs this again; update asks for them without
      // subscribing.
      this.chosen.nodeIds.get();
      element.classList.toggle("is-choosing", isActive);
      if (isActive) FocusManager.blurFocusedElement();
      this.update();
    }, "focus-multi-select-mode");
  }

  update(): void {
    const { view } = this.outline;
    for (const node of view.mountedNodes) {
      view.lineOf(node)?.row.classList.toggle("is-chosen", this.chosen.has(node));
    }
  }

  dispose(): void {
    // Stopped first, so that emptying the ticks doesn't run it once more.
    this.following.stop();
    this.chosen.setActive(false);
  }

  private onPress(event: PointerEvent): void {
    const node = this.outline.view.nodeAt(event.target);
    if (!node) return;
    followTouch(event, { tap: () => this.chosen.toggle(node), longPress: () => this.drag(event, node) });
  }

  private drag({ pointerId }: PointerEvent, start: EditorTreeNode): void {
    // The first line decides for the whole drag: starting on a ticked line takes ticks away, on
    // any other it sets them.
    const isChosen = !this.chosen.has(start);
    const listening = new AbortController();
    const { signal } = listening;
    this.isDragging = true;
    this.chosen.applyToRange(start, start, isChosen);
    const end = () => {
      this.isDragging = false;
      this.chosen.endRange();
      listening.abort();
    };
    const move = (event: PointerEvent) => {
      // A touch pointer's events keep going to the element where it went down, so the line under
      // the finger is looked up by its position.
      const node = this.outline.view.nodeAt(document.elementFromPoint(event.clientX, event.clientY));
      if (event.pointerId === pointerId && node) this.chosen.applyToRange(start, node, isChosen);
    };
    window.addEventListener("pointermove", move, { signal, capture: true });
    for (const type of ["pointerup", "pointercancel"]) window.addEventListener(type, end, { signal, capture: true });
  }
}
