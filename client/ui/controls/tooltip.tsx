import { type ReactElement, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { carriedElement } from "../popups/carried_element.ts";
import { type Placement, usePlacement } from "../popups/placement.ts";
import { KeyHint } from "./key_hint.tsx";

export interface TooltipProps {
  label: ReactNode;
  shortcut?: string;
  placement?: Placement;
  /** Milliseconds that the pointer rests before the tooltip shows. */
  openDelay?: number;
  maxWidth?: number;
  disabled?: boolean;
  /** Shows it whatever the pointer does. */
  visible?: boolean;
  /** The pointer may go into the tooltip, to follow a link there. */
  interactive?: boolean;
  className?: string;
  /** One element, which carries the tooltip. */
  children: ReactNode;
}

/** How soon after one tooltip the next one shows at once: the person is reading a row of buttons. */
const READING_ON_MS = 400;
/** For the way across the gap, into a tooltip that can be entered. */
const WAY_IN_MS = 200;
let lastClosedAt = Number.NEGATIVE_INFINITY;

export function Tooltip({ openDelay = 350, disabled, visible, children, ...bubble }: TooltipProps): ReactElement {
  const carrier = useRef<HTMLSpanElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [isOpen, setOpen] = useState(false);
  const isShown = !disabled && Boolean(bubble.label) && (visible ?? isOpen);

  useEffect(() => () => clearTimeout(timer.current), []);

  const openAfter = (delay: number) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setOpen(true), delay);
  };
  const close = () => {
    clearTimeout(timer.current);
    if (isOpen) lastClosedAt = performance.now();
    setOpen(false);
  };

  useEffect(() => {
    if (!isOpen) return;
    // Wherever the keys go: the pointer may have been left here for the rest of the work.
    addEventListener("keydown", close, { capture: true });
    return () => removeEventListener("keydown", close, { capture: true });
  });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches the element that it carries
    <span
      ref={carrier}
      className="contents"
      onPointerEnter={(event) => {
        if (event.pointerType === "touch") return;
        openAfter(performance.now() - lastClosedAt < READING_ON_MS ? 0 : openDelay);
      }}
      onPointerLeave={() => {
        clearTimeout(timer.current);
        if (bubble.interactive) timer.current = setTimeout(close, WAY_IN_MS);
        else close();
      }}
      // Not for a press in the tooltip itself: its link would go before the click.
      onPointerDownCapture={({ target }) => carrier.current?.contains(target as Node) && close()}
      onKeyDownCapture={close}
      onFocus={({ target }) => {
        // A menu that was opened from here also tells its focus, through the component tree.
        if (carrier.current?.contains(target) && target.matches(":focus-visible")) openAfter(openDelay);
      }}
      onBlur={({ relatedTarget }) => relatedTarget?.closest("[role=tooltip]") || close()}
    >
      {children}
      {isShown && <Bubble {...bubble} carrier={carrier} />}
    </span>
  );
}

interface BubbleProps
  extends Pick<TooltipProps, "label" | "shortcut" | "placement" | "maxWidth" | "interactive" | "className"> {
  carrier: RefObject<HTMLElement | null>;
}

function Bubble({
  carrier,
  label,
  shortcut,
  placement = "bottom",
  maxWidth = 280,
  interactive,
  className = "",
}: BubbleProps) {
  const id = useId();
  const [anchor, setAnchor] = useState<Element | null>(null);
  // Not before the paint: the carrier, which is further up, has no element until then when both appear at once.
  useEffect(() => setAnchor(carriedElement(carrier.current)), [carrier]);
  const bubble = useRef<HTMLDivElement>(null);
  usePlacement(bubble, anchor, { placement, gap: 6 });

  useEffect(() => {
    // A button whose name is the tooltip already says it.
    if (!anchor || anchor.getAttribute("aria-label") === label) return;
    anchor.setAttribute("aria-describedby", id);
    return () => anchor.removeAttribute("aria-describedby");
  }, [anchor, id, label]);

  return createPortal(
    <div
      ref={bubble}
      id={id}
      role="tooltip"
      style={{ maxWidth }}
      className={`fixed z-70 flex w-max animate-appear items-center gap-2 rounded-sm bg-(--tooltip) px-2 py-1 font-medium text-(--tooltip-content) text-sm shadow-50 ${anchor ? "" : "invisible"} ${interactive ? "" : "pointer-events-none"} ${className}`}
    >
      {label}
      {shortcut && <KeyHint keys={shortcut} isOnButton />}
    </div>,
    document.body,
  );
}
