import type { ReactElement } from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import { FocusManager } from "../focus/focus_manager.ts";
import { useIsInFocusOrHasChildInFocus } from "../focus/use_focus.ts";
import { Popup, type PopupProps } from "./popup.tsx";

interface FocusablePopupProps extends Omit<PopupProps, "onClose"> {
  focusId: FocusId;
  /** What gets the focus when the popup closes; by default the element that the path stands in. */
  closesTo?: FocusId;
}

/** Open exactly while its path holds the focus: focusing the path opens it, moving the focus away closes it. */
export function FocusablePopup({
  focusId,
  closesTo = focusId.slice(0, -1),
  ...popup
}: FocusablePopupProps): ReactElement | null {
  const isOpen = useIsInFocusOrHasChildInFocus(focusId);
  return isOpen ? <Popup {...popup} onClose={() => FocusManager.setFocusedElementId(closesTo)} /> : null;
}
