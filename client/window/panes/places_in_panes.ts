import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { PlaceInOutline } from "#client/editor/outline/view/outline_view.ts";
import { scrollerAround } from "#client/ui/display/virtual_rows.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { PlacesInPage } from "../routes/router.ts";
import { panes } from "../tabs/window_tabs.ts";
import { type Caret, caretOfPane } from "./pane_carets.ts";
import { focusIdOfPane, paneControllers } from "./pane_focus.ts";

interface PlaceInPane {
  /** Pane ids last only as long as their tab is on screen. */
  paneIndex: number;
  place: PlaceInOutline;
  /** Below the path of the pane. No selected lines, and only if it was in view: who follows a reference may have scrolled away from it. */
  caret?: Caret;
}

/** Where the user looks and writes in the pane that has the focus. */
export const placesInPanes: PlacesInPage = {
  current(): PlaceInPane | undefined {
    const paneId = panes.focusedPaneId ?? "";
    const outline = paneControllers.get(paneId);
    if (!outline?.display) return undefined;
    const scroller = scrollerAround(outline.display.element);
    const caret = caretOfPane(paneId);
    const isKept = caret && !caret.props?.selectedRange && isCaretInView(caret, outline, scroller);
    return {
      paneIndex: [...panes.panes.keys()].indexOf(paneId),
      place: outline.display.place,
      ...(isKept && { caret: { ...caret, path: caret.path.slice(focusIdOfPane(paneId).length) } }),
    };
  },
  show(placeInPane): void {
    const { paneIndex, place, caret } = placeInPane as PlaceInPane;
    const paneId = [...panes.panes.keys()][paneIndex];
    const display = paneControllers.get(paneId)?.display;
    if (!display) return;
    display.showPlace(place);
    panes.focus(paneId);
    if (caret) FocusManager.takeFocus([...focusIdOfPane(paneId), ...caret.path], caret.props);
    else FocusManager.blurFocusedElement();
  },
};

export function isCaretInView(
  { path }: Caret,
  { tree, display }: HierarchyEditorTreeController,
  scroller: HTMLElement,
): boolean {
  const keyOf = (type: FocusContext) => path.findLast((step) => step.type === type)?.key;
  const { HierarchyEditorTreeZib, HierarchyEditorTreePortal } = FocusContext;
  const line = tree.getNodeForZibAndPortal(keyOf(HierarchyEditorTreeZib), keyOf(HierarchyEditorTreePortal));
  const text = line && display?.textElementOf(line)?.getBoundingClientRect();
  const view = scroller.getBoundingClientRect();
  return text !== undefined && text.bottom > view.top && text.top < view.bottom;
}
