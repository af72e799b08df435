/*
 * Draws practice history from the `LearningHistoryDay` values passed in, with no state and no
 * requests of its own. The calendar hands each day to a cell, which colours its square through
 * `practiceDayLook` and puts the date, the card count and both goals into a tooltip. The badge
 * stands apart from the calendar and sums up a single day.
 */
import type { ReactElement } from "react";
import type { LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { practiceDayLook } from "#client/ui/display/practice_day_look.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";

/** A square for each day, a column for each week. */
export function PracticeCalendar({ days }: { days: readonly LearningHistoryDay[] }): ReactElement {
  // `getDay` gives 0 for Sunday up to 6 for Saturday, so a first day on a Wednesday gives 3 and
  // starts in row 4. Only the first day is placed; the others flow on from it, seven to a column,
  // so `days` must be in order and without gaps. An empty list gives 0 and an empty grid.
  const weekdayOfFirst = days[0] ? new Date(days[0].date).getDay() : 0;
  return (
    <div className="grid w-max grid-flow-col grid-rows-7 gap-1">
      {days.map((day, index) => (
        <div key={day.date} style={index === 0 ? { gridRowStart: weekdayOfFirst + 1 } : undefined}>
          <PracticeDayCell day={day} />
        </div>
      ))}
    </div>
  );
}

function PracticeDayCell({ day }: { day: LearningHistoryDay }): ReactElement {
  return (
    <Tooltip label={<DayDetails {...day} />} openDelay={0}>
      <div role="img" aria-label={day.date} className={`size-3 rounded-xs ${practiceDayLook(day)}`} />
    </Tooltip>
  );
}

function DayDetails(day: LearningHistoryDay): ReactElement {
  const date = new Date(day.date).toLocaleDateString("en", {
    weekday: "long",
    month: "short",
    day: "numeric",
    year: "numeric",
  });
  const statusOf = (isMet: boolean) => (isMet ? "met" : "missed");
  return (
    <div>
      <div>{date}</div>
      <div>{translate("{{count, number}} cards practiced", { count: day.count })}</div>
      <div>
        {translate("Streak goal: {{goal, number}} ({{status}})", {
          goal: day.streakGoal,
          status: statusOf(day.metStreakGoal),
        })}
      </div>
      <div>
        {translate("Daily goal: {{goal, number}} ({{status}})", {
          goal: day.dailyGoal,
          status: statusOf(day.metDailyGoal),
        })}
      </div>
      {day.autoKeptStreakNoCardsDue && <div>Streak automatically kept because no cards were due.</div>}
      {day.frozen && <div>A Streak Freeze was used.</div>}
    </div>
  );
}

/** Whether the day counts towards the streak. */
export function StreakDayBadge({ day }: { day: LearningHistoryDay }): ReactElement {
  // Comes before the goal is looked at, so a frozen day shows neither icon nor goal.
  if (day.frozen) return <span className="rounded-full border px-2 py-px text-sm">🧊 Frozen</span>;
  const MetIcon = day.metStreakGoal ? CheckIcon : CloseIcon;
  return (
    <span
      className={`inline-flex items-center gap-1 rounded-full border px-2 py-px text-sm tabular-nums ${day.metStreakGoal ? "zq-clr-content-success" : "zq-clr-content-tertiary"}`}
    >
      <MetIcon size={12} />
      {translate("Streak goal: {{goal, number}}", { goal: day.streakGoal })}
    </span>
  );
}
