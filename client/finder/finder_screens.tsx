import { flushSync } from "react-dom";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { search } from "#client/search/search.ts";
import { closePopup, leavePopups, PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { CtrlFSearchBar } from "./find/find_bar.tsx";
import { type CtrlFSearchMode, openFindBars } from "./find/open_find_bars.ts";
import { Omnibar } from "./omnibar/omnibar.tsx";
import { type OmnibarRequest, promptOf } from "./omnibar/omnibar_kinds.ts";

// Why a note is found, or is not, can be looked into from the console of the window.
Object.assign(window, { search });

/** Both have the caret when they return: the next key belongs to them. */

export function showOmnibar(request: OmnibarRequest & { initialQuery?: string }): void {
  const { LOOKUP } = PopupHostId;
  // A note that opens would lie behind the dialogs.
  const leave = () => (request.kind === "search" ? leavePopups() : closePopup(true, false, LOOKUP));
  setPopupContent(
    <Omnibar {...request} className="h-[min(520px,70vh)]" onDone={leave} />,
    { "aria-label": promptOf(request), "data-test": "Omnibar" },
    LOOKUP,
  );
  flushSync(() => Tracker.flush());
}

export function showFindBar(outline: HierarchyEditorTreeController, mode: CtrlFSearchMode): void {
  openFindBars.set(outline, { mode, FindBar: CtrlFSearchBar });
  flushSync(() => Tracker.flush());
}
