/*
 * Draws the goals of an exam as a group of radio rows, each with its cards per day and either the
 * minutes these take or the count that follows a catch-up. The table keeps no choice of its own: a
 * click or an arrow key reports a key through onChoose, and the mark moves once the caller passes
 * a new chosen option. The round mark and the fixed-height box are exported for other slides as
 * well.
 */
import { type ReactElement, type ReactNode, useRef } from "react";
import { userAverageTimePerCardSeconds } from "#client/cards/goals/practice_limits.ts";
import { translate } from "#client/runtime/translate.ts";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { GoalOption } from "./goal_options.ts";

interface GoalTableProps {
  /**
   * The order here is the order of the rows and of the arrow keys.
   */
  options: readonly GoalOption[];
  /**
   * Must be the very object that stands in options, since rows are compared by identity. A copy
   * with the same key would mark no row.
   */
  chosen?: GoalOption;
  onChoose(key: string): void;
}

/** Ways to reach the exam, with what each asks for on a day. Arrow keys choose. */
export function GoalTable({ options, chosen, onChoose }: GoalTableProps): ReactElement {
  const secondsPerCard = useReactive(userAverageTimePerCardSeconds, [], "GoalTable");
  const minutes = (cards: number) => {
    // At 8 seconds a card, 40 cards take 320 seconds, shown as 5 minutes. 3 cards take 24 seconds,
    // which rounds to 0 and is raised to 1.
    const count = Math.max(1, Math.round((cards * secondsPerCard) / 60));
    return count === 1 ? translate("1 minute") : translate("{{count, number}} minutes", { count });
  };
  const rows = useRef<HTMLDivElement>(null);
  const step = (by: number) => {
    const place = chosen ? options.indexOf(chosen) : 0;
    // Adding the length keeps the remainder from going negative, so the ends join: of 3 rows, up
    // from row 0 gives (0 - 1 + 3) % 3 = 2, and down from row 2 gives 0.
    const next = (place + by + options.length) % options.length;
    const other = options[next];
    if (other) onChoose(other.key);
    // Else the next key would choose the row before once more.
    rows.current?.querySelectorAll<HTMLElement>("[role=radio]")[next]?.focus();
  };
  return (
    <div ref={rows} className="mt-6 w-full" role="radiogroup" aria-label={translate("Option")}>
      <div className="flex h-6 justify-between px-3 font-semibold text-xs zq-clr-content-tertiary">
        <span>{translate("Option")}</span>
        <span>{translate("Max cards/day")}</span>
      </div>
      {options.map((option) => {
        const isChosen = option === chosen;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a row of a table with several columns
          <button
            key={option.key}
            type="button"
            role="radio"
            aria-checked={isChosen}
            tabIndex={isChosen ? 0 : -1}
            onClick={() => onChoose(option.key)}
            onKeyDown={(event) => {
              const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
              if (by) step(by);
              // Keeps the arrow keys from scrolling as well. Other keys find no step and keep
              // their usual effect.
              if (by) event.preventDefault();
            }}
            className={`flex min-h-12 w-full items-center gap-3 rounded-md px-3 py-1.5 text-start text-md ${isChosen ? "shadow-[inset_0_0_0_1.5px_var(--border-accent)]" : "hover:zq-clr-background-secondary"}`}
          >
            <ChoiceMark isChosen={isChosen} />
            <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 font-medium">
              {option.title}
              {option.isRecommended && (
                <span className="rounded-[4px] px-1.5 font-semibold text-xs zq-clr-background-accent zq-clr-content-accent">
                  {translate("Recommended")}
                </span>
              )}
            </span>
            <span className="shrink-0 text-right font-medium tabular-nums">
              {translate("{{maxCards, number}}", { maxCards: option.maxCards })}
              <span className="block text-xs font-normal zq-clr-content-tertiary">
                {option.laterMaxCards === undefined
                  ? minutes(option.maxCards)
                  : translate("then {{maxCards, number}}", { maxCards: option.laterMaxCards })}
              </span>
            </span>
          </button>
        );
      })}
    </div>
  );
}

/**
 * Only for the eye: the state for screen readers is the aria-checked of the row around it.
 */
export function ChoiceMark({ isChosen }: { isChosen: boolean }): ReactElement {
  const look = isChosen ? "bg-(--content-accent) zq-clr-content-on-accent" : "border-(--border-control) border-[1.5px]";
  return (
    <span className={`grid size-[22px] shrink-0 place-items-center rounded-full ${look}`}>
      {isChosen && <CheckMark size={14} />}
    </span>
  );
}

/** As high as chart and options, so that the slide keeps its size. */
export function WaitingBox({ children }: { children: ReactNode }): ReactElement {
  return (
    <div className="flex h-[390px] flex-col items-center justify-center gap-3 text-ui zq-clr-content-secondary">
      {children}
    </div>
  );
}
