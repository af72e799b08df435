/*
 * Draws the practice history: a sentence of streak numbers, the row of freezes and a table with
 * one row per day, latest first. Day records arrive with the oldest first, lose the days before
 * practice began, and are then reversed for the table. The highest count among them sets the scale
 * of the bars. A shorter span of the same records, cut in the same way but not reversed, goes as
 * text into the report that a user can send about wrong numbers.
 */
import type { ReactElement } from "react";
import { getActionsInQueueCounter } from "#client/cards/goals/daily_goal.ts";
import { getDeviceLabel } from "#client/cards/goals/device_names.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import type { LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";
import { nextStreakRewardMilestone } from "#client/cards/streaks/milestones.ts";
import { getCurrentStreakDays, getCurrentStreakState } from "#client/cards/streaks/streak_credit.ts";
import { DAYS_PER_FREEZE, MAX_FREEZES } from "#client/cards/streaks/streak_state.ts";
import { pages } from "#client/model/decks/needs.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Page } from "#client/ui/display/page.tsx";
import { practiceDayLook } from "#client/ui/display/practice_day_look.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FreezeIcon } from "#client/ui/icons/icons.ts";
import { issueReports } from "#client/ui/needs.ts";
import { getLearningHistoryDays, useDaysHitDailyGoal, useLearningHistoryDays } from "./practice_history.ts";

/**
 * An upper limit: for somebody who began a week ago the table is shorter, since earlier days are
 * cut.
 */
const SHOWN_DAYS = 60;

/** The days of practice, the last one first. */
export function StreakHistoryPage(): ReactElement {
  return (
    <Page>
      <StreakHistory />
      <div className="mt-6 flex flex-wrap gap-2">
        <Button onClick={() => pages().open("Notes", {})}>{translate("Back to Notes")}</Button>
        {issueReports().open && (
          <Button kind="quiet" onClick={() => void reportWrongNumbers()}>
            {translate("These numbers are wrong")}
          </Button>
        )}
      </div>
    </Page>
  );
}

const NUM_REPORTED_DAYS = 14;

/**
 * Must only be reachable while `issueReports().open` is set, because the call below asserts it.
 * The page keeps to this by rendering the button under that same condition.
 */
async function reportWrongNumbers(): Promise<void> {
  // Uses the plain getters and not the hooks, since it runs outside a render.
  const describe = () => {
    // The last figure of a line is the number of cards the streak needed that day, not the length
    // of the streak. A day with 12 cards, a daily goal of 20 and a streak goal of 5 ends in "12
    // cards, goal 20, streak 5".
    const days = sinceFirstPractice(getLearningHistoryDays(getDateBucket(), NUM_REPORTED_DAYS)).map(
      ({ count, dailyGoal, date, streakGoal }) => `${date}: ${count} cards, goal ${dailyGoal}, streak ${streakGoal}`,
    );
    return ["My streak / daily goal number is wrong.", `Days in a row: ${getCurrentStreakDays()}`, ...days].join("\n");
  };
  await issueReports().open!({
    anchor: "streak",
    enclosed: [translate("Your streak, and how much you practiced in the last days")],
    // Handed over as a function, so the numbers are read when the report asks for them and not at
    // the click. Being nonreactive, the reading subscribes no surrounding computation to the
    // streak.
    prepare: () => Tracker.nonreactive(describe),
  });
}

/** `isSection`: it stands below others on a page. */
export function StreakHistory({ isSection }: { isSection?: boolean }): ReactElement {
  // The empty dependency list is right because the function reads nothing from props or local
  // state; it reruns through the reactive sources it touches.
  const { longest, streakDays, today } = useReactive(
    () => ({
      longest: getCurrentStreakState().longestStreakDays,
      streakDays: getCurrentStreakDays(),
      today: getDateBucket(),
    }),
    [],
    "streak",
  );
  // The cut has to come before the reversal, as it looks for the earliest practised day from the
  // front. Counts of 0, 0, 5, 0 become 5, 0 and are then shown as 0, 5.
  const days = sinceFirstPractice(useLearningHistoryDays(today, SHOWN_DAYS)).toReversed();
  const daysHitGoal = useDaysHitDailyGoal();
  // The 1 keeps the bars from dividing by zero when no shown day has a card. With a highest count
  // of 20, a day with 5 cards gets a bar of 25%.
  const most = Math.max(...days.map(({ count }) => count), 1);
  return (
    <>
      {isSection ? (
        <h2 className="font-semibold text-ui">{translate("Streak And Practice History")}</h2>
      ) : (
        <h1 className="font-[650] text-3xl">{translate("Streak And Practice History")}</h1>
      )}
      <p className="mt-1.5 mb-[22px] text-ui leading-6 zq-clr-content-tertiary">
        {translate(
          "Days in a row: {{days, number}}. The most so far: {{longest, number}}. Next milestone: {{next, number}}.",
          {
            days: streakDays,
            longest,
            next: nextStreakRewardMilestone(streakDays),
          },
        )}{" "}
        {translate("Days on which you reached your goal: {{days, number}}.", { days: daysHitGoal })}
      </p>
      <StreakFreezesStatistics />
      <div className="@container mt-6">
        <table className="w-full text-ui">
          <tbody>
            {days.map((day) => (
              <Day key={day.date} day={day} most={most} />
            ))}
          </tbody>
        </table>
      </div>
    </>
  );
}

