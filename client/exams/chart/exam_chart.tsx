/*
 * Draws the plan of an exam as a bar chart, with a scale, dashed lines for the daily goal and
 * dates below. The chart measures its room, has `layOutExamChart` turn schedule and config into
 * pixels, and places the result without further arithmetic on cards. Each day becomes a button
 * with a tooltip, which shows past practice, the difference from a baseline, or parts by number of
 * practices. Missed days are held by the caller: a click only reports the day, and the chart
 * changes when new props arrive.
 */
import { type ReactElement, useMemo } from "react";
import { getToday } from "#client/cards/learning_plan/weeks.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import { ExamPadFilledIcon } from "#client/ui/icons/icons.ts";
import {
  type ChartBar,
  EXAM_SIGN_WIDTH,
  LOWEST_PART,
  layOutExamChart,
  type PracticedDays,
  practiceLinesOf,
  type ScheduleToDraw,
} from "./chart_layout.ts";

/** As wide as there is room, but not more. */
const USUAL_SIZE = { width: 590, height: 180 };
/**
 * Taken off the measured room and added again to the outer width and the left offsets, so all of
 * these must use the same value.
 */
const AXIS_WIDTH = 38;
/** Between two numbers, for the word below the first. */
const TWO_LINES = 32;
/**
 * One shared array, since a literal `[]` as the default would be new on each render and make the
 * memoized layout run again.
 */
const NO_DAYS: readonly string[] = [];
/** From the first time on; the fifth and all later ones share the full colour. */
const depths = [10, 24, 44, 80, 100];
/**
 * The figures are 8 pixels high, so a lower part would cut them off.
 */
const LOWEST_NUMBERED_PART = 9;
/**
 * Used for the figures in the bars and for the sentence that explains them, so that neither stands
 * without the other merely because of the width.
 */
const NARROWEST_NUMBERED_BAR = 8;

export interface ExamChartProps {
  schedule: ScheduleToDraw;
  /**
   * Its exam date sets how many days are drawn, and its daily maximum the dashed lines.
   */
  config: ExamConfig;
  /** The plan that this one would take the place of: the bars tell what changes. */
  baseline?: ScheduleToDraw;
  /** Days that the user marks as missed, to see what the plan makes of it, as `toDateString` writes them. */
  missedDays?: readonly string[];
  /**
   * Gets the day as `toDateString` writes it, the same form as in `missedDays`. Without it the
   * bars can't be clicked.
   */
  onToggleMissedDay?(day: string): void;
  /** Without it the chart begins today. */
  past?: PracticedDays;
  /** In pixels, without the axes. */
  size?: { width: number; height: number };
}

