import type { ButtonHTMLAttributes, MouseEventHandler, ReactElement, ReactNode, Ref } from "react";
import type { Icon } from "../icons/make_icon.tsx";
import type { Placement } from "../popups/placement.ts";
import { KeyHint } from "./key_hint.tsx";
import { Spinner } from "./spinner.tsx";
import { Tooltip } from "./tooltip.tsx";

/** One "primary" a screen, for what most people came to do. "danger" is for what cannot be taken back. */
export type ButtonKind = "primary" | "outline" | "quiet" | "danger";
export type ButtonSize = "small" | "medium" | "large";

interface NativeButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "children"> {
  ref?: Ref<HTMLButtonElement>;
  "data-test"?: string;
}

export interface ButtonProps extends NativeButtonProps {
  kind?: ButtonKind;
  size?: ButtonSize;
  /** Stands before the text. While `isLoading`, a spinner takes its place and the button does nothing. */
  startEnhancer?: Icon;
  endEnhancer?: Icon;
  isLoading?: boolean;
  /** The keys that do the same, such as "Mod+Enter". */
  shortcut?: string;
  /** For a quiet button at the start of a row: its words begin where the text above them does. */
  isInLine?: boolean;
  children?: ReactNode;
}

const looksByKind: Record<ButtonKind, string> = {
  primary:
    "border-transparent bg-(--content-accent) zq-clr-content-on-accent enabled:hover:bg-[color-mix(in_srgb,var(--content-accent)_88%,var(--content-primary))]",
  outline:
    "zq-clr-border-strong zq-clr-background-primary zq-clr-content-primary enabled:hover:zq-clr-background-secondary",
  quiet:
    "border-transparent bg-transparent zq-clr-content-secondary enabled:hover:zq-clr-background-tertiary enabled:hover:zq-clr-content-primary",
  danger:
    "border-transparent bg-(--danger) zq-clr-content-on-accent enabled:hover:bg-[color-mix(in_srgb,var(--danger)_88%,var(--content-primary))]",
};

/** Takes the room before the words back. */
const marginsInLine: Record<ButtonSize, string> = { small: "-ms-2.5", medium: "-ms-3", large: "-ms-4" };

const looksBySize: Record<ButtonSize, string> = {
  small: "h-[26px] px-2.5 text-sm gap-1.5",
  medium: "h-[30px] px-3 text-ui gap-[7px]",
  large: "h-9 px-4 text-md gap-2",
};

export function Button({
  kind = "outline",
  size = "medium",
  startEnhancer: Start,
  endEnhancer: End,
  isLoading = false,
  shortcut,
  isInLine = false,
  disabled,
  className = "",
  children,
  onClick,
  ...rest
}: ButtonProps): ReactElement {
  const iconSize = size === "small" ? 14 : size === "large" ? 16 : 15;
  return (
    <button
      type="button"
      disabled={disabled}
      aria-busy={isLoading || undefined}
      // Not disabled while it loads: a disabled button would lose the focus. Its form must not be sent again either.
      onClick={isLoading ? (event) => event.preventDefault() : onClick}
      className={`inline-flex shrink-0 items-center justify-center whitespace-nowrap rounded-sm border font-medium transition-colors disabled:opacity-50 ${looksBySize[size]} ${looksByKind[kind]} ${isInLine ? marginsInLine[size] : ""} ${className}`}
      {...rest}
    >
      {isLoading ? <Spinner size={iconSize} /> : Start && <Start size={iconSize} />}
      {children}
      {End && <End size={iconSize} />}
      {shortcut && <KeyHint keys={shortcut} isOnButton />}
    </button>
  );
}

export interface IconButtonProps extends NativeButtonProps {
  icon: Icon;
  /** Says what the button does, to eyes in a tooltip and to screen readers. */
  label: string;
  shortcut?: string;
  size?: ButtonSize;
  /** The button switches something that is on now. */
  isActive?: boolean;
  tooltipPlacement?: Placement;
  onClick?: MouseEventHandler<HTMLButtonElement>;
}

const iconButtonBoxes: Record<ButtonSize, string> = { small: "size-6", medium: "size-[30px]", large: "size-9" };
const iconButtonIconSizes: Record<ButtonSize, number> = { small: 14, medium: 16, large: 20 };

export function IconButton({
  icon: IconHandle,
  label,
  shortcut,
  size = "medium",
  isActive,
  tooltipPlacement,
  className = "",
  ...rest
}: IconButtonProps): ReactElement {
  return (
    <Tooltip label={label} shortcut={shortcut} placement={tooltipPlacement}>
      <button
        type="button"
        aria-label={label}
        aria-pressed={isActive}
        className={`grid shrink-0 place-items-center rounded-sm transition-colors enabled:hover:zq-clr-background-tertiary enabled:hover:zq-clr-content-primary disabled:opacity-50 aria-expanded:zq-clr-background-tertiary ${isActive ? "zq-clr-background-tertiary zq-clr-content-primary" : "zq-clr-content-secondary"} ${iconButtonBoxes[size]} ${className}`}
        {...rest}
      >
        <IconHandle size={iconButtonIconSizes[size]} />
      </button>
    </Tooltip>
  );
}
