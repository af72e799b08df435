/*
 * Gives the legend its building blocks: sections that fold, switches with a colour sample, and
 * labelled sliders. A section remembers by itself whether it is open. Switches and sliders hold no
 * value of their own: they show what the caller passes in and report through `onChange`, so
 * nothing moves until the caller renders again.
 */
import { type ReactElement, type ReactNode, useId, useState } from "react";
import { Slider } from "#client/ui/controls/slider.tsx";
import { CheckIcon, ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";

export interface GraphLegendSectionProps {
  /**
   * Also part of the `data-test` name, which therefore changes with the wording or language of the
   * title.
   */
  title: string;
  children: ReactNode;
  defaultExpanded?: boolean;
}

export function GraphLegendSection({
  title,
  children,
  defaultExpanded = false,
}: GraphLegendSectionProps): ReactElement {
  // `defaultExpanded` counts at the first render only. Folding takes the children out of the tree,
  // so state they hold is lost.
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const Indicator = isExpanded ? ChevronDownIcon : ChevronRightIcon;
  return (
    <section>
      <button
        type="button"
        aria-expanded={isExpanded}
        data-test={`Graph Viewer ${title} Section Toggle Button`}
        onClick={() => setExpanded(!isExpanded)}
        className="flex h-8 w-full items-center justify-between rounded-sm px-2 pt-1 font-semibold text-xs zq-clr-content-tertiary tracking-[0.02em] hover:zq-clr-content-primary"
      >
        {title}
        <Indicator size={14} />
      </button>
      {isExpanded && children}
    </section>
  );
}

export interface GraphLegendToggleProps {
  label: string;
  /** A CSS colour. Without one there is an empty space. */
  color?: string;
  checked: boolean;
  /**
   * Zero is shown as a number; only undefined leaves the place empty.
   */
  count?: number;
  /**
   * The sample is a short line instead of a dot.
   */
  isEdge?: boolean;
  /**
   * Has an effect only together with `isEdge`.
   */
  dashed?: boolean;
  onChange(): void;
}

/** A click shows or hides one kind. */
export function GraphLegendToggle({
  label,
  color,
  checked,
  count,
  isEdge,
  dashed,
  onChange,
}: GraphLegendToggleProps): ReactElement {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      data-test={`Graph Viewer ${label} Toggle Button`}
      onClick={onChange}
      className={`flex h-[30px] w-full items-center gap-2.5 rounded-sm px-2 hover:zq-clr-background-secondary ${checked ? "font-medium" : "zq-clr-content-tertiary"}`}
    >
      <span className="grid w-4 shrink-0 place-items-center">
        {color &&
          (isEdge ? (
            <span className={`w-4 border-t-2 ${dashed ? "border-dashed" : ""}`} style={{ borderColor: color }} />
          ) : (
            <span className="size-2 rounded-full" style={{ background: color }} />
          ))}
      </span>
      <span className="min-w-0 flex-1 truncate text-start">{label}</span>
      {count !== undefined && (
        <span className="font-normal text-sm zq-clr-content-tertiary tabular-nums">{count.toLocaleString()}</span>
      )}
      <span className="w-3.5 shrink-0">{checked && <CheckIcon size={14} />}</span>
    </button>
  );
}

export interface GraphLegendSliderProps {
  label: string;
  value: number;
  min: number;
  max: number;
  /**
   * Decides the display as well: from 1 up the value is shown as it is, below that with one
   * decimal, so 1.25 at a step of 0.05 does not appear in full.
   */
  step?: number;
  onChange(value: number): void;
}

/**
 * `range` carries `min`, `max` and `onChange` on to the slider unchanged.
 */
export function GraphLegendSlider({ label, value, step = 0.01, ...range }: GraphLegendSliderProps): ReactElement {
  // Ties the slider to its visible label for screen readers, and differs for each slider on the
  // page.
  const id = useId();
  return (
    <div className="px-2 pt-1 pb-3">
      <div className="mb-2 flex justify-between">
        <span id={id}>{label}</span>
        <span className="text-sm zq-clr-content-tertiary tabular-nums">{step >= 1 ? value : value.toFixed(1)}</span>
      </div>
      <Slider {...range} value={value} step={step} aria-labelledby={id} className="w-full" />
    </div>
  );
}
