/*
 * Puts the usual weekly load of the present plan beside that of the changed one, with small bars
 * for the single weeks where there is room. Both plans are first cut to the weeks from this one
 * on, then averaged and turned into bars. The state of the warning, not the numbers, decides the
 * title and the colour.
 */
import { type ReactElement, useMemo } from "react";
import type { NewContentWarning } from "#client/cards/exams/exam_warnings.ts";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import { translate } from "#client/runtime/translate.ts";
import { ArrowRightIcon } from "#client/ui/icons/icons.ts";
import { formatRoundedCardCount } from "../card_count_text.ts";
import { cardsInAWeek, planBars, upcomingWeeks } from "./plan_bars.ts";

interface PlanComparisonProps {
  state: NewContentWarning["state"];
  current: Readonly<Record<string, number>>;
  preview: Readonly<Record<string, number>>;
}

/** How much a week asks for now, and how much it would with the plan mended. */
export function PlanComparison({ current, preview, state }: PlanComparisonProps): ReactElement {
  // Today is read inside, so a new day alone does not recompute this; a new plan does.
  const { after, bars, before } = useMemo(() => {
    const today = getToday();
    const [now, then] = [upcomingWeeks(current, today), upcomingWeeks(preview, today)];
    // Weeks without cards do not lower the average: 10, 0 and 20 cards give 15, not 10.
    return { before: cardsInAWeek(now), after: cardsInAWeek(then), bars: planBars(now, then) };
  }, [current, preview]);
  // The coloured part of a bar is what only one of the plans has: cards that fall away when
  // lighter, cards that are added otherwise. With 10 cards before, 20 after and 20 as the top, 23
  // of 46 pixels are shared and 23 coloured.
  const isLighter = state === "ahead_of_schedule" || state === "content_removed" || state === "expected_cards_missing";
  const updated = isLighter
    ? translate("Lighter Weekly Study Plan")
    : state === "behind"
      ? translate("Catch Up Weekly Study Plan")
      : translate("Updated Weekly Study Plan");
  return (
    <div className="@container flex min-w-60 flex-[2] items-center gap-3 text-sm">
      <PlanColumn short={translate("Current Plan")} full={translate("Current Weekly Study Plan")} cards={before} />
      <ArrowRightIcon size={16} className="shrink-0 zq-clr-content-tertiary" />
      <PlanColumn short={translate("Updated Plan")} full={updated} cards={after} isNew />
      <div aria-hidden className="hidden h-[46px] items-end gap-1 @md:flex">
        {bars.map(({ height, sharedHeight, week }) => (
          <div
            key={week}
            className={`flex w-2 flex-col justify-end overflow-hidden rounded-xs ${isLighter ? "bg-(--warning)" : "bg-(--success)"}`}
            style={{ height }}
          >
            <div className="bg-(--border-strong)" style={{ height: sharedHeight }} />
          </div>
        ))}
      </div>
    </div>
  );
}

interface PlanColumnProps {
  short: string;
  full: string;
  cards: number;
  isNew?: boolean;
}

function PlanColumn({ cards, full, isNew, short }: PlanColumnProps): ReactElement {
  const content = formatRoundedCardCount(cards);
  return (
    <div className={`min-w-0 ${isNew ? "zq-clr-content-accent" : "zq-clr-content-secondary"}`}>
      <div className="@md:hidden">{short}</div>
      <div className="hidden @md:block">{full}</div>
      <div className="font-semibold tabular-nums">
        <span className="@md:hidden">{translate("{{content}} a week", { content })}</span>
        <span className="hidden @md:inline">{translate("Learn {{content}}", { content })}</span>
      </div>
    </div>
  );
}
