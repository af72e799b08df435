import { type KeyboardEvent, type ReactElement, type ReactNode, useRef } from "react";
import { createPortal } from "react-dom";
import { useEscapeHandler } from "./escape_handlers.ts";
import { LayerBoundary } from "./layer_boundary.tsx";
import { layerEvents, useFocusInLayer, useOutsidePress } from "./layer_focus.ts";
import { type Placement, type PopupAnchor, usePlacement } from "./placement.ts";

export interface PopupProps {
  anchor: PopupAnchor;
  /** Without it the popup stays for as long as the caller renders it. */
  onClose?(): void;
  placement?: Placement;
  /** Pixels between the anchor and the popup. */
  gap?: number;
  /** As wide as the anchor at least. */
  matchesAnchorWidth?: boolean;
  /** The keyboard focus stays where it is: the popup accompanies somebody who is typing. */
  dontTakeFocus?: boolean;
  role?: "dialog" | "menu" | "listbox";
  "aria-label"?: string;
  className?: string;
  "data-test"?: string;
  onKeyDown?(event: KeyboardEvent<HTMLElement>): void;
  children: ReactNode;
}

/**
 * An open popup beside its anchor; the caller renders it while it is open. A press outside and Escape call `onClose`.
 * Popups that open later lie above those before them.
 */
export function Popup({
  anchor,
  onClose,
  placement = "bottom-start",
  gap = 4,
  matchesAnchorWidth = false,
  dontTakeFocus = false,
  role = "dialog",
  className = "",
  onKeyDown,
  children,
  ...rest
}: PopupProps): ReactElement {
  const layer = useRef<HTMLDivElement>(null);
  usePlacement(layer, anchor, { placement, gap, matchesAnchorWidth });
  useFocusInLayer(layer, !dontTakeFocus);
  useEscapeHandler(onClose);
  const notePressInside = useOutsidePress((event) => {
    const target = event.target as Element;
    const isOnAnchor = anchor instanceof Element && anchor.contains(target);
    // A list at the caret of who writes in here.
    const isOnList = target.closest("body > [role=listbox]") && layer.current?.contains(document.activeElement);
    // The trigger itself closes what it opened.
    if (isOnAnchor || isOnList || !onClose) return false;
    onClose();
    return true;
  });

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it has a role, which the caller chooses
    <div
      ref={layer}
      {...{ role }}
      tabIndex={-1}
      onPointerDownCapture={notePressInside}
      {...layerEvents}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        layerEvents.onKeyDown(event);
      }}
      className={`fixed z-50 [:where(&)]:w-max max-w-[calc(100vw-16px)] animate-appear *:max-w-full overflow-auto rounded-md zq-clr-background-elevated zq-clr-content-primary text-ui shadow-50 ${className}`}
      {...rest}
    >
      <LayerBoundary>{children}</LayerBoundary>
    </div>,
    document.body,
  );
}
