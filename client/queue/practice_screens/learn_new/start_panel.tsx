/*
 * Supplies the building blocks of the panel shown before learning: a warning, rows, a card count
 * and the start button. They hold no state; values and handlers come in as props. The central
 * piece is the row, which becomes plain text, a link-like button or one of several choices,
 * depending on which props are given.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { AlertTriangleIcon, ChevronRightIcon, PlayFilledIcon } from "#client/ui/icons/icons.ts";

/** The parts of the panel in which somebody decides what to learn. */

export function GoalCompleteWarning({ completedGoal }: { completedGoal: "day" | "week" }): ReactElement {
  // The goal is part of the test id, for example need-to-learn-week-goal-complete-warning, so the
  // two cases can be told apart without reading the text.
  return (
    <div
      data-test={`need-to-learn-${completedGoal}-goal-complete-warning`}
      className="flex gap-2.5 rounded-md px-3.5 py-3 text-ui zq-clr-background-warning"
    >
      <AlertTriangleIcon size={18} className="mt-px shrink-0 zq-clr-content-warning" />
      {completedGoal === "week"
        ? translate(
            "You're already done with your scheduled learning for this week. You can learn extra now to get ahead, or wait until next week.",
          )
        : translate(
            "You've already completed today's learning goal. You can learn extra now to get ahead, or wait until tomorrow.",
          )}
    </div>
  );
}

interface OptionRowProps {
  label: ReactNode;
  description?: ReactNode;
  value: ReactNode;
  /**
   * Leaving it out makes the row a plain div that can't be focused or pressed.
   */
  onClick?(): void;
  dataTest: string;
  /** Of several rows of which one counts. */
  isChosen?: boolean;
}

export function OptionRow({ dataTest, description, isChosen, label, onClick, value }: OptionRowProps): ReactElement {
  // Undefined and false differ for isChosen: undefined means no mark at all, false an empty circle
  // among the choices. The chevron appears only on a clickable row that isn't a choice, so a row
  // never has both signs.
  const content = (
    <>
      {isChosen !== undefined && <RadioMark selected={isChosen} />}
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{label}</span>
        {description && <span className="block truncate text-sm zq-clr-content-tertiary">{description}</span>}
      </span>
      <span className="shrink-0 zq-clr-content-secondary">{value}</span>
      {onClick && isChosen === undefined && <ChevronRightIcon size={16} className="zq-clr-content-tertiary" />}
    </>
  );
  // Shared by both forms, so rows line up whether or not they can be clicked. Each draws its
  // border on top, and the first drops it because the surrounding box has one.
  const look = "flex min-h-12 w-full items-center gap-3 border-t px-3.5 py-2 text-start text-ui first:border-t-0";
  if (!onClick) {
    return (
      <div data-test={dataTest} className={look}>
        {content}
      </div>
    );
  }
  // For a row that isn't a choice aria-pressed is undefined, and React then leaves the attribute
  // out, so it isn't announced as a toggle.
  return (
    <button
      type="button"
      data-test={dataTest}
      aria-pressed={isChosen}
      className={`${look} hover:zq-clr-background-tertiary`}
      onClick={onClick}
    >
      {content}
    </button>
  );
}

/**
 * Hidden from screen readers, since aria-pressed on the surrounding button already tells the
 * state.
 */
function RadioMark({ selected }: { selected: boolean }): ReactElement {
  return (
    <span
      aria-hidden
      className={`grid size-[18px] shrink-0 place-items-center rounded-full border ${selected ? "zq-clr-border-accent" : "zq-clr-border-strong"}`}
    >
      {selected && <span className="size-2.5 rounded-full bg-(--content-accent)" />}
    </span>
  );
}

/**
 * The number is formatted through the translation. Only exactly 1 takes the singular, so 0 reads
 * "0 cards".
 */
export function CardCount({ count }: { count: number }): ReactElement {
  return (
    <span>
      <span className="font-semibold tabular-nums">{translate("{{count, number}}", { count })}</span>{" "}
      {count === 1 ? translate("card") : translate("cards")}
    </span>
  );
}

interface StartButtonProps {
  /**
   * Already translated and with its number filled in; the button shows it as it is.
   */
  title: string;
  startDisabled: boolean;
  onStart(): void;
}

export function StartButton({ onStart, startDisabled, title }: StartButtonProps): ReactElement {
  return (
    <Button
      kind="primary"
      size="large"
      className="h-11! min-w-[240px] self-center"
      startEnhancer={PlayFilledIcon}
      data-test="Need To Learn Start Button"
      disabled={startDisabled}
      onClick={onStart}
    >
      {title}
    </Button>
  );
}
