import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { PlacesInPage } from "../routes/router.ts";
import { scrollerAround } from "../screen/virtual_rows.tsx";
import { panes } from "../tabs/window_tabs.ts";
import { type Caret, caretOfPane } from "./pane_carets.ts";
import { paneControllers } from "./pane_focus.ts";

interface PlaceInPane {
  paneId: string;
  scrollTop: number;
  /** No selected lines, and only if it was in view: who follows a reference may have scrolled away from it. */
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
    const isKept = caret && !caret.props?.selectedRange && isInView(caret, outline, scroller);
    return { paneId, scrollTop: scroller.scrollTop, ...(isKept && { caret }) };
  },
  show(place): void {
    const { paneId, scrollTop, caret } = place as PlaceInPane;
    const display = paneControllers.get(paneId)?.display;
    if (!display) return;
    const scroller = scrollerAround(display.element);
    scroller.scrollTop = scrollTop;
    // The browser tells it with the next frame only: until then the outline would take the old place for the view.
    scroller.dispatchEvent(new Event("scroll"));
    panes.focus(paneId);
    if (caret) FocusManager.takeFocus(caret.path, caret.props);
    else FocusManager.blurFocusedElement();
  },
};

function isInView({ path }: Caret, { tree, display }: HierarchyEditorTreeController, scroller: HTMLElement): boolean {
  const keyOf = (type: FocusContext) => path.findLast((step) => step.type === type)?.key;
  const { HierarchyEditorTreeZib, HierarchyEditorTreePortal } = FocusContext;
  const line = tree.getNodeForZibAndPortal(keyOf(HierarchyEditorTreeZib), keyOf(HierarchyEditorTreePortal));
  const text = line && display?.textElementOf(line)?.getBoundingClientRect();
  const view = scroller.getBoundingClientRect();
  return text !== undefined && text.bottom > view.top && text.top < view.bottom;
}
