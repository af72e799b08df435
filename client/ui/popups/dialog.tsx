import { type ReactElement, type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "../controls/button.tsx";
import { CloseIcon } from "../icons/icons.ts";
import { useEscapeHandler } from "./escape_handlers.ts";
import { layerEvents, useFocusInLayer, useInertSurroundings } from "./layer_focus.ts";

export type DialogSize = "sm" | "md" | "lg" | "page";

export interface DialogProps {
  /** Escape, a click beside the dialog or its close button. */
  onClose(): void;
  title?: ReactNode;
  /** For a dialog without a title. */
  "aria-label"?: string;
  size?: DialogSize;
  /** Buttons, at the lower right. */
  footer?: ReactNode;
  hasCloseButton?: boolean;
  closesOnPressOutside?: boolean;
  className?: string;
  "data-test"?: string;
  children?: ReactNode;
}

const widths: Record<DialogSize, string> = {
  sm: "w-[400px]",
  md: "w-[560px]",
  lg: "w-[800px]",
  page: "h-full w-full max-w-[1200px]",
};

/** An open dialog; the caller renders it while it is open. Everything around it is out of reach meanwhile. */
export function Dialog({
  onClose,
  title,
  size = "md",
  footer,
  hasCloseButton = Boolean(title),
  closesOnPressOutside = true,
  className = "",
  children,
  ...rest
}: DialogProps): ReactElement {
  const veil = useRef<HTMLDivElement>(null);
  const titleId = useId();
  useInertSurroundings(veil);
  useFocusInLayer(veil, true);
  useEscapeHandler(onClose);

  return createPortal(
    <div
      ref={veil}
      role="presentation"
      onPointerDown={(event) => {
        if (closesOnPressOutside && event.target === event.currentTarget) onClose();
      }}
      className="fixed inset-0 z-50 flex animate-appear items-center justify-center bg-(--veil) p-6"
    >
      <div
        role="dialog"
        aria-modal
        aria-labelledby={title ? titleId : undefined}
        tabIndex={-1}
        {...layerEvents}
        className={`flex max-h-full min-h-0 max-w-full flex-col overflow-hidden rounded-lg zq-clr-background-elevated zq-clr-content-primary shadow-50 ${widths[size]} ${className}`}
        {...rest}
      >
        {(title || hasCloseButton) && (
          <header className="flex items-start gap-3 pt-4 pr-3.5 pb-1 pl-5">
            <h2 id={titleId} className="min-w-0 flex-1 pt-0.5 font-semibold text-base">
              {title}
            </h2>
            {hasCloseButton && <IconButton icon={CloseIcon} label={translate("Close")} onClick={onClose} />}
          </header>
        )}
        <div className="min-h-0 flex-1 overflow-auto px-5 pt-1 pb-5">{children}</div>
        {footer && <footer className="flex flex-wrap justify-end gap-2 px-5 pb-5">{footer}</footer>}
      </div>
    </div>,
    document.body,
  );
}
