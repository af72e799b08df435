import type { HierarchyEditorTreeController } from "./controller.ts";
import type { OutlineView } from "./outline_view.ts";

export interface OutlineOnScreen {
  controller: HierarchyEditorTreeController;
  view: OutlineView;
}

/** All outlines of this window: lines can be dragged from one into another. */
export const outlinesOnScreen = new Set<OutlineOnScreen>();

/** The one that a point belongs to. Several may stand below each other in one scrolling element. */
export function outlineAt(x: number, y: number): OutlineOnScreen | undefined {
  const around = [...outlinesOnScreen].filter(({ view }) => contains(view.scroller.getBoundingClientRect(), x, y));
  return around.find(({ view }) => y < view.element.getBoundingClientRect().bottom) ?? around[0];
}

function contains({ left, right, top, bottom }: DOMRect, x: number, y: number): boolean {
  return x >= left && x <= right && y >= top && y <= bottom;
}
