import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { carriedElement } from "./carried_element.ts";
import { Popup, type PopupProps } from "./popup.tsx";

/** What opens a popup. With `None` only its owner does. */
export const PopupTriggerKind = { Click: "click", Hover: "hover", None: "none" } as const;
export type PopupTriggerKind = (typeof PopupTriggerKind)[keyof typeof PopupTriggerKind];

export interface PopupWithTriggerProps extends Omit<PopupProps, "anchor" | "onClose" | "children"> {
  triggerKind?: PopupTriggerKind;
  /** Made when the popup opens. */
  renderContent(popup: { close(): void; triggerWidth: number }): ReactNode;
  /** Without it the popup keeps its own state. */
  isOpen?: boolean;
  onOpen?(): void;
  onClose?(): void;
  /** Milliseconds that the pointer rests on the trigger first. */
  openDelay?: number;
  /** Opens where the click was, not at the edge of the trigger. */
  alignWithClickPosition?: boolean;
  disabled?: boolean;
  /** The trigger: one element. */
  children: ReactNode;
}

/** Long enough for the way from the trigger into the popup. */
const CLOSE_DELAY_MS = 150;
const WIDTH_OF_EMPTY_TRIGGER = 400;

export function PopupWithTrigger({
  triggerKind = PopupTriggerKind.Click,
  renderContent,
  isOpen: isOpenedByOwner,
  onOpen,
  onClose,
  openDelay = 400,
  alignWithClickPosition,
  disabled,
  children,
  ...popup
}: PopupWithTriggerProps): ReactElement {
  const [carrier, setCarrier] = useState<HTMLElement | null>(null);
  const [isOpenedHere, setOpenedHere] = useState(false);
  const [clicked, setClicked] = useState<{ x: number; y: number }>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const isOpen = !disabled && (isOpenedByOwner ?? isOpenedHere);
  const trigger = carriedElement(carrier);
  const opensOnHover = triggerKind === PopupTriggerKind.Hover;
  const opensOnClick = triggerKind === PopupTriggerKind.Click;
  useEffect(() => {
    if (opensOnClick) trigger?.setAttribute("aria-expanded", String(isOpen));
  }, [trigger, opensOnClick, isOpen]);

  const setOpen = (value: boolean) => {
    clearTimeout(timer.current);
    if (value === isOpen || disabled) return;
    setOpenedHere(value);
    (value ? onOpen : onClose)?.();
  };
  const hover = (value: boolean, delay: number) => {
    clearTimeout(timer.current);
    if (opensOnHover) timer.current = setTimeout(() => setOpen(value), delay);
  };
  const close = () => setOpen(false);
  return (
    // biome-ignore lint/a11y: it only listens to the element that it carries
    <span
      ref={setCarrier}
      className="contents"
      onClick={({ clientX: x, clientY: y, detail }) => {
        if (!opensOnClick) return;
        // A click by the keyboard is nowhere.
        setClicked(alignWithClickPosition && detail > 0 ? { x, y } : undefined);
        setOpen(!isOpen);
      }}
      // The popup is below this element in the component tree, so entering it counts too.
      onPointerEnter={(event) => event.pointerType !== "touch" && hover(true, openDelay)}
      onPointerLeave={() => hover(false, CLOSE_DELAY_MS)}
    >
      {children}
      {isOpen && trigger && (
        <Popup anchor={clicked ?? trigger} dontTakeFocus={opensOnHover} {...popup} onClose={close}>
          {renderContent({ close, triggerWidth: trigger.getBoundingClientRect().width || WIDTH_OF_EMPTY_TRIGGER })}
        </Popup>
      )}
    </span>
  );
}
