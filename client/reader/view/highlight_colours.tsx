/*
 * Draws a button for each highlight colour and reports the name that was clicked; the choice
 * itself is kept by the caller.
 */
import type { ReactElement } from "react";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";

/**
 * A function, so that the labels are translated at each render and not once when the module loads.
 */
const colours = (): { name: HighlightColorName; label: string }[] => [
  { name: "Yellow", label: translate("Yellow Highlight") },
  { name: "Green", label: translate("Green Highlight") },
  { name: "Blue", label: translate("Blue Highlight") },
  { name: "Red", label: translate("Red Highlight") },
];

interface HighlightColoursProps {
  /**
   * Without it the buttons carry no pressed state at all, instead of all saying "not pressed":
   * they then act as plain commands.
   */
  chosen?: string;
  onChoose(colour: HighlightColorName): void;
}

export function HighlightColours({ chosen, onChoose }: HighlightColoursProps): ReactElement {
  return (
    <>
      {colours().map(({ name, label }) => (
        <Tooltip key={name} label={label}>
          <button
            type="button"
            aria-label={label}
            aria-pressed={chosen === undefined ? undefined : chosen === name}
            data-highlight={name}
            className="m-0.5 size-[26px] rounded-sm border bg-(--number-highlight) font-semibold aria-pressed:zq-clr-border-accent aria-pressed:outline aria-pressed:outline-(--border-accent)"
            onClick={() => onChoose(name)}
          >
            A
          </button>
        </Tooltip>
      ))}
    </>
  );
}