/** How many cards there are to practise on each day until the exam, by how often they will have been practised. */
export function ExamChart({
  baseline,
  config,
  missedDays = NO_DAYS,
  onToggleMissedDay,
  past,
  schedule,
  size = USUAL_SIZE,
}: ExamChartProps): ReactElement {
  // Kept as a number because the memo below compares by identity: equal times match, while two
  // `Date` objects for the same day would not.
  const today = useReactive(() => getToday().getTime(), [], "ExamChart");
  const { height } = size;
  const [element, room] = useElementSize<HTMLDivElement>();
  // A room of 0 counts as unknown and gives the full `size.width`. Otherwise the axis comes off
  // first: a room of 400 leaves 362 for the plot. Below 200 the plot doesn't shrink further.
  const width = Math.max(200, Math.min(size.width, (room.width || size.width + AXIS_WIDTH) - AXIS_WIDTH));
  // The transitions and labels depend on this result alone, so whatever the layout reads has to be
  // among the dependencies.
  const layout = useMemo(
    () => layOutExamChart(schedule, config, new Date(today), { width, height }, { baseline, missedDays, past }),
    [schedule, config, today, width, height, baseline, missedDays, past],
  );
  const { barWidth, bars, gap, goals, labels, ticks } = layout;
  // A comparison draws its bars without figures, so it needs no explanation of them. At the usual
  // width of 590, bars are wide enough up to 64 days, past ones included: 576 / 64 is 9, less the
  // gap of 1.
  const hasNumbers = barWidth >= NARROWEST_NUMBERED_BAR && !baseline;
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { month: "short", day: "numeric" });
  // The goal lines are positioned against the padded box, so they add `AXIS_WIDTH` to their x. The
  // date labels have a box of their own inside the padding and use x as it is. The last label is
  // aligned to the right edge instead, which relies on the layout sorting labels by x. A second
  // row of labels makes their box 34 pixels high instead of 20.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a look of its own
    <div
      ref={element}
      role="group"
      aria-label={translate("Cards to practice each day until the exam")}
      className="w-full text-start text-xs zq-clr-content-tertiary"
      style={{ maxWidth: size.width + AXIS_WIDTH }}
    >
      {/* Above the plot: on the line it would lie across the bars. */}
      {goals[0] && (
        <Tooltip
          label={translate(
            "The most cards the schedule will have due on any day. If you fall behind and your due cards exceed this, you'll see a message asking how you want to catch up.",
          )}
        >
          <span
            className="mb-2 inline-flex items-center gap-1.5 font-medium zq-clr-content-primary"
            style={{ marginLeft: AXIS_WIDTH }}
          >
            <span className="w-4 border-(--content-primary) border-t-[1.5px] border-dashed" />
            {translate("Maximum Daily Goal")} ({goals[0].value})
          </span>
        </Tooltip>
      )}
      <div className="relative" style={{ paddingLeft: AXIS_WIDTH }}>
        {ticks.map(({ value, y }, index) => (
          <span
            key={value}
            className={`-translate-y-2 absolute left-0 w-[30px] text-right tabular-nums transition-all duration-300 ${index === 0 ? "zq-clr-content-secondary" : ""}`}
            style={{ top: y }}
          >
            {value}
            {index === 0 && ticks[1]!.y >= TWO_LINES && <span className="block">{translate("Cards")}</span>}
          </span>
        ))}
        <div className="flex items-end border-b zq-clr-border-strong" style={{ gap, height }}>
          {bars.map((bar, index) => (
            <Bar
              key={bar.day.getTime()}
              bar={bar}
              width={barWidth}
              isMissed={missedDays.includes(bar.day.toDateString())}
              // Nobody plans to miss the last day.
              onToggle={index < bars.length - 1 && !bar.past ? onToggleMissedDay : undefined}
            />
          ))}
          <ExamPadFilledIcon size={EXAM_SIGN_WIDTH} className="mb-1.5 shrink-0 zq-clr-content-primary" />
        </div>
        {goals.map(({ width, x, y }) => (
          <div
            key={x}
            className="pointer-events-none absolute border-(--content-primary) border-t-[1.5px] border-dashed transition-all duration-300"
            style={{ left: AXIS_WIDTH + x, top: y, width }}
          />
        ))}
        <div className="relative" style={{ height: 20 + 14 * Math.max(0, ...labels.map(({ row }) => row)) }}>
          {labels.map(({ day, row, x }, index) => (
            <span
              key={day.getTime()}
              className={`absolute whitespace-nowrap ${index === labels.length - 1 ? "right-0" : ""}`}
              style={{ top: 4 + 14 * row, ...(index < labels.length - 1 && { left: x }) }}
            >
              {day.getTime() === today ? translate("Today") : format.format(day)}
            </span>
          ))}
        </div>
      </div>
      {hasNumbers && (
        <p className="text-sm" style={{ marginLeft: AXIS_WIDTH }}>
          {translate("The figures say how often these cards will have come by then.")}
        </p>
      )}
    </div>
  );
}

interface BarProps {
  bar: ChartBar;
  /**
   * Without the gap, which the surrounding flex row adds.
   */
  width: number;
  isMissed: boolean;
  /**
   * If absent, the button is disabled, as for past days and the last one.
   */
  onToggle?(day: string): void;
}

/**
 * The same words serve the tooltip and the accessible label, so both tell the same about a day.
 * The pieces are stacked from the bottom, and since `parts` has the most often practised first,
 * those stand on top.
 */
