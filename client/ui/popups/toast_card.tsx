/*
 * Draws one toast: the icon of its kind, its text, and buttons for its action and for closing. The
 * kind picks icon and color from `looks`. The text is itself a button when the toast has an
 * `onClick`, else plain text that keeps its line breaks. Whichever button is pressed, the toast is
 * dismissed, and the callback of the toast, if that button has one, runs after that.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "../controls/button.tsx";
import {
  AlertTriangleIcon,
  CircleAlertIcon,
  CloseIcon,
  InfoIcon,
  LearnPdfReviewCheckOutlineIcon,
} from "../icons/icons.ts";
import type { Icon } from "../icons/make_icon.tsx";
import { letToastsGo, type Toast, type ToastKind, toast } from "./toast.ts";

/**
 * Typed as a Record over `ToastKind`, so a new kind does not compile until it has an entry here.
 */
const looks: Record<ToastKind, { icon: Icon; color: string }> = {
  info: { icon: InfoIcon, color: "zq-clr-content-secondary" },
  success: { icon: LearnPdfReviewCheckOutlineIcon, color: "zq-clr-content-success" },
  warning: { icon: AlertTriangleIcon, color: "zq-clr-content-warning" },
  error: { icon: CircleAlertIcon, color: "zq-clr-content-danger" },
};

export function ToastCard({ toast: { id, kind, text, onClick, action } }: { toast: Toast }): ReactElement {
  const { icon: KindIcon, color } = looks[kind];
  const close = () => {
    toast.dismiss(id);
    // What goes from under the pointer or the focus does not tell that they have left.
    letToastsGo();
  };
  // Closing comes first, so the toast is already dismissed if `run` throws or shows another toast.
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
            className="flex-[1_1_150px] py-1.5 text-start hover:underline"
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
