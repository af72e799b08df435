import type { ReactElement } from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import { FocusManager } from "../focus/focus_manager.ts";
import { FocusableComponentContainer, type FocusableProps } from "../focus/focusable_component.tsx";
import { PopupWithTrigger, type PopupWithTriggerProps } from "./popup_with_trigger.tsx";

interface FocusablePopupProps extends Omit<PopupWithTriggerProps, "isOpen" | "onOpen" | "onClose"> {
  focusId: FocusId;
  /** Its trigger doesn't open it: only who focuses the path does. */
  preventTakeFocus?: boolean;
}

/**
 * Open exactly while its path holds the focus: focusing the path opens it, moving the focus away closes it. Closed, it leaves
 * the focus to the element that the path stands in.
 */
export const FocusablePopup = FocusableComponentContainer<FocusablePopupProps>(Inner, "FocusablePopupInner");

function Inner({
  focusId,
  preventTakeFocus,
  isInFocusOrHasChildInFocus,
  takeFocus,
  ...popup
}: FocusablePopupProps & FocusableProps): ReactElement {
  return (
    <PopupWithTrigger
      {...popup}
      isOpen={isInFocusOrHasChildInFocus}
      onOpen={preventTakeFocus ? undefined : takeFocus}
      onClose={() => FocusManager.setFocusedElementId(focusId.slice(0, -1))}
    />
  );
}
