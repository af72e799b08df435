import {
  autoUpdate,
  flip,
  offset,
  type Placement,
  shift,
  size,
  useFloating,
  type VirtualElement,
} from "@floating-ui/react";
import { type KeyboardEvent, type ReactElement, type ReactNode, useRef } from "react";
import { createPortal } from "react-dom";
import { useEscapeHandler } from "./escape_handlers.ts";
import { layerEvents, useFocusInLayer, useOutsidePress } from "./layer_focus.ts";

/** What a popup stands beside: an element, a box in the window, or a point such as that of a click. */
export type PopupAnchor = Element | VirtualElement | { x: number; y: number } | null;

export interface PopupProps {
  anchor: PopupAnchor;
  onClose(): void;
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
  const { refs, floatingStyles, isPositioned } = useFloating({
    placement,
    elements: { reference: toReference(anchor) },
    middleware: [
      offset(gap),
      flip({ padding: 8 }),
      shift({ padding: 8 }),
      size({
        padding: 8,
        apply({ availableHeight, rects, elements }) {
          elements.floating.style.maxHeight = `${Math.max(120, availableHeight)}px`;
          if (matchesAnchorWidth) elements.floating.style.minWidth = `${rects.reference.width}px`;
        },
      }),
    ],
    whileElementsMounted: autoUpdate,
  });
  // The element cannot take the focus before it has its place: the page would scroll to it.
  useFocusInLayer(layer, isPositioned && !dontTakeFocus);
  useEscapeHandler(onClose);
  const notePressInside = useOutsidePress((event) => {
    const isOnAnchor = anchor instanceof Element && event.target instanceof Node && anchor.contains(event.target);
    // The trigger itself closes what it opened.
    if (!isOnAnchor) onClose();
  });

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it has a role, which the caller chooses
    <div
      ref={(element) => {
        layer.current = element;
        refs.setFloating(element);
      }}
      {...{ role }}
      tabIndex={-1}
      style={floatingStyles}
      onPointerDownCapture={notePressInside}
      {...layerEvents}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        layerEvents.onKeyDown(event);
      }}
      className={`z-50 w-max max-w-[calc(100vw-16px)] animate-appear overflow-auto rounded-md zq-clr-background-elevated zq-clr-content-primary text-ui shadow-50 ${className}`}
      {...rest}
    >
      {children}
    </div>,
    document.body,
  );
}

function toReference(anchor: PopupAnchor): Element | null {
  if (anchor === null || anchor instanceof Element) return anchor;
  const virtual =
    "getBoundingClientRect" in anchor ? anchor : { getBoundingClientRect: () => new DOMRect(anchor.x, anchor.y, 0, 0) };
  // The library takes boxes in place of elements, but names only elements in this option.
  return virtual as Element;
}
