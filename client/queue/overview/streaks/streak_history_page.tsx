/*
 * Shows the current streak with its freezes and the days behind it, newest first, and lets the
 * user open a day or report wrong numbers. The page frames StreakHistory, which reads the streak
 * and the recent days reactively and hands each row the highest count, so that the bars share one
 * scale. Pressing a row passes its day to a popup, which adds the answers by device. Rows and
 * popup take their wording from the same remark function, and table and report cut the empty days
 * at the start by the same rule.
 */
import { Fragment, type ReactElement } from "react";
import { getActionsInQueueCounter } from "#client/cards/goals/daily_goal.ts";
import { getDeviceLabel } from "#client/cards/goals/device_names.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import type { LearningHistoryDay } from "#client/cards/streaks/learning_history.ts";
import { nextStreakRewardMilestone } from "#client/cards/streaks/milestones.ts";
import { getCurrentStreakDays, getCurrentStreakState } from "#client/cards/streaks/streak_credit.ts";
import { DAYS_PER_FREEZE, MAX_FREEZES } from "#client/cards/streaks/streak_state.ts";
import { pages } from "#client/model/decks/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { practiceDayLook } from "#client/ui/display/practice_day_look.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FreezeIcon } from "#client/ui/icons/icons.ts";
import { issueReports } from "#client/ui/needs.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { Section } from "../home/section.tsx";
import { getLearningHistoryDays, useDaysHitDailyGoal, useLearningHistoryDays } from "./practice_history.ts";
import { Figure, Figures } from "./practice_statistics.tsx";

/**
 * An upper bound: days before the first practice are cut off, so a new user sees fewer rows.
 */
const SHOWN_DAYS = 60;

