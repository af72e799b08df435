/*
 * Lets the user choose between two and four grading buttons, by showing what each button would
 * say. GradingModePicker reads the current choice reactively and writes a new one through
 * setShowFourGradingButtons on click, so there is no local state and no confirm step. The tile
 * lists describe the buttons for display and grade nothing themselves. openGradingButtonsPanel
 * wraps the picker in a popup, with aboutGradingButtons as its introduction.
 */
import type { ReactElement, ReactNode } from "react";
import { setShowFourGradingButtons, shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import type { GradeName } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon, FlashOnIcon, StopwatchOutlineIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";

/**
 * What one sample button looks like. The title also serves as the React key, so titles must differ
 * within one set of tiles.
 */
interface Tile {
  icon: Icon;
  color: string;
  title: string;
  subtitle: string;
}

const tile = (icon: Icon, color: string, title: string, subtitle: string): Tile => ({ icon, color, title, subtitle });
const red = "zq-clr-content-danger";
const green = "zq-clr-content-success";

/**
 * A function and not a constant, so translate runs when the picker renders and not when the module
 * loads.
 */
const twoButtons = (): Tile[] => [
  tile(CloseIcon, red, translate("Forgot"), translate("Again soon")),
  tile(CheckIcon, green, translate("Remembered"), translate("Later")),
];
/**
 * The Record type makes the compiler demand a tile for each GradeName. The order of the entries
 * matters too: the picker draws Object.values of this object, so the tiles run from AGAIN on the
 * left to EASY on the right.
 */
const fourButtons = (): Record<GradeName, Tile> => ({
  AGAIN: tile(CloseIcon, red, translate("Forgot"), translate("Soon")),
  HARD: tile(StopwatchOutlineIcon, "zq-clr-content-warning", translate("Hard"), translate("A bit later")),
  GOOD: tile(CheckIcon, green, translate("Good"), translate("Later")),
  EASY: tile(FlashOnIcon, "zq-clr-content-accent", translate("Easy"), translate("Much later")),
});

interface GradingModePickerProps {
  /** The queue practises all cards of a document. */
  subQueueAllMode: boolean;
  isCompactQueue: boolean;
  layout?: "side-by-side" | "stacked";
}

/** Both ways to grade, with what each button does. The choice is kept at once. */
export function GradingModePicker({ layout = "stacked", ...queue }: GradingModePickerProps): ReactElement {
  // These two flags are passed on to shouldShowFourGradeButtons, so what is marked as selected
  // depends on the kind of queue as well as on the stored choice.
  const { isCompactQueue, subQueueAllMode } = queue;
  const isFour = useReactive(
    () => shouldShowFourGradeButtons({ isCompactQueue, subQueueAllMode }),
    [isCompactQueue, subQueueAllMode],
    "gradingModePicker",
  );
  const isBeside = layout === "side-by-side";
  // Called as a plain function, not used as a component. Defined inside the render, a component
  // would be a new type each time, and React would remount the buttons and lose their focus.
  // isSelected is how the option looks now, isFourOption is what a click stores; for the
  // two-button option with four in use, both are false.
  const option = (title: string, tiles: readonly Tile[], isSelected: boolean, isFourOption: boolean) => (
    <button
      type="button"
      aria-pressed={isSelected}
      className={`flex w-full flex-col rounded-md border text-start zq-clr-background-elevated ${isBeside ? "gap-2 p-3" : "gap-3 p-4"} ${isSelected ? "zq-clr-border-accent" : "hover:zq-clr-border-strong"}`}
      onClick={() => void setShowFourGradingButtons(isFourOption)}
    >
      <span className="flex items-center gap-2 font-semibold text-base">
        <SelectionDot selected={isSelected} />
        {title}
      </span>
      <span className="flex w-full gap-2">
        {tiles.map(({ color, icon: TileIcon, subtitle, title: name }) => (
          <span
            key={name}
            className="flex min-w-0 flex-1 flex-col items-center gap-0.5 rounded-sm border px-1 py-2 text-center"
          >
            <TileIcon size={isBeside ? 20 : 24} className={color} />
            <span className="font-medium text-ui">{name}</span>
            <span className="text-sm zq-clr-content-tertiary">{subtitle}</span>
          </span>
        ))}
      </span>
    </button>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: only keeps clicks from the card behind it
    <div
      className={`grid w-full gap-3 ${isBeside ? "sm:grid-cols-2" : ""}`}
      onClick={(event) => event.stopPropagation()}
    >
      {option(translate("Two buttons"), twoButtons(), !isFour, false)}
      {option(translate("Four buttons"), Object.values(fourButtons()), isFour, true)}
    </div>
  );
}

/**
 * Purely visual and hidden from screen readers; the button around it has to carry the state, as
 * the picker here does with aria-pressed.
 */
export function SelectionDot({ selected }: { selected: boolean }): ReactElement {
  return (
    <span
      aria-hidden
      className={`grid size-5 shrink-0 place-items-center rounded-full border ${selected ? "border-transparent bg-(--content-accent) zq-clr-content-on-accent" : "zq-clr-border-strong"}`}
    >
      {selected && <CheckIcon size={14} />}
    </span>
  );
}

/**
 * Kept as a function so that the text is translated at the time it is shown.
 */
export const aboutGradingButtons = (): ReactNode =>
  translate(
    "The grade you click determines when you'll see a card next. The spaced-repetition algorithm works well with two buttons, but four gives you more control over your schedule.",
  );

/**
 * The queue's flags are captured when the popup opens and don't follow later changes to the queue.
 * Layout is left out of the type, so the picker falls back to "stacked".
 */
export function openGradingButtonsPanel(queue: Omit<GradingModePickerProps, "layout">): void {
  setPopupContent(
    <>
      <p className="mb-4 text-base zq-clr-content-secondary">{aboutGradingButtons()}</p>
      <GradingModePicker {...queue} />
    </>,
    { title: translate("Grading buttons"), size: "md" },
  );
}
