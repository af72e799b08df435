import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { windowResizeHub, windowSize } from "#client/ui/hooks/window_size.ts";
import { router } from "../routes/page_router.ts";
import { panes } from "../tabs/window_tabs.ts";

/** Below it a sidebar leaves too little for the text. */
const SMALL_WINDOW_WIDTH = 768;

/** Tells the folders below, through `FastSession`, how large the window is and what it shows. */
export function keepSessionFacts(): void {
  const noteSize = () => {
    FastSession.windowInnerWidth.set(windowSize.windowInnerWidth);
    FastSession.windowInnerHeight.set(windowSize.windowInnerHeight);
    FastSession.smallWindow.set(windowSize.windowInnerWidth < SMALL_WINDOW_WIDTH);
  };
  noteSize();
  windowResizeHub.addListener(noteSize);
  Tracker.autorun(() => {
    const [first, second] = panes.openDocumentIds;
    FastSession.currentRouteName.set(router.current().name);
    FastSession.focusedPaneDocumentId.set(panes.focusedPane?.zibId);
    FastSession.focusedPaneOneDocumentId.set(first);
    FastSession.focusedPaneTwoDocumentId.set(second);
  }, "sessionFacts");
}