/**
 * Subscribes to the remaining freezes by itself, so it needs nothing from the history around it.
 */
function StreakFreezesStatistics(): ReactElement {
  // Places with an index below this number are filled, the others stay dashed: with 1 remaining,
  // only the first is filled.
  const count = useReactive(() => getCurrentStreakState().remaining, [], "streakFreezes");
  return (
    <section className="flex items-center gap-4 rounded-md border px-3.5 py-3">
      <span className="flex gap-1.5" aria-hidden>
        {Array.from({ length: MAX_FREEZES }, (_, i) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: places that stay
            key={i}
            className={`grid size-8 place-items-center rounded-full ${i < count ? "zq-clr-background-accent zq-clr-content-accent" : "border border-dashed zq-clr-border-strong"}`}
          >
            {i < count && <FreezeIcon size={18} />}
          </span>
        ))}
      </span>
      <div className="text-ui">
        <h2 className="font-semibold">
          {translate("Streak Freezes")}{" "}
          <span className="ml-1 font-normal zq-clr-content-secondary">
            {translate("{{count, number}} of {{max, number}} available", { count, max: MAX_FREEZES })}
          </span>
        </h2>
        <p className="zq-clr-content-tertiary">
          {translate("Auto-applied when you miss a day. Unlock 1 every {{days, number}} streak days.", {
            days: DAYS_PER_FREEZE,
          })}
        </p>
      </div>
    </section>
  );
}

/**
 * `most` must be at least 1 and no smaller than the count of this day, or the bar would outgrow
 * its cell. A day without cards keeps its row, with a bar of no width and no number. In a narrow
 * container the remark moves to a line of its own, which disappears only if the remark is an empty
 * string.
 */
function Day({ day, most }: { day: LearningHistoryDay; most: number }): ReactElement {
  return (
    <tr
      className="border-t first:border-t-0 @max-[480px]:flex @max-[480px]:flex-wrap @max-[480px]:items-center"
      title={detailsOf(day)}
    >
      <th scope="row" className="w-[110px] py-2 text-left font-medium">
        {shortDay(new Date(day.date))}
      </th>
      <td className="py-2 @max-[480px]:flex-1">
        <div className={`h-2 rounded-full ${practiceDayLook(day)}`} style={{ width: `${(day.count / most) * 100}%` }} />
      </td>
      <td className="w-[90px] py-2 pl-4 text-right tabular-nums zq-clr-content-secondary">
        {day.count > 0 && formatCardCount(day.count)}
      </td>
      <td className="w-[150px] py-2 pl-4 text-right text-sm zq-clr-content-tertiary @max-[480px]:w-full @max-[480px]:p-0 @max-[480px]:pb-2 @max-[480px]:empty:hidden">
        {remarkOn(day)}
      </td>
    </tr>
  );
}

/**
 * Follows the language of the interface and not that of the browser, including the order of
 * weekday, day and month.
 */
function shortDay(date: Date): string {
  const parts = { weekday: "short", day: "numeric", month: "short" } as const;
  return new Intl.DateTimeFormat(getInterfaceLocale(), parts).format(date);
}

/**
 * One card has a message of its own; 0 would take the plural, but the table leaves that number
 * out.
 */
function formatCardCount(count: number): string {
  return count === 1 ? translate("1 card") : translate("{{count, number}} cards", { count });
}

/**
 * Becomes the `title` of the row, where line breaks separate the goals from the devices. A day
 * practised on two devices gives three lines.
 */
function detailsOf({ dailyGoal, date, streakGoal }: LearningHistoryDay): string {
  const goals = translate("Daily goal: {{dailyGoal, number}}. For the streak: {{streakGoal, number}}.", {
    dailyGoal,
    streakGoal,
  });
  const byDevice = getActionsInQueueCounter(CURRENT_KNOWLEDGE_BASE).getByDevice(date);
  return [goals, ...byDevice.map(([id, count]) => `${getDeviceLabel(id)}: ${formatCardCount(count)}`)].join("\n");
}

/**
 * The first match wins, so the order matters. A day with a multiplier of 2 says "2 times the goal"
 * even if the daily goal is met too, and the streak is only mentioned when the daily goal was
 * missed. No match gives an empty string, which the narrow layout relies on.
 */
function remarkOn(day: LearningHistoryDay): string {
  if (day.frozen) return translate("Saved by a freeze");
  if (day.autoKeptStreakNoCardsDue) return translate("No cards were due");
  if (day.stretchMultiplier > 1) return translate("{{count, number}} times the goal", { count: day.stretchMultiplier });
  if (day.metDailyGoal) return translate("Goal reached");
  return day.metStreakGoal ? translate("Enough for the streak") : "";
}

/** Days before anybody practised say nothing. Today always stands there. */
function sinceFirstPractice(days: LearningHistoryDay[]): LearningHistoryDay[] {
  // A day that met the streak goal without a card also starts the history. If there is no such
  // day, only the last record is kept, which is today; an empty list stays empty.
  const first = days.findIndex(({ count, metStreakGoal }) => count > 0 || metStreakGoal);
  return first < 0 ? days.slice(-1) : days.slice(first);
}
