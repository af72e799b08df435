import { type CSSProperties, type ReactElement, type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "../controls/button.tsx";
import { useOwnPresses } from "../hooks/use_own_presses.ts";
import { ArrowLeftIcon, CloseIcon } from "../icons/icons.ts";
import { useEscapeHandler } from "./escape_handlers.ts";
import { LayerBoundary } from "./layer_boundary.tsx";
import { layerEvents, useFocusInLayer, useInertSurroundings } from "./layer_focus.ts";

/** "content": as large as what stands in it. */
export type DialogSize = "sm" | "md" | "lg" | "page" | "fullScreen" | "content";

/** What a dialog looks like, whoever opens it. */
export interface DialogLook extends Pick<CSSProperties, "width" | "height" | "maxWidth" | "overflowY"> {
  title?: ReactNode;
  /** For a dialog without a title. */
  "aria-label"?: string;
  size?: DialogSize;
  /** Buttons, at the lower right. */
  footer?: ReactNode;
  /** Its upper edge stays where it is while the content grows and shrinks. */
  alignTop?: boolean;
  noOverlay?: boolean;
  noShadow?: boolean;
  noRadius?: boolean;
  /** The keyboard focus stays where it is, and the page in reach of the keys. */
  dontBlur?: boolean;
  /** An arrow before the title takes the place of the close button. */
  showBackButton?: boolean;
  /** What these two buttons do, where that is not closing. */
  onCloseButtonPress?(): void;
  closeButtonClassName?: string;
  closeButtonDataTest?: string;
  /** In place of the whole title bar. */
  header?(): ReactNode;
  className?: string;
  /** In place of the margins around the content. */
  contentClassName?: string;
  contentStyle?: CSSProperties;
  "data-test"?: string;
}

export interface DialogProps extends DialogLook {
  /** Escape, a click beside the dialog or its close button. */
  onClose(): void;
  hasCloseButton?: boolean;
  closesOnPressOutside?: boolean;
  children?: ReactNode;
}

const widths: Record<DialogSize, string> = {
  sm: "w-[400px]",
  md: "w-[560px]",
  lg: "w-[800px]",
  page: "h-full w-full max-w-[1200px]",
  fullScreen: "h-full w-full",
  content: "",
};

/** An open dialog; the caller renders it while it is open. Everything around it is out of reach meanwhile. */
export function Dialog({
  onClose,
  title,
  size = "md",
  width,
  height,
  maxWidth,
  hasCloseButton = Boolean(title),
  closesOnPressOutside = true,
  onCloseButtonPress = onClose,
  className = "",
  contentClassName,
  children,
  ...look
}: DialogProps): ReactElement {
  const veil = useRef<HTMLDivElement>(null);
  const titleId = useId();
  useInertSurroundings(veil, !look.dontBlur);
  useFocusInLayer(veil, !look.dontBlur);
  useEscapeHandler(onClose);
  const ownPresses = useOwnPresses();
  const isFullScreen = size === "fullScreen";
  const hasHeader = Boolean(title || hasCloseButton || look.showBackButton || look.header);
  const margins = contentClassName ?? (hasHeader ? "px-5 pt-1 pb-5" : "p-5");

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: there are a key and a button for it, too
    <div
      ref={veil}
      role="presentation"
      {...ownPresses}
      onMouseDown={(event) => {
        if (closesOnPressOutside && event.target === event.currentTarget) onClose();
      }}
      className={`fixed inset-0 z-50 flex animate-appear justify-center ${look.alignTop ? "items-start pt-[12vh]" : "items-center"} ${look.noOverlay ? "" : "bg-(--veil)"} ${isFullScreen ? "" : "p-6 max-xs:p-1.5"}`}
    >
      <div
        role="dialog"
        aria-modal={!look.dontBlur}
        aria-label={look["aria-label"]}
        aria-labelledby={title && !look.header ? titleId : undefined}
        data-test={look["data-test"]}
        tabIndex={-1}
        {...layerEvents}
        style={{ width, height, maxWidth }}
        className={`flex max-h-full min-h-0 min-w-0 flex-col overflow-hidden zq-clr-background-elevated zq-clr-content-primary ${look.noRadius || isFullScreen ? "" : "rounded-lg"} ${look.noShadow ? "" : "shadow-50"} ${widths[size]} ${className}`}
      >
        {look.header?.() ??
          (hasHeader && (
            <header className={`flex items-start gap-2 pt-4 pr-3.5 pb-1 ${look.showBackButton ? "pl-3.5" : "pl-5"}`}>
              {look.showBackButton && (
                <IconButton icon={ArrowLeftIcon} label={translate("Back")} onClick={() => onCloseButtonPress()} />
              )}
              <h2 id={titleId} className="min-w-0 flex-1 pt-0.5 font-semibold text-base [overflow-wrap:anywhere]">
                {title}
              </h2>
              {hasCloseButton && !look.showBackButton && (
                <IconButton
                  icon={CloseIcon}
                  label={translate("Close")}
                  className={look.closeButtonClassName}
                  data-test={look.closeButtonDataTest}
                  onClick={() => onCloseButtonPress()}
                />
              )}
            </header>
          ))}
        <div
          className={`min-h-0 flex-1 overflow-auto ${margins}`}
          style={{ overflowY: look.overflowY, ...look.contentStyle }}
        >
          <LayerBoundary>{children}</LayerBoundary>
        </div>
        {look.footer && <DialogFooter>{look.footer}</DialogFooter>}
      </div>
    </div>,
    document.body,
  );
}

export function DialogFooter({ children }: { children: ReactNode }): ReactElement {
  return <footer className="flex flex-wrap justify-end gap-2 px-5 pb-5">{children}</footer>;
}

/** For buttons that belong to the content: they stay in sight while it is scrolled. */
export const StickyFooter = ({ children }: { children: ReactNode }): ReactElement => (
  <footer className="sticky bottom-0 flex min-h-16 items-center justify-end gap-2 border-t zq-clr-background-elevated zq-clr-border px-5 py-3">
    {children}
  </footer>
);
