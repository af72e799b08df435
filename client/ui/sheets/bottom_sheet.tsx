import { type CSSProperties, type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useKeyboardHeight } from "../hooks/use_keyboard_height.ts";
import { useLatestRef } from "../hooks/use_latest_ref.ts";
import { DialogFooter } from "../popups/dialog.tsx";
import { useEscapeHandler } from "../popups/escape_handlers.ts";
import { LayerBoundary } from "../popups/layer_boundary.tsx";
import { layerEvents, useFocusInLayer, useInertSurroundings } from "../popups/layer_focus.ts";
import type { PopupOptions } from "../popups/popup_hosts.ts";
import { BottomSheetSnapPoints } from "./snap_points.ts";
import { useSheetDrag } from "./use_sheet_drag.ts";

export interface BottomSheetProps {
  open: boolean;
  /** It has slid out of sight. If it is still open when this is over, it comes back. */
  onClose(): unknown;
  height?: CSSProperties["height"];
  /** Stays in place while the content scrolls. */
  header?(): ReactNode;
  footer?: ReactNode;
  headerOnlyDrag?: boolean;
  /** See `BottomSheetSnapPoints`. "auto": open and closed. */
  snapPoints?: readonly number[] | "auto";
  onSnap?(fraction: number): void;
  closeOnBackdropTap?: boolean;
  /** What the key or gesture for going back does, where that is not closing. */
  onMobileBack?(): void;
  /** Stands on the screen's keyboard, not behind it. */
  adjustForKeyboard?: boolean;
  className?: string;
  sectionStyle?: CSSProperties;
  contentStyle?: CSSProperties;
  "aria-label"?: string;
  "data-test"?: string;
  children?: ReactNode;
}

/** Takes its shadow out of sight too. */
const BEYOND_CLOSED_PX = 16;
/** The end of a transition is not told in a hidden window, or when there was no way left to go. */
const LONGEST_SLIDE_MS = 500;

/** A dialog for the thumb: it comes from the lower edge and is dragged away. */
export function BottomSheet(props: BottomSheetProps): ReactElement | null {
  return props.open ? <OpenSheet {...props} /> : null;
}

function OpenSheet({
  onClose,
  height = "auto",
  snapPoints,
  closeOnBackdropTap = true,
  adjustForKeyboard = true,
  className = "",
  ...props
}: BottomSheetProps): ReactElement {
  const layer = useRef<HTMLDivElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const header = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const points = new BottomSheetSnapPoints(snapPoints === "auto" ? undefined : snapPoints);
  const [index, setIndex] = useState(0);
  const isClosing = index === points.lastIndex;
  const keyboardHeight = useKeyboardHeight();

  const snapTo = (wanted: number) => {
    const next = points.clampIndex(wanted);
    setIndex(next);
    props.onSnap?.(points.at(next));
  };
  const close = () => snapTo(points.lastIndex);
  const { offset, handlers } = useSheetDrag({
    ...{ sheet, header, content },
    headerOnlyDrag: props.headerOnlyDrag,
    isFullyShown: index === 0,
    onRelease: (distance) => snapTo(points.indexOfNearest(points.at(index) + distance / sheet.current!.offsetHeight)),
  });
  useInertSurroundings(layer);
  useFocusInLayer(layer, true);
  useEscapeHandler(props.onMobileBack ?? close);

  const latestOnClose = useLatestRef(onClose);
  useEffect(() => {
    if (!isClosing) return;
    const waiting = new AbortController();
    const stopWaiting = () => {
      clearTimeout(timer);
      waiting.abort();
    };
    const finish = async () => {
      stopWaiting();
      await latestOnClose.current();
      setIndex(0);
    };
    const timer = setTimeout(finish, LONGEST_SLIDE_MS);
    sheet.current?.addEventListener("transitionend", ({ target }) => target === sheet.current && finish(), waiting);
    return stopWaiting;
  }, [isClosing, latestOnClose]);

  const shift = `max(0px, ${points.at(index) * 100}% + ${offset ?? (isClosing ? BEYOND_CLOSED_PX : 0)}px)`;
  return createPortal(
    <div
      ref={layer}
      role="presentation"
      onPointerDown={(event) => closeOnBackdropTap && event.target === event.currentTarget && close()}
      style={{ paddingBottom: adjustForKeyboard ? keyboardHeight : 0 }}
      className={`fixed inset-0 z-50 flex animate-appear items-end justify-center overflow-clip pt-10 transition-colors duration-200 ${isClosing ? "" : "bg-(--veil)"}`}
    >
      <div
        ref={sheet}
        role="dialog"
        aria-modal
        aria-label={props["aria-label"]}
        data-test={props["data-test"]}
        tabIndex={-1}
        {...layerEvents}
        {...handlers}
        style={{ "--shift": shift, height, ...props.sectionStyle } as CSSProperties}
        className={`flex max-h-full w-full max-w-[640px] starting:translate-y-full translate-y-(--shift) flex-col rounded-t-lg zq-clr-background-elevated pb-[env(safe-area-inset-bottom)] zq-clr-content-primary shadow-50 ${offset === undefined ? "transition-[translate] duration-200" : "select-none"} ${className}`}
      >
        <div ref={header} className="shrink-0 cursor-grab touch-none select-none px-5 pb-2">
          <div className="mx-auto my-2 h-1 w-9 rounded-full bg-(--border-strong)" />
          {props.header?.()}
        </div>
        <div
          ref={content}
          className="min-h-0 flex-1 overflow-auto overscroll-contain px-5 pb-5"
          style={props.contentStyle}
        >
          <LayerBoundary>{props.children}</LayerBoundary>
        </div>
        {props.footer && <DialogFooter>{props.footer}</DialogFooter>}
      </div>
    </div>,
    document.body,
  );
}

export interface BottomSheetHostProps extends Pick<BottomSheetProps, "onClose" | "children"> {
  options: PopupOptions;
}

/** What was handed to a popup host, as a sheet. */
export function BottomSheetHost({ options, ...sheet }: BottomSheetHostProps): ReactElement {
  const { title, footer, contentStyle, allowClickOutsideToCancel, bottomSheetProps } = options;
  return (
    <BottomSheet
      open
      header={options.header ?? (() => title && <h2 className="font-semibold text-base">{title}</h2>)}
      footer={footer}
      className={options.bottomSheetContainerClassName}
      contentStyle={contentStyle}
      closeOnBackdropTap={allowClickOutsideToCancel}
      aria-label={typeof title === "string" ? title : options["aria-label"]}
      data-test={options["data-test"]}
      {...bottomSheetProps}
      {...sheet}
    />
  );
}
