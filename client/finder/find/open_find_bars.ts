import type { ComponentType } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";

export const CtrlFSearchMode = { FIND: 0, QUERY_FILTER: 1, FILTER_REPLACE: 2, FILTER: 3 } as const;
export type CtrlFSearchMode = (typeof CtrlFSearchMode)[keyof typeof CtrlFSearchMode];

export interface FindBarProps {
  outline: HierarchyEditorTreeController;
  request: FindRequest;
}

/** Brings the bar with it: its code is not there before somebody may need it, and must not be waited for then. */
export interface FindRequest {
  mode: CtrlFSearchMode;
  FindBar: ComponentType<FindBarProps>;
}

/** The outlines over which a find bar stands. Each new request gives its field the caret. */
export const openFindBars = new ReactiveMap<HierarchyEditorTreeController, FindRequest>("openFindBars");

/** Those with a place for a bar, the latest last. A part stands below the document that the page is about. */
export const shownOutlines = new Map<HierarchyEditorTreeController, { isPart: boolean }>();
