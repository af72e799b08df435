/*
 * Shows today's progress as one or two lists of goals, each goal with a card count and, when open,
 * a progress bar. readLadders gathers the figures from the practice and the knowledge base and
 * passes them to globalLadder and localLadder, which decide on the rows. GoalLadder draws those
 * rows and keeps which are open, and GoalProgressBar turns the counts of an open row into cards
 * and minutes left.
 */
import { type ReactElement, useState } from "react";
import { getQueueActionsTodayIncludingPending, getStreakGoalForToday } from "#client/cards/goals/daily_goal.ts";
import { userAverageTimePerCardSeconds } from "#client/cards/goals/practice_limits.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { getCurrentStreakDays, isStreakCreditedOn } from "#client/cards/streaks/streak_credit.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { getQueueGoalDisplay } from "../goal/queue_goal.ts";
import { readQueueCount } from "../queue_count.ts";
import type { Practice } from "../screen/practice.ts";
import { type GoalLadderRow, globalLadder, localLadder } from "./ladder_rows.ts";

/** How far the user has come today: in what is practised now, and in the day as a whole. */
export function FlashcardProgressContent({ practice }: { practice: Practice }): ReactElement {
  // readLadders reads live values such as queue.numDone, so it runs inside useReactive instead of
  // being called directly. For a global goal it returns neither local nor title, and the panel is
  // then a single list without headings.
  const { global, local, title } = useReactive(() => readLadders(practice), [practice], "flashcardProgress");
  return (
    <div className="w-[390px] max-w-full p-3 text-ui">
      {local && (
        <>
          <h2 className="px-2 pt-1 pb-2 font-semibold">{title}</h2>
          <GoalLadder rows={local} />
          <h2 className="mt-3 border-t px-2 pt-4 pb-2 font-semibold">{translate("Global Goals")}</h2>
        </>
      )}
      <GoalLadder rows={global} />
    </div>
  );
}

/** Reactive. */
function readLadders({ goal, numResumed, props, queue }: Practice) {
  const { knowledgeBaseId, subQueueId } = props;
  const isOfWholeDay = goal.goalKind === "global";
  // A global goal already describes the whole day and is reused. Any other goal covers only its
  // own scope, so the day's figures are worked out separately from the number of due cards.
  const day = isOfWholeDay ? goal : getQueueGoalDisplay({ knowledgeBaseId, numberOfCards: readQueueCount().due });
  // globalLadder adds the streak row only for a target above 0, so falling back to 0 leaves the
  // row out when there is no streak goal.
  const global = globalLadder({
    streakGoal: getStreakGoalForToday(knowledgeBaseId) ?? 0,
    isStreakCredited: isStreakCreditedOn(getDateBucket(), knowledgeBaseId),
    streakDays: getCurrentStreakDays(knowledgeBaseId),
    answered: getQueueActionsTodayIncludingPending(knowledgeBaseId),
    goal: day,
  });
  if (isOfWholeDay) return { global };
  const deck = subQueueId ? getZibCollection(knowledgeBaseId).findOneAsyncReactive(subQueueId) : undefined;
  // A count of 0 becomes undefined, which localLadder takes as not yet known: it keeps the due row
  // and omits the total. Passed on as 0, it would drop the due row and show a total of 0. With 5
  // resumed and 3 done, studiedHere is 8, and 12 still due make a target of 20.
  const local = localLadder({
    goal,
    needToLearn: queue.remainingCardCounts().needToLearn,
    totalCards: deck?.countOfActiveCardsInDeckCached() || undefined,
    // The goal may count what was practised elsewhere, too: in all decks of the exam, or in all that are studied.
    studiedHere: numResumed + queue.numDone.get(),
  });
  if (!deck) return { global, local, title: translate("For These Cards") };
  return { global, local, title: deck.isFolder() ? translate("This Folder") : translate("This Document") };
}

/** The first step that is not reached is open; each opens and closes with a click. */
export function GoalLadder({ rows }: { rows: readonly GoalLadderRow[] }): ReactElement {
  // Holds only the rows the user has clicked, by row id. A row without an entry follows the
  // default, so ids must stay the same between renders.
  const [toggled, setToggled] = useState<Readonly<Record<string, boolean>>>({});
  // Compares with undefined because 0 is a valid count: "cards-to-learn-here" starts at 0 and can
  // still be the open step. Rows without a count, such as "total-cards", are passed over.
  const next = rows.find(({ done, studied }) => !done && studied !== undefined)?.id;
  return (
    <ul>
      {rows.map((row) => {
        const canOpen = !row.done && row.studied !== undefined;
        // The ?? lets a stored false win, so the next step stays closed once the user has closed
        // it. When a step is done, the default moves to the following one, which opens unless it
        // was toggled before.
        const isOpen = canOpen && (toggled[row.id] ?? row.id === next);
        const Indicator = isOpen ? ChevronDownIcon : ChevronRightIcon;
        return (
          <li key={row.id} data-test={`Goal Ladder Row ${row.id}`}>
            <button
              type="button"
              disabled={!canOpen}
              aria-expanded={canOpen ? isOpen : undefined}
              className="flex h-9 w-full items-center gap-2 rounded-sm px-2 text-start enabled:hover:zq-clr-background-secondary"
              onClick={() => setToggled({ ...toggled, [row.id]: !isOpen })}
            >
              <span className="w-4 shrink-0 zq-clr-content-tertiary">{canOpen && <Indicator size={14} />}</span>
              <span className="min-w-0 flex-1 truncate">
                <span className="font-medium">{row.label}</span>
                {row.labelSuffix && <span className="zq-clr-content-tertiary"> · {row.labelSuffix}</span>}
              </span>
              <span
                className={`flex items-center gap-1 tabular-nums ${row.done ? "zq-clr-content-success" : "zq-clr-content-secondary"}`}
              >
                {row.done && <CheckIcon size={14} aria-label={translate("Done")} />}
                {row.target === 1
                  ? translate("1 card")
                  : translate("{{cardCount, number}} cards", { cardCount: row.target })}
              </span>
            </button>
            {isOpen && <GoalProgressBar studied={row.studied!} target={row.target} />}
          </li>
        );
      })}
    </ul>
  );
}

function GoalProgressBar({ studied, target }: { studied: number; target: number }): ReactElement {
  // Whether a row is done is decided apart from its counts, so studied can exceed target in an
  // open row: 25 of 20 gives 0 left, not -5.
  const remaining = Math.max(0, target - studied);
  // At 8 seconds per card, 30 cards left give 240 / 60 = 4 minutes. Two cards give 0.27, which
  // rounds to 0 and is raised to 1. With nothing left the minute is computed too, but the text
  // reads "Done" instead.
  const minutes = Math.max(1, Math.round((remaining * userAverageTimePerCardSeconds()) / 60));
  const time =
    minutes === 1 ? translate("1 minute") : translate("{{minuteCount, number}} minutes", { minuteCount: minutes });
  // A target of 0 counts as full, since 0 / 0 would give NaN as the percentage.
  return (
    <div className="px-8 pt-1 pb-3">
      <p className="mb-1.5 text-sm zq-clr-content-tertiary">
        {remaining === 0 ? translate("Done") : translate("{{remaining, number}} left - {{time}}", { remaining, time })}
      </p>
      <ProgressBar
        percentage={target === 0 ? 100 : (100 * studied) / target}
        color={remaining === 0 ? "success" : "accent"}
        aria-label={translate("Progress")}
      />
    </div>
  );
}
