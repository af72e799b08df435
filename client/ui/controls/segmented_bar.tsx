/*
 * Draws a row of small progress bars, one for each goal, with a tooltip that lists names and
 * figures. Both are built from the same `segments`, and `figures` supplies the numbers to the
 * tooltip as well as to the spoken label, so they agree. The component keeps no state.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CheckIcon } from "../icons/icons.ts";
import { Tooltip } from "./tooltip.tsx";

export interface BarSegment {
  key: string;
  label: string;
  /**
   * Sets the share of the width through `flexGrow`: goals of 10 and 30 divide the spare room 1 to
   * 3. A target of 0 counts as reached.
   */
  target: number;
  studied: number;
  /** The one that the text beside the bar is about. */
  isHighlighted?: boolean;
}

/** Several goals that make one, each as wide as it is large. What they are called stands in the tooltip. */
export function SegmentedBar({ segments }: { segments: readonly BarSegment[] }): ReactElement {
  // The first unfinished goal in the given order; its dot in the legend is accented. It is
  // undefined once all are reached, and then each has a check mark.
  const next = segments.find(({ studied, target }) => studied < target)?.key;
  // Caps what is shown at the target: 25 studied of 20 reads as 20 of 20.
  const figures = ({ studied, target }: BarSegment) =>
    translate("{{studied, number}} / {{target, number}}", { studied: Math.min(studied, target), target });
  const legend = (
    <ul className="flex flex-col gap-1 py-0.5">
      {segments.map((segment) => (
        <li key={segment.key} className="flex items-center gap-2">
          {segment.studied >= segment.target ? (
            <CheckIcon size={12} className="text-(--success)" />
          ) : (
            <span
              className={`mx-0.5 size-2 rounded-full ${segment.key === next ? "bg-(--content-accent)" : "bg-(--border-strong)"}`}
            />
          )}
          <span>
            {segment.label} · <span className="tabular-nums">{figures(segment)}</span>
          </span>
        </li>
      ))}
    </ul>
  );
  // The inner span is the filled part: 5 of 20 gives 25%. `Math.max(1, target)` keeps a target of
  // 0 from dividing by zero, and `Math.min` holds the fill at 100%.
  return (
    <Tooltip label={legend} openDelay={150} maxWidth={340}>
      <div
        role="img"
        aria-label={segments.map((segment) => `${segment.label}: ${figures(segment)}`).join(", ")}
        className="flex h-2 w-full gap-0.5"
      >
        {segments.map(({ isHighlighted, key, studied, target }) => (
          <span
            key={key}
            className={`min-w-1.5 overflow-hidden rounded-full ${isHighlighted ? "bg-(--content-accent)" : "bg-(--content-accent)/20"}`}
            style={{ flexGrow: target }}
          >
            <span
              className={`block h-full ${studied >= target ? "bg-(--success)" : "bg-(--content-accent)"}`}
              style={{ width: `${Math.min(100, (100 * studied) / Math.max(1, target))}%` }}
            />
          </span>
        ))}
      </div>
    </Tooltip>
  );
}
