import type { ReactElement } from "react";
import { PopupTriggerKind, PopupWithTrigger, type PopupWithTriggerProps } from "./popup_with_trigger.tsx";

/** Shows more of what the pointer rests on. The popup stays while the pointer is in it. */
export function HoverPopup(props: PopupWithTriggerProps): ReactElement {
  return <PopupWithTrigger triggerKind={PopupTriggerKind.Hover} {...props} />;
}
