import type { HierarchyEditorTreeController } from "./controller.ts";
import type { OutlineView } from "./view/outline_view.ts";

export interface OutlineOnScreen {
  controller: HierarchyEditorTreeController;
  view: OutlineView;
  /** Aborted when it leaves the screen. */
  signal: AbortSignal;
}

/** All outlines of this window: lines can be dragged from one into another. */
export const outlinesOnScreen = new Set<OutlineOnScreen>();

/** The one that keys are meant for while no line has the caret: it had the focus or a press last. */
export function getActiveOrFirstHierarchyEditorTree(): OutlineOnScreen | undefined {
  const visible = [...outlinesOnScreen].filter(({ view }) => view.element.checkVisibility());
  return visible.find((outline) => outline === active?.deref()) ?? visible[0];
}

let active: WeakRef<OutlineOnScreen> | undefined;

export function setActiveHierarchyEditorTree(outline: OutlineOnScreen): void {
  if (active?.deref() !== outline) active = new WeakRef(outline);
}

/**
 * The one that a point belongs to. Several may stand below each other in one scrolling element: between them it is the
 * nearest that can take lines, which a document's backlinks cannot.
 */
export function outlineAt(x: number, y: number): OutlineOnScreen | undefined {
  const under = document.elementFromPoint(x, y);
  return [...outlinesOnScreen]
    .filter(({ view }) => view.scroller.contains(under))
    .map((outline) => ({ outline, distance: distanceFrom(outline.view.element, y) }))
    .sort((a, b) => a.distance - b.distance)
    .find(({ outline: { controller }, distance }) => distance === 0 || controller.notes.exists(controller.tree.rootId))
    ?.outline;
}

/** None for a height at which the outline stands. */
function distanceFrom(outline: Element, y: number): number {
  const { top, bottom } = outline.getBoundingClientRect();
  return Math.max(top - y, y - bottom, 0);
}
