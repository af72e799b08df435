import { type HTMLAttributes, type ReactElement, type ReactNode, useRef } from "react";
import { createPortal } from "react-dom";
import { useFocusInLayer, useInertSurroundings } from "../popups/layer_focus.ts";

export interface FullScreenPopupProps {
  className?: string;
  containerProps?: HTMLAttributes<HTMLDivElement>;
  children?: ReactNode;
}

/** A bare layer over the whole window while it has children, who bring their own ground and their own way out. */
export function FullScreenPopup(props: FullScreenPopupProps): ReactElement | null {
  return props.children ? <Layer {...props} /> : null;
}

function Layer({ className = "", containerProps, children }: FullScreenPopupProps): ReactElement {
  const layer = useRef<HTMLDivElement>(null);
  useInertSurroundings(layer);
  useFocusInLayer(layer, true);
  return createPortal(
    // On the level of dialogs and menus: those that are opened from it must lie above it.
    <div tabIndex={-1} {...containerProps} ref={layer} className={`fixed inset-0 z-50 ${className}`}>
      {children}
    </div>,
    document.body,
  );
}