function Bar({ bar, isMissed, onToggle, width }: BarProps): ReactElement {
  const { change, day, parts, past } = bar;
  const date = new Intl.DateTimeFormat(getInterfaceLocale(), { weekday: "short", month: "short", day: "numeric" });
  // Parts get lower than this only when the layout has scaled a bar down to its true height. Lines
  // between them would spoil that: 24 parts of 1.2 pixels would gain 23 pixels.
  const isDense = parts.some(({ height }) => height < LOWEST_PART);
  // Turns the order round, so the tooltip begins with the cards practised least often.
  const lines = practiceLinesOf(parts).map(practiceWords);
  const missed = isMissed ? [translate("missed")] : [];
  // Past comes first: a day that is over tells what was practised, even beside a baseline. The
  // word for a missed day appears only where neither past nor change applies.
  const words = past ? [pastWords(past.cards)] : change ? [changeWords(change)] : [...missed, ...lines];
  // Only a day without parts that isn't marked as missed leaves `words` empty; past and change
  // give a line even for 0 cards.
  const label = `${date.format(day)}: ${words.join(", ") || translate("nothing to practice")}`;
  return (
    <Tooltip
      openDelay={0}
      label={
        <div>
          <div className="font-semibold">{date.format(day)}</div>
          {(words.length > 0 ? words : [translate("nothing to practice")]).map((line) => (
            <div key={line}>{line}</div>
          ))}
        </div>
      }
    >
      <button
        type="button"
        aria-label={label}
        aria-pressed={isMissed}
        tabIndex={-1}
        disabled={!onToggle}
        onClick={() => onToggle?.(day.toDateString())}
        className={`flex h-full flex-col justify-end ${isDense ? "" : "gap-px"} rounded-t-[3px] enabled:hover:zq-clr-background-secondary ${isMissed ? "zq-clr-background-warning" : ""}`}
        style={{ width }}
      >
        {past && past.cards > 0 && (
          <span className="shrink-0 rounded-t-[3px] bg-(--border-strong)" style={{ height: past.height }} />
        )}
        {change && !past && (
          <>
            <span className="shrink-0 rounded-t-[3px] bg-(--content-accent)" style={{ height: change.addedHeight }} />
            <span className="shrink-0 bg-(--border-strong)" style={{ height: change.existingHeight }} />
          </>
        )}
        {(change ? [] : parts).map(({ height, times }, index) => (
          <span
            key={times}
            className={`grid shrink-0 place-items-center overflow-hidden font-medium text-[8px] leading-none transition-[height] duration-300 ${index === 0 ? "rounded-t-[3px]" : ""} ${times >= 4 ? "zq-clr-content-on-accent" : "zq-clr-content-primary"}`}
            style={{
              height,
              background: `color-mix(in srgb, var(--content-accent) ${depths[Math.min(times, depths.length) - 1]}%, var(--background-elevated))`,
            }}
          >
            {height >= LOWEST_NUMBERED_PART && width >= NARROWEST_NUMBERED_BAR && times}
          </span>
        ))}
      </button>
    </Tooltip>
  );
}

function practiceWords({ cards: cardCount, from, to }: ReturnType<typeof practiceLinesOf>[number]): string {
  // Only the line that gathers everything after the tenth can span several times. It joins at
  // least two parts that have cards, so it needs no text for a single card.
  if (from < to) {
    return translate("Practice {{cardCount, number}} cards for the {{fromOrdinal}}-{{toOrdinal}} time", {
      cardCount,
      fromOrdinal: ordinal(from),
      toOrdinal: ordinal(to),
    });
  }
  const practiceOrdinal = ordinal(from);
  return cardCount === 1
    ? translate("Practice {{cardCount, number}} card for the {{practiceOrdinal}} time", { cardCount, practiceOrdinal })
    : translate("Practice {{cardCount, number}} cards for the {{practiceOrdinal}} time", {
        cardCount,
        practiceOrdinal,
      });
}

/**
 * A past day without practice has a count of 0 and takes the plural.
 */
const pastWords = (count: number): string =>
  count === 1 ? translate("1 card practiced") : translate("{{count, number}} cards practiced", { count });

function changeWords({ added, existing }: NonNullable<ChartBar["change"]>): string {
  // `existing` and `added` together are this plan's total for the day: 4 and 6 read as an increase
  // from 4 to 10.
  return added > 0
    ? translate("Daily goal increased from {{previousCards, number}} to {{adjustedCards, number}} cards.", {
        previousCards: existing,
        adjustedCards: existing + added,
      })
    : translate("Daily goal stays at {{cards, number}} cards.", { cards: existing });
}

/** English for now, like `translate` itself. */
function ordinal(value: number): string {
  // English ordinals use only `one`, `two`, `few` and `other`; the remaining keys let any result
  // of `select` index the object.
  const ending = { one: "st", two: "nd", few: "rd", other: "th", zero: "th", many: "th" };
  // The rules look at more than the last digit: 1 gives "1st" and 22 "22nd", but 11 gives "11th".
  return `${value}${ending[new Intl.PluralRules("en", { type: "ordinal" }).select(value)]}`;
}
