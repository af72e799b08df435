import { type KeyboardEvent, type ReactElement, useState } from "react";
import { useUnwrittenWork } from "../hooks/use_unwritten_work.ts";

export interface NumberFieldProps {
  value: number;
  onChange(value: number): void;
  /** Whole numbers from here to `max`. */
  min: number;
  max: number;
  disabled?: boolean;
  className?: string;
  "aria-label"?: string;
  "aria-labelledby"?: string;
  "data-test"?: string;
}

/**
 * What is typed counts on Enter and on leaving: of "2.5" the 2 must not count. Then the field shows the value again,
 * whatever was typed. It is no field of the browser's for numbers, which change while one scrolls over them.
 */
export function NumberField({ value, onChange, min, max, className = "", ...rest }: NumberFieldProps): ReactElement {
  const [typed, setTyped] = useState<string>();
  const take = () => {
    const next = typed === undefined ? undefined : wholeNumberIn(typed, min, max);
    setTyped(undefined);
    if (next !== undefined && next !== value) onChange(next);
  };
  useUnwrittenWork(() => typed !== undefined, take);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (event.key === "Enter") take();
    if (!step) return;
    event.preventDefault();
    const next = (wholeNumberIn(typed ?? "", min, max) ?? value) + step;
    setTyped(undefined);
    if (next >= min && next <= max) onChange(next);
  };
  return (
    <input
      type="text"
      inputMode="numeric"
      role="spinbutton"
      aria-valuenow={value}
      aria-valuemin={min}
      aria-valuemax={max}
      value={typed ?? String(value)}
      onChange={({ target }) => setTyped(target.value)}
      onFocus={({ target }) => target.select()}
      onBlur={take}
      onKeyDown={onKeyDown}
      className={`h-[30px] w-16 shrink-0 rounded-sm border zq-clr-border-strong zq-clr-background-primary px-2.5 text-end text-ui tabular-nums outline-none transition-colors focus:zq-clr-border-accent focus:shadow-[0_0_0_3px_var(--background-accent)] disabled:opacity-50 ${className}`}
      {...rest}
    />
  );
}

/** Nothing for what is no whole number, or beyond the range. */
function wholeNumberIn(text: string, min: number, max: number): number | undefined {
  const number = /^\s*[+-]?\d+\s*$/.test(text) ? Number(text) : Number.NaN;
  return number >= min && number <= max ? number : undefined;
}
