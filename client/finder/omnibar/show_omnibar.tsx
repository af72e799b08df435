/*
 * Puts the omnibar for a request into the shared popup and closes that popup when the omnibar
 * reports that it is done.
 */
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { Omnibar } from "./omnibar.tsx";
import { type OmnibarRequest, promptOf } from "./omnibar_kinds.ts";

/** Opens the search field in front of the page. */
export function showOmnibar(request: OmnibarRequest): void {
  // False for a plain search, true for the other kinds.
  const restoresFocus = request.kind !== "search";
  setPopupContent(
    <Omnibar {...request} className="h-[min(520px,70vh)] pt-4" onDone={() => closePopup(restoresFocus)} />,
    { "aria-label": promptOf(request), "data-test": "Omnibar" },
  );
}
