/*
 * Wraps a native range input, reports its value as a number and paints the part of the track up to
 * the value. The caller must store what `onChange` reports, as the input is controlled.
 */
import type { KeyboardEventHandler, ReactElement } from "react";

export interface SliderProps {
  min: number;
  max: number;
  step?: number;
  value: number;
  onChange(value: number): void;
  onKeyDown?: KeyboardEventHandler<HTMLInputElement>;
  disabled?: boolean;
  className?: string;
  "aria-label"?: string;
  "aria-labelledby"?: string;
  "data-test"?: string;
}

export function Slider({ onChange, className = "", ...rest }: SliderProps): ReactElement {
  // A value of 15 between 10 and 20 gives 50%. Where `min` equals `max`, the tiny divisor prevents
  // 0/0, which would put NaN into the gradient.
  const filled = `${((rest.value - rest.min) / Math.max(1e-9, rest.max - rest.min)) * 100}%`;
  return (
    <input
      type="range"
      onChange={(event) => onChange(event.target.valueAsNumber)}
      className={`h-1 w-40 cursor-pointer appearance-none rounded-full outline-offset-8 disabled:opacity-50 [&::-webkit-slider-thumb]:size-4 [&::-webkit-slider-thumb]:appearance-none [&::-webkit-slider-thumb]:rounded-full [&::-webkit-slider-thumb]:bg-(--content-accent) ${className}`}
      style={{
        background: `linear-gradient(to right, var(--content-accent) ${filled}, var(--border-strong) ${filled})`,
      }}
      {...rest}
    />
  );
}
