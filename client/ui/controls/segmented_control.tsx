/*
 * Shows a row of buttons of which one is pressed, with a box that slides behind it. The caller
 * owns `value`; a click goes through `choose` to `onSelect`, and the next render finds the chosen
 * index from the new value. The box is positioned from the measured place of the chosen button, so
 * `measure` runs after renders and when the row is resized. `themes` supplies the classes, and how
 * far the box reaches past the button.
 */
import { type ReactElement, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useResizeObserver } from "../hooks/use_resize_observer.ts";
import { Tooltip } from "./tooltip.tsx";

export interface SegmentedControlSegment<V> {
  /** Compared by identity. A segment without one cannot be chosen; 0, "" and false are values. */
  value?: V;
  label: string;
  tooltip?: string;
  icon?: ReactNode;
  /**
   * The button is marked with `aria-disabled` and not with `disabled`, so it still gets clicks;
   * `choose` is what ignores them.
   */
  disabled?: boolean;
  /**
   * Hides the text of this one segment. The label remains as the `aria-label` of its button.
   */
  hideLabel?: boolean;
  /**
   * Also serves as the React key, so it must be unique within one control.
   */
  datacy?: string;
}

interface SegmentedControlTheme {
  row: string;
  indicator: string;
  segment: string;
  chosen: string;
  /** How far the indicator reaches beyond the chosen segment, in pixels. */
  reach: number;
}

/** A lighter ground in the dark. Who asks for more contrast has white lines there, and white words: those stand in a frame. */
export const LIFTED =
  "rounded-sm zq-clr-background-elevated dark:bg-(--border-strong) contrast-more:border contrast-more:zq-clr-border-strong contrast-more:zq-clr-background-primary! forced-colors:zq-clr-background-primary!";

/**
 * `satisfies` checks each entry but keeps the literal keys, from which the `theme` prop takes its
 * permitted names.
 */
const themes = {
  basic: {
    row: "w-full gap-2 rounded-md p-1 zq-clr-background-tertiary",
    indicator: `border zq-clr-border-strong ${LIFTED}`,
    segment: "flex-1 px-1.5 py-[3px] text-ui",
    chosen: "",
    reach: 1,
  },
  clean_primary_inline: {
    row: "w-max gap-4 rounded-md border p-1 zq-clr-background-primary",
    indicator: "rounded-sm border zq-clr-border-accent zq-clr-background-primary",
    segment: "flex-1 px-1.5 py-[3px] font-medium text-md",
    chosen: "",
    reach: 6,
  },
  pill: {
    row: "w-max min-w-0! max-w-full shrink-0 flex-wrap justify-start! gap-0.5 rounded-md p-[3px] zq-clr-background-tertiary",
    indicator: `shadow-10 ${LIFTED}`,
    segment: "px-3 py-[5px] font-medium text-ui [&_svg]:zq-clr-content-tertiary",
    chosen: "font-semibold [&[aria-pressed=true]_svg]:zq-clr-content-accent",
    reach: 0,
  },
  primary: {
    row: "w-full gap-1 rounded-sm border p-1 zq-clr-background-secondary",
    indicator: "rounded-sm border zq-clr-border-accent zq-clr-background-primary",
    segment: "flex-1 px-1.5 py-[3px] font-medium text-sm",
    chosen: "",
    reach: 2,
  },
} satisfies Record<string, SegmentedControlTheme>;

export interface SegmentedControlProps<V> {
  segments: readonly SegmentedControlSegment<V>[];
  value: V;
  /** Also called for the segment that is chosen already. The control shows whatever `value` says. */
  onSelect(value: V): void;
  theme?: keyof typeof themes;
  /** Icons only; the labels show as tooltips. */
  hideLabels?: boolean;
  compact?: boolean;
  "aria-label"?: string;
}

/**
 * Pixels, relative to the row. It is passed as the inline style of the indicator, so the names
 * must stay CSS properties.
 */
interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export function SegmentedControl<V>({
  segments,
  value,
  onSelect,
  theme = "basic",
  hideLabels = false,
  compact = false,
  "aria-label": label,
}: SegmentedControlProps<V>): ReactElement {
  const look: SegmentedControlTheme = themes[theme];
  const row = useRef<HTMLDivElement>(null);
  const [indicator, setIndicator] = useState<Box>();
  // The check for `undefined` keeps a segment without a value from matching when `value` is itself
  // undefined. With no match the index is -1, and no indicator is drawn.
  const chosenIndex = segments.findIndex((segment) => segment.value !== undefined && segment.value === value);

  const measure = () => {
    // Buttons come in document order, which is the order of `segments`, so the index carries over.
    // Index -1 gives undefined, which clears the indicator.
    const segment = row.current?.querySelectorAll<HTMLElement>(":scope [data-segment]")[chosenIndex];
    const next = segment && boxAround(segment, look.reach);
    // Returning the old object when nothing moved lets React skip the update. A new but equal box
    // would cause a render, the effect would measure again, and this would never end.
    setIndicator((before) => (isSameBox(before, next) ? before : next));
  };
  // After every render: other labels change the widths without a change of the row's size.
  useLayoutEffect(measure);
  // Catches a change of the row's size that comes without a render, such as a narrower window.
  useResizeObserver(row, measure);

  const choose = (segment: SegmentedControlSegment<V>) => {
    // A value of 0, an empty string or false passes, because the test is for `undefined` and not
    // for truth.
    if (!segment.disabled && segment.value !== undefined) onSelect(segment.value);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look of its own
    <div
      ref={row}
      role="group"
      aria-label={label}
      className={`relative isolate flex min-w-max items-center justify-evenly ${look.row} ${compact ? "gap-0.5!" : ""}`}
    >
      {indicator && (
        <div
          aria-hidden
          className={`absolute -z-10 transition-all duration-200 ease-[cubic-bezier(0.4,0,0.2,1)] ${look.indicator}`}
          style={indicator}
        />
      )}
      {segments.map((segment, index) => {
        const isChosen = index === chosenIndex;
        const isLabelHidden = hideLabels || segment.hideLabel;
        // Without a `datacy` the name comes from the position, so inserting a segment in front
        // shifts the keys of those that follow.
        const hook = segment.datacy ?? `segmented-picker-${index}`;
        return (
          <Tooltip
            key={hook}
            label={segment.tooltip ?? segment.label}
            openDelay={0}
            disabled={!hideLabels && !segment.tooltip}
          >
            <button
              type="button"
              data-segment
              data-test={segment.value === undefined ? hook : String(segment.value)}
              data-cy={hook}
              aria-pressed={isChosen}
              aria-disabled={segment.disabled || undefined}
              aria-label={isLabelHidden ? segment.label : undefined}
              onClick={() => choose(segment)}
              className={`group/segment flex pointer-coarse:min-h-9 select-none items-center justify-center gap-1.5 whitespace-nowrap rounded-sm transition-colors aria-disabled:cursor-not-allowed aria-disabled:opacity-50 ${look.segment} ${compact ? "px-1! text-md" : ""} ${isChosen ? `is-selected-segment cursor-default zq-clr-content-primary ${look.chosen}` : "zq-clr-content-secondary"}`}
            >
              {segment.icon}
              {!isLabelHidden && segment.label}
            </button>
          </Tooltip>
        );
      })}
    </div>
  );
}

function boxAround(segment: HTMLElement, reach: number): Box {
  // Widens the box on both sides: a button at 40 that is 80 wide, with a reach of 6, gives left 34
  // and width 92. Top and height stay as they are. The offsets fit the indicator because the row
  // is `relative` and so the reference for both.
  return {
    left: segment.offsetLeft - reach,
    top: segment.offsetTop,
    width: segment.offsetWidth + 2 * reach,
    height: segment.offsetHeight,
  };
}

function isSameBox(a: Box | undefined, b: Box | undefined): boolean {
  // Two missing boxes count as the same; a missing and a present one differ, since undefined
  // equals no number.
  return a?.left === b?.left && a?.top === b?.top && a?.width === b?.width && a?.height === b?.height;
}