/** The days of practice, the last one first. */
export function StreakHistoryPage(): ReactElement {
  return (
    <Page>
      <PageTitle className="mb-6">{translate("Streak And Practice History")}</PageTitle>
      <div className="@container">
        <StreakHistory />
      </div>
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
 * The assertion on open below relies on the page, which shows the button that calls this only when
 * open is there.
 */
async function reportWrongNumbers(): Promise<void> {
  // Gives a fixed first line, the streak, and then one line for each day, oldest first, ending in
  // something like "12 cards, goal 20, streak 5". This text stays in English, while the sentence
  // that tells the user what is enclosed is translated.
  const describe = () => {
    const days = sinceFirstPractice(getLearningHistoryDays(getDateBucket(), NUM_REPORTED_DAYS)).map(
      ({ count, dailyGoal, date, streakGoal }) => `${date}: ${count} cards, goal ${dailyGoal}, streak ${streakGoal}`,
    );
    return ["My streak / daily goal number is wrong.", `Days in a row: ${getCurrentStreakDays()}`, ...days].join("\n");
  };
  await issueReports().open!({
    anchor: "streak",
    enclosed: [translate("Your streak, and how much you practiced in the last days")],
    // Passed as a function, so the text is put together when it is asked for. It reads reactive
    // sources, and doing so untracked keeps a caller's computation from depending on them.
    prepare: () => Tracker.nonreactive(describe),
  });
}

/** The streak, and the days that make it. */
export function StreakHistory(): ReactElement {
  // Today is read together with the streak and then serves as the end date of the table.
  const { longest, remaining, streakDays, today } = useReactive(
    () => ({
      longest: getCurrentStreakState().longestStreakDays,
      remaining: getCurrentStreakState().remaining,
      streakDays: getCurrentStreakDays(),
      today: getDateBucket(),
    }),
    [],
    "streak",
  );
  // The cut must come before the reversal, because it expects the oldest day first. The other way
  // round it would drop the latest days without practice, today among them, and keep the empty old
  // ones. toReversed makes a copy, so the array from the hook stays in its order.
  const days = sinceFirstPractice(useLearningHistoryDays(today, SHOWN_DAYS)).toReversed();
  const daysHitGoal = useDaysHitDailyGoal();
  // At least 1, so that a table without answers gives bars of 0 percent instead of dividing 0 by
  // 0.
  const most = Math.max(...days.map(({ count }) => count), 1);
  const number = (count: number) => translate("{{count, number}}", { count });
  return (
    <>
      <Section title={translate("Streak")}>
        <Figures>
          <Figure value={number(streakDays)}>
            {streakDays === 1 ? translate("day so far") : translate("days in a row")}
          </Figure>
          <Figure value={number(longest)}>{translate("the most so far")}</Figure>
          <Figure value={number(nextStreakRewardMilestone(streakDays))}>{translate("next milestone")}</Figure>
          <Figure value={number(daysHitGoal)}>{translate("goals reached")}</Figure>
        </Figures>
        <p className="mt-4 flex items-start gap-2 text-ui zq-clr-content-secondary">
          <FreezeIcon size={16} className="mt-0.5 shrink-0" />
          <span>
            {translate("Streak Freezes")}:{" "}
            {translate("{{count, number}} of {{max, number}} available", { count: remaining, max: MAX_FREEZES })}.{" "}
            <span className="zq-clr-content-tertiary">
              {translate("Auto-applied when you miss a day. Unlock 1 every {{days, number}} streak days.", {
                days: DAYS_PER_FREEZE,
              })}
            </span>
          </span>
        </p>
      </Section>
      <Section title={translate("Days")}>
        <table className="w-full text-ui">
          <tbody>
            {days.map((day) => (
              <Day key={day.date} day={day} most={most} />
            ))}
          </tbody>
        </table>
      </Section>
    </>
  );
}

/**
 * The bar shows the day's share of the highest count: 10 answers where the best day had 40 give 25
 * percent. The row is positioned so that the button's stretched layer covers this row and not some
 * ancestor further out. The narrow layout depends on the container that the page puts around
 * StreakHistory; without one, the wide layout stays.
 */
function Day({ day, most }: { day: LearningHistoryDay; most: number }): ReactElement {
  return (
    <tr className="relative border-t first:border-t-0 hover:zq-clr-background-secondary @max-[480px]:flex @max-[480px]:flex-wrap @max-[480px]:items-center">
      <th scope="row" className="w-[110px] py-2 text-start font-medium">
        {/* All of the row can be pressed. */}
        <button type="button" className="after:absolute after:inset-0" onClick={() => openDay(day)}>
          {shortDay(new Date(day.date))}
        </button>
      </th>
      <td className="py-2 @max-[480px]:flex-1">
        <div className={`h-2 rounded-full ${practiceDayLook(day)}`} style={{ width: `${(day.count / most) * 100}%` }} />
      </td>
      <td className="w-[90px] py-2 pl-4 text-right tabular-nums zq-clr-content-secondary">
        {day.count > 0 && formatAnswerCount(day.count)}
      </td>
      <td className="w-[150px] py-2 pl-4 text-right text-sm zq-clr-content-tertiary @max-[480px]:w-full @max-[480px]:p-0 @max-[480px]:pb-2 @max-[480px]:empty:hidden">
        {remarkOn(day)}
      </td>
    </tr>
  );
}

/**
 * The year can be left out, as 60 days never hold the same date twice.
 */
function shortDay(date: Date): string {
  const parts = { weekday: "short", day: "numeric", month: "short" } as const;
  return new Intl.DateTimeFormat(getInterfaceLocale(), parts).format(date);
}

/** A card that is forgotten is answered several times. */
const formatAnswerCount = (count: number): string =>
  count === 1 ? translate("1 answer") : translate("{{count, number}} answers", { count });

/**
 * The title spells the date out in full, year included, in the interface language. The popup gets
 * the day object the row was drawn from.
 */
function openDay(day: LearningHistoryDay): void {
  const date = new Intl.DateTimeFormat(getInterfaceLocale(), { dateStyle: "full" }).format(new Date(day.date));
  setPopupContent(<PracticeDay day={day} />, { title: date, size: "sm", allowClickOutsideToCancel: true });
}

/**
 * The total, the goals and the remark come from the day as it was handed over. The split by device
 * is not part of that day and is read here from the counter, by the day's name.
 */
function PracticeDay({ day }: { day: LearningHistoryDay }): ReactElement {
  const byDevice = useReactive(
    () => getActionsInQueueCounter(currentKnowledgeBaseId()).getByDevice(day.date),
    [day],
    "practiceDay",
  );
  const learned = day.needToLearnCardsLearnedForFirstTime;
  // Shows the target, not what was done: a goal of 20 reads "20, reached" once met and "20"
  // before.
  const goal = (count: number, isMet: boolean) =>
    isMet ? translate("{{count, number}}, reached", { count }) : translate("{{count, number}}", { count });
  // Pairs of name and value in the order shown. The line on new cards is left out when there were
  // none, and the devices follow at the end, one line for each. The cast keeps the spread entry a
  // pair of strings for the type checker.
  const facts: [string, string][] = [
    [translate("Practiced"), formatAnswerCount(day.count)],
    [translate("Daily goal"), goal(day.dailyGoal, day.metDailyGoal)],
    [translate("For the streak"), goal(day.streakGoal, day.metStreakGoal)],
    ...(learned > 0
      ? [[translate("New cards learned"), translate("{{count, number}}", { count: learned })] as [string, string]]
      : []),
    ...byDevice.map(([id, count]): [string, string] => [getDeviceLabel(id), formatAnswerCount(count)]),
  ];
  const remark = remarkOn(day);
  return (
    <>
      <dl className="grid grid-cols-[auto_auto] gap-x-6 gap-y-2 text-ui">
        {facts.map(([name, value]) => (
          <Fragment key={name}>
            <dt className="zq-clr-content-tertiary">{name}</dt>
            <dd className="text-end tabular-nums">{value}</dd>
          </Fragment>
        ))}
      </dl>
      {remark && <p className="mt-4 text-ui zq-clr-content-secondary">{remark}</p>}
    </>
  );
}

/**
 * The first match wins, so the order is a ranking. A day with a multiplier of 2 that also met its
 * goal reads "2 times the goal", not "Goal reached". An empty string means there is nothing to
 * say: the popup then leaves out the paragraph, and the narrow table hides the cell.
 */
function remarkOn(day: LearningHistoryDay): string {
  if (day.frozen) return translate("Saved by a freeze");
  if (day.autoKeptStreakNoCardsDue) return translate("Counts for your streak");
  if (day.stretchMultiplier > 1) return translate("{{count, number}} times the goal", { count: day.stretchMultiplier });
  if (day.metDailyGoal) return translate("Goal reached");
  return day.metStreakGoal ? translate("Enough for the streak") : "";
}

/** Days before anybody practised say nothing. Today always stands there. */
function sinceFirstPractice(days: LearningHistoryDay[]): LearningHistoryDay[] {
  // A met streak goal also counts as a beginning, even on a day without answers. Counts of 0, 0,
  // 5, 0 with no streak goal met before the third day leave 5, 0: gaps after the start are kept.
  const first = days.findIndex(({ count, metStreakGoal }) => count > 0 || metStreakGoal);
  // With no practice at all, findIndex gives -1 and just the last day is kept, which is today,
  // since both callers ask for days up to today.
  return first < 0 ? days.slice(-1) : days.slice(first);
}
