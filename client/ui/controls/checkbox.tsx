/*
 * Draws a checkbox whose state belongs to the caller: a click only reports the wanted value, and
 * the box changes when `checked` comes back changed. The real input lies under the mark with its
 * native look removed, so keyboard, focus and forms work as usual. The mark itself lets clicks
 * through to it.
 */
import type { ReactElement, ReactNode } from "react";

export interface CheckboxProps {
  checked: boolean;
  /** It stands for several things, of which only some are on. */
  isPartial?: boolean;
  onChange(checked: boolean): void;
  /** Stands beside the box and switches it too. Without it, give an `aria-label`. */
  label?: ReactNode;
  /**
   * Lies inside the label element, so a click on it switches the box as well.
   */
  hint?: ReactNode;
  disabled?: boolean;
  className?: string;
  "aria-label"?: string;
  "data-test"?: string;
}

/**
 * `className` goes to the outer label, while the remaining props, such as `aria-label`, land on
 * the input.
 */
export function Checkbox({
  checked,
  isPartial = false,
  onChange,
  label,
  hint,
  disabled,
  className = "",
  ...rest
}: CheckboxProps): ReactElement {
  // The check mark has to follow the input as its sibling, since `peer-checked` shows it by the
  // input's own state.
  return (
    <label
      className={`inline-flex items-start gap-2 text-ui ${disabled ? "opacity-50" : "cursor-pointer"} ${className}`}
    >
      <span className="relative my-px grid size-4 shrink-0 place-items-center">
        <input
          type="checkbox"
          ref={(box) => {
            // HTML has no attribute for this state, so it is set on the element. The function is a
            // new one at each render, so React calls it again and the state follows `isPartial`,
            // even after a click has made the browser clear it. The box can be null when React
            // detaches the ref.
            if (box) box.indeterminate = isPartial;
          }}
          checked={checked}
          disabled={disabled}
          onChange={(event) => onChange(event.target.checked)}
          className="peer absolute inset-0 cursor-[inherit] appearance-none rounded-[5px] border-[1.5px] border-(--border-control) zq-clr-background-primary transition-colors checked:border-transparent checked:bg-(--content-accent) indeterminate:border-transparent indeterminate:bg-(--content-accent)"
          {...rest}
        />
        {isPartial ? (
          <span className="pointer-events-none relative h-0.5 w-2 rounded-full bg-(--content-on-accent)" />
        ) : (
          <CheckMark className="pointer-events-none relative hidden zq-clr-content-on-accent peer-checked:block" />
        )}
      </span>
      {(label || hint) && (
        <span className="flex flex-col">
          <span>{label}</span>
          {hint && <span className="text-sm zq-clr-content-tertiary">{hint}</span>}
        </span>
      )}
    </label>
  );
}

/**
 * The stroke takes the colour of the surrounding text, and the view box scales the 12 unit path to
 * any `size`.
 */
export function CheckMark({ size = 12, className = "" }: { size?: number; className?: string }): ReactElement {
  return (
    <svg
      aria-hidden
      width={size}
      height={size}
      viewBox="0 0 12 12"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.75}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={className}
    >
      <path d="m2.5 6.5 2.5 2.5 4.5-5.5" />
    </svg>
  );
}
