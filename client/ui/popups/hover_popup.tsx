import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { carriedElement } from "./carried_element.ts";
import { Popup, type PopupProps } from "./popup.tsx";

export interface HoverPopupProps extends Pick<PopupProps, "placement" | "gap" | "className" | "aria-label"> {
  /** Made when the popup opens. */
  renderContent(): ReactNode;
  /** Milliseconds that the pointer rests on the trigger first. */
  openDelay?: number;
  disabled?: boolean;
  /** One element. */
  children: ReactNode;
}

/** Long enough for the way from the trigger into the popup. */
const CLOSE_DELAY_MS = 150;

/** Shows more of what the pointer rests on. The popup stays while the pointer is in it. */
export function HoverPopup({
  renderContent,
  openDelay = 400,
  disabled = false,
  children,
  ...popup
}: HoverPopupProps): ReactElement {
  const carrier = useRef<HTMLSpanElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [isOpen, setOpen] = useState(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  const setOpenAfter = (delay: number, value: boolean) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setOpen(value), delay);
  };
  return (
    <span
      ref={carrier}
      className="contents"
      // The popup is below this element in the component tree, so entering it counts too.
      onPointerEnter={(event) => event.pointerType !== "touch" && setOpenAfter(isOpen ? 0 : openDelay, true)}
      onPointerLeave={() => setOpenAfter(CLOSE_DELAY_MS, false)}
    >
      {children}
      {isOpen && !disabled && (
        <Popup anchor={carriedElement(carrier.current)} dontTakeFocus onClose={() => setOpen(false)} {...popup}>
          {renderContent()}
        </Popup>
      )}
    </span>
  );
}
