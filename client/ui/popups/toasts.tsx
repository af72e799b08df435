import type { ReactElement } from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "../controls/button.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import {
  AlertTriangleIcon,
  CircleAlertIcon,
  CloseIcon,
  InfoIcon,
  LearnPdfReviewCheckOutlineIcon,
} from "../icons/icons.ts";
import type { Icon } from "../icons/make_icon.tsx";
import { keepToasts, letToastsGo, shownToasts, type Toast, type ToastKind, toast } from "./toast.ts";

const looks: Record<ToastKind, { icon: Icon; color: string }> = {
  info: { icon: InfoIcon, color: "zq-clr-content-secondary" },
  success: { icon: LearnPdfReviewCheckOutlineIcon, color: "zq-clr-content-success" },
  warning: { icon: AlertTriangleIcon, color: "zq-clr-content-warning" },
  error: { icon: CircleAlertIcon, color: "zq-clr-content-danger" },
};

export function Toasts(): ReactElement {
  const toasts = useReactive(() => shownToasts.get(), [], "Toasts");
  return createPortal(
    // The region is there before its first message: screen readers speak only of changes.
    <section
      aria-label={translate("Messages")}
      aria-live="polite"
      data-stays-reachable
      data-window-region={toasts.length > 0 || undefined}
      onPointerEnter={keepToasts}
      onPointerLeave={letToastsGo}
      onFocus={keepToasts}
      onBlur={letToastsGo}
      // Above what screens have at their foot, and the tutor's field; beside a dialog, away from its buttons, which may stand as low.
      className="pointer-events-none fixed right-4 bottom-[calc(8px+anchor(--chat-field_top,56px))] z-60 flex w-[340px] max-w-[calc(100vw-32px)] flex-col gap-2 [#root[inert]~&]:right-auto [#root[inert]~&]:bottom-2 [#root[inert]~&]:left-4"
    >
      {toasts.map((each) => (
        <ToastCard key={each.id} toast={each} />
      ))}
    </section>,
    document.body,
  );
}

function ToastCard({ toast: { id, kind, text, onClick, action } }: { toast: Toast }): ReactElement {
  const { icon: KindIcon, color } = looks[kind];
  const close = () => {
    toast.dismiss(id);
    // What goes from under the pointer or the focus does not tell that they have left.
    letToastsGo();
  };
  const closeAnd = (run: () => void) => () => {
    close();
    run();
  };
  return (
    <div
      role={kind === "error" ? "alert" : undefined}
      data-test={`toast-${kind}`}
      className="pointer-events-auto flex animate-appear items-start gap-2.5 rounded-md zq-clr-background-elevated py-2 pr-2 pl-3 text-ui shadow-50"
    >
      <KindIcon size={16} className={`mt-1.5 ${color}`} />
      {/* A long button goes below the text. */}
      <div className="flex min-w-0 flex-1 flex-wrap justify-end gap-x-2.5">
        {onClick ? (
          <button
            type="button"
            onClick={closeAnd(onClick)}
            className="flex-[1_1_150px] py-1.5 text-left hover:underline"
          >
            {text}
          </button>
        ) : (
          <span className="flex-[1_1_150px] whitespace-pre-line py-1.5 [overflow-wrap:anywhere]">{text}</span>
        )}
        {action && (
          <button
            type="button"
            onClick={closeAnd(action.run)}
            className="h-[30px] shrink-0 rounded-sm px-2 font-medium zq-clr-content-accent hover:zq-clr-background-accent"
          >
            {action.label}
          </button>
        )}
      </div>
      <IconButton icon={CloseIcon} label={translate("Close")} size="small" className="mt-[3px]" onClick={close} />
    </div>
  );
}
