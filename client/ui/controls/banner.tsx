/*
 * Shows notices in two shapes that share one set of kinds. The kind picks the background and the
 * icon's colour from two tables, so a banner and a box of the same kind look alike. Only the
 * banner also turns its kind into a role for screen readers, and only it can hold an action and a
 * close button. Neither keeps state: whoever renders a notice decides when it goes.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CloseIcon } from "../icons/icons.ts";
import type { Icon } from "../icons/make_icon.tsx";
import { IconButton } from "./button.tsx";

export type NoticeKind = "neutral" | "success" | "warning" | "error";

/**
 * Both tables are records over all of `NoticeKind`, so a new kind does not compile until each has
 * an entry for it.
 */
const looks: Record<NoticeKind, string> = {
  neutral: "zq-clr-background-accent",
  success: "zq-clr-background-success",
  warning: "zq-clr-background-warning",
  error: "zq-clr-background-danger",
};
const iconColors: Record<NoticeKind, string> = {
  neutral: "zq-clr-content-accent",
  success: "zq-clr-content-success",
  warning: "zq-clr-content-warning",
  error: "zq-clr-content-danger",
};

export interface BannerProps {
  /**
   * Without an icon, the background alone shows the kind to the eye.
   */
  theme?: NoticeKind;
  icon?: Icon;
  text: ReactNode;
  /** A button that deals with it. */
  action?: ReactNode;
  /** Shows a close button. */
  onClose?(): void;
  /**
   * The close button takes it with an ending: "offline" makes "offline-close". Without it, neither
   * has a test name.
   */
  dataTest?: string;
}

/** A strip over the full width of the page, for what holds for all of it. */
export function Banner({
  theme = "neutral",
  icon: BannerIcon,
  text,
  action,
  onClose,
  dataTest,
}: BannerProps): ReactElement {
  // Screen readers interrupt for an alert, but read a status when they are done speaking. So only
  // errors break in.
  return (
    <div
      role={theme === "error" ? "alert" : "status"}
      data-test={dataTest}
      className={`flex min-h-10 items-center justify-center gap-2.5 px-3 py-1.5 text-ui max-sm:flex-wrap ${looks[theme]}`}
    >
      {BannerIcon && <BannerIcon size={16} className={iconColors[theme]} />}
      <span className="min-w-0 max-sm:flex-[1_1_70%]">{text}</span>
      {/* Below the text where both have no room. */}
      {action && <span className="flex gap-2.5 max-sm:order-1 max-sm:basis-full">{action}</span>}
      {onClose && (
        <IconButton
          icon={CloseIcon}
          label={translate("Close")}
          size="small"
          data-test={dataTest && `${dataTest}-close`}
          onClick={onClose}
        />
      )}
    </div>
  );
}

export interface CalloutBoxProps {
  theme?: NoticeKind;
  /** Above the text, in strong letters. */
  label?: ReactNode;
  icon?: Icon;
  className?: string;
  children?: ReactNode;
}

/** A notice among other content. */
export function CalloutBox({
  theme = "neutral",
  label,
  icon: CalloutIcon,
  className = "",
  children,
}: CalloutBoxProps): ReactElement {
  // It has no role, so it is read in its place among the content. The label gets no empty line
  // when it is left out.
  return (
    <div className={`flex gap-2.5 rounded-md px-3.5 py-3 text-ui ${looks[theme]} ${className}`}>
      {CalloutIcon && <CalloutIcon size={16} className={`mt-px ${iconColors[theme]}`} />}
      <div className="min-w-0 flex-1">
        {label && <div className="font-semibold">{label}</div>}
        {children}
      </div>
    </div>
  );
}
