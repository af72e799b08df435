/*
 * Draws an on/off switch as a button with the `switch` role. It keeps no state: a click reports
 * the opposite of `checked`, and the knob moves once the caller passes the new value.
 */
import type { ReactElement } from "react";

export interface SwitchProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  id?: string;
  "aria-label"?: string;
  "aria-labelledby"?: string;
  "aria-describedby"?: string;
  "data-test"?: string;
}

/** Takes effect at once, without a button that saves. */
export function Switch({ checked, onChange, ...rest }: SwitchProps): ReactElement {
  // The knob travels 14 pixels: 34 of width less 4 of padding and 16 of knob. A change to one of
  // these sizes needs a new `translate-x`, in both writing directions.
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      onClick={() => onChange(!checked)}
      className={`inline-flex h-5 w-[34px] shrink-0 items-center rounded-full px-0.5 transition-colors disabled:opacity-50 ${checked ? "bg-(--content-accent)" : "bg-(--border-control)"}`}
      {...rest}
    >
      <span
        className={`size-4 rounded-full bg-(--background-elevated) shadow-10 transition-transform ${checked ? "translate-x-3.5 rtl:-translate-x-3.5" : ""}`}
      />
    </button>
  );
}
