/*
 * Shows today's progress as ladders of steps, in a panel that its owner closes. Practice with an
 * exam id gets the ladder for learning new cards; other practice gets the day's global ladder,
 * with the deck's own sections above it unless its goal already is that of the whole day. Reactive
 * reads collect the figures, the builders in ladder_rows turn them into rows, and GoalLadder draws
 * whichever list it is given. It tells rows apart by their ids alone, so the strings tested here
 * must stay equal to those the builders set.
 */
import { type CSSProperties, type ReactElement, type ReactNode, useState } from "react";
import {
  getQueueActionsTodayIncludingPending,
  getStreakGoalForToday,
  getTodaysDailyGoalProgressIncludingPending,
  hasExamGoalSatisfiedForReasonToday,
} from "#client/cards/goals/daily_goal.ts";
import { userAverageTimePerCardSeconds } from "#client/cards/goals/practice_limits.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { getLearnedByExam, getLearnNewItem, progressOf } from "#client/cards/learning_plan/exam_content.ts";
import { getCurrentStreakDays, isStreakCreditedOn } from "#client/cards/streaks/streak_credit.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { SegmentedBar } from "#client/ui/controls/segmented_bar.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CheckIcon,
  ChevronDownIcon,
  ChevronRightIcon,
  CloseIcon,
  DueCardsFilledGradientIcon,
  ExamPadFilledIcon,
  InfoIcon,
  LayersIcon,
  SidebarDailyGoalIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Env } from "#libs/shared/env.ts";
import { useCardCounts } from "../../card_counts.ts";
import { type GoalSegment, withCardsLeft } from "../../goal/goal_display.ts";
import { readQueueCount } from "../../goal/queue_count.ts";
import { getQueueGoalDisplay, getTodaysGoalSegments } from "../../goal/queue_goal.ts";
import { readTodaysCounts } from "../../goal/todays_count.ts";
import type { Practice } from "../../practice/practice.ts";
import { type GoalLadderRow, globalLadder, learnNewLadder, localLadder } from "./ladder_rows.ts";

interface FlashcardProgressProps {
  practice: Practice;
  close(): void;
}

/** How far the user has come today: in what is practised now, and in the day as a whole. */
export function FlashcardProgressContent({ practice, close }: FlashcardProgressProps): ReactElement {
  // Each branch is a component of its own, so each can call its own hooks while the order of hooks
  // in this one stays fixed.
  const { examId } = practice.props;
  const { isPhone } = Env.mobile.mode;
  return (
    <div className="w-[390px] max-w-full p-3 text-ui">
      {isPhone && (
        <header className="mb-2 flex items-center justify-between ps-2 font-semibold text-base">
          {translate("Flashcard Progress")}
          <IconButton
            icon={CloseIcon}
            size="large"
            label={translate("Close")}
            data-test="Queue Progress Close Button"
            onClick={close}
          />
        </header>
      )}
      {examId ? <LearnNewStatus practice={practice} examId={examId} /> : <GoalStatus practice={practice} />}
      {isPhone && (
        <Button
          size="large"
          startEnhancer={CheckIcon}
          className="mt-3 w-full"
          data-test="Queue Progress Got It Button"
          onClick={close}
        >
          {translate("Got it")}
        </Button>
      )}
    </div>
  );
}

function GoalStatus({ practice }: { practice: Practice }): ReactElement {
  const { knowledgeBaseId, subQueueId } = practice.props;
  // Stays undefined when the practice is not of one deck, as with a loose set of cards. The titles
  // in readLadders rely on that.
  const deck = useReactive(
    () => (subQueueId ? getZibCollection(knowledgeBaseId).findOneAsyncReactive(subQueueId) : undefined),
    [knowledgeBaseId, subQueueId],
    "deckOfProgress",
  );
  const { all } = useCardCounts(deck);
  // The reads inside readLadders are followed only because it runs within this callback. What
  // comes from outside, the deck and its count included, has to be in the dependency list.
  const { global, local, segments } = useReactive(
    () => readLadders(practice, deck, all),
    [practice, deck, all],
    "flashcardProgress",
  );
  // Without local sections the global ladder stands alone, with no heading and at full strength.
  // With them it is dimmed and gets a heading, provided it has rows.
  return (
    <>
      {local?.map(({ rows, title }) => (
        <section key={title} className="mb-3 border-b pb-3">
          <h2 className="px-2 pt-1 pb-2 font-semibold">{title}</h2>
          <GoalLadder rows={rows} />
        </section>
      ))}
      {/* What is practised now comes first. */}
      <div className={local ? "opacity-75" : ""}>
        {local && global.length > 0 && <h2 className="px-2 pt-1 pb-2 font-semibold">{translate("Global Goals")}</h2>}
        <GoalLadder rows={global} segments={segments} />
      </div>
    </>
  );
}

/** Of a plan, while cards are learnt for the first time. */
function LearnNewStatus({ examId, practice }: { practice: Practice; examId: string }): ReactElement | null {
  const { props, queue } = practice;
  // Serves only as a dependency of the load below, so that the plan is read again whenever the
  // number done in this session changes.
  const numDone = useReactive(() => queue.numDone.get(), [queue], "learnedInSession");
  // The result is wrapped in an object to keep two cases apart: undefined means still loading,
  // while an object without an item means that the exam or its plan was not found.
  const loaded = useAsync(async () => {
    const exam = await getZibCollection(props.knowledgeBaseId).findOneAsync(examId);
    return { item: exam && (await getLearnNewItem(exam)) };
  }, [examId, numDone]);
  const rows = useReactive(
    () => {
      // Nothing is drawn while loading. Otherwise the fallback below would show a total from the
      // queue first and then jump to that of the plan.
      if (!loaded) return undefined;
      const { item } = loaded;
      const today = item && progressOf(item, getLearnedByExam(props.knowledgeBaseId), "day");
      // Without an item there is no row for today, and the total falls back to what the queue
      // still has to teach.
      return learnNewLadder(today, item?.totalRemainingTowardsExam ?? queue.remainingCardCounts().needToLearn);
    },
    [loaded, queue],
    "learnNewStatus",
  );
  return rows ? <GoalLadder rows={rows} /> : null;
}

/** Reactive. */
function readLadders(
  { goal, numStudied, props, queue }: Practice,
  deck: ZibObject | undefined,
  /** Of the deck, without those that are to be learnt first. 0 until they are counted. */
  cardCount: number,
) {
  const { knowledgeBaseId } = props;
  const isOfWholeDay = goal.goalKind === "global";
  // The global ladder needs the day's figures. When the practice has a goal of a deck or an exam,
  // they are worked out anew from all that is due in the queue, since that goal's numbers would be
  // too narrow.
  const day = isOfWholeDay ? goal : getQueueGoalDisplay({ knowledgeBaseId, numberOfCards: readQueueCount().due });
  // A missing streak goal becomes 0, for which globalLadder adds no streak row. A missing credit
  // becomes 0 too, and then the goal has no note.
  const global = globalLadder({
    streakGoal: getStreakGoalForToday(knowledgeBaseId) ?? 0,
    isStreakCredited: isStreakCreditedOn(getDateBucket(), knowledgeBaseId),
    streakDays: getCurrentStreakDays(knowledgeBaseId),
    answered: getQueueActionsTodayIncludingPending(knowledgeBaseId),
    goal: day,
    examCredit: {
      cards: getTodaysDailyGoalProgressIncludingPending(knowledgeBaseId)?.satisfiedExamCredit ?? 0,
      isShort: (["buried", "no_due_cards"] as const).some((reason) =>
        hasExamGoalSatisfiedForReasonToday(reason, knowledgeBaseId),
      ),
      wasRaised: hasExamGoalSatisfiedForReasonToday("goal_met", knowledgeBaseId),
    },
  });
  const { byScope = {} } = readTodaysCounts(knowledgeBaseId) ?? {};
  // Once the first goal is done, nothing is left to share out among the segments, even if
  // displayCount already counts towards a stretch goal.
  const toPractise = day.isFirstGoalDone ? 0 : day.displayCount;
  const segments = withCardsLeft(getTodaysGoalSegments(knowledgeBaseId), toPractise, byScope);
  // The practice is the whole day's, so sections of its own would repeat the global ladder.
  if (isOfWholeDay) return { global, segments };
  const { needToLearn } = queue.remainingCardCounts();
  // The sum is taken before the fallback: 30 counted and 5 to learn give 35, while 0 and 0 give
  // undefined, which localLadder reads as not counted and so leaves out the total. Chosen cards
  // and the mode for all cards have no total row either, through isOfAll.
  const rows = localLadder({
    goal,
    needToLearn,
    totalCards: cardCount + needToLearn || undefined,
    // The goal may count what was practised elsewhere, too: in all decks of the exam, or in all that are studied.
    studiedHere: numStudied,
    isOfAll: !!(props.cardIds || props.subQueueAllMode),
  });
  const isFolder = deck?.isFolder();
  // Only an exam's goal is split into two sections. All other rows stay together under one title,
  // which names loose cards when there is no deck.
  if (goal.goalKind !== "exam") {
    const title = deck
      ? isFolder
        ? translate("This Folder")
        : translate("This Document")
      : translate("For These Cards");
    return { global, segments, local: [{ title, rows }] };
  }
  // These two are work that the exam asks for today. The other rows, what is due and the total,
  // describe the state of the deck and go into the second section.
  const isOfGoal = ({ id }: GoalLadderRow) => id === "scope-goal" || id === "cards-to-learn-here";
  const sections = [
    { title: translate("Today's Exam Goal"), rows: rows.filter(isOfGoal) },
    {
      title: isFolder ? translate("Folder Status") : translate("Document Status"),
      rows: rows.filter((row) => !isOfGoal(row)),
    },
  ];
  // A section without rows would leave a bare heading. An exam with a target of 0 and nothing to
  // learn, for example, keeps only the status section.
  return { global, segments, local: sections.filter((section) => section.rows.length > 0) };
}

/** People ask why far more is due than their plan wants today. */
function DueInfo({ dueCount }: { dueCount: number }): ReactElement {
  // Shown for a "due-here" row without a studied figure, which localLadder gives only for an exam.
  // There the number due can be well above the daily goal.
  const label = translate(
    "There are {{dueCount, number}} cards due today. You can do them for extra practice if you want to get ahead, or practice your daily goal each day this week to stay on track and avoid these spikes.",
    { dueCount },
  );
  return (
    <Tooltip label={label} openDelay={0} maxWidth={300}>
      <span data-test="Queue Tooltip Due Info Icon" className="ms-1.5 inline-flex align-middle">
        <InfoIcon size={14} className="zq-clr-content-tertiary" />
      </span>
    </Tooltip>
  );
}

interface GoalLadderProps {
  rows: readonly GoalLadderRow[];
  /** The parts of the day's goal. */
  segments?: readonly GoalSegment[];
}

/** The first step that is not reached is open; each opens and closes with a click. */
function GoalLadder({ rows, segments = [] }: GoalLadderProps): ReactElement {
  // Holds only the rows that were clicked, by id. A row that is not in it follows the default,
  // which moves on as steps are reached.
  const [toggled, setToggled] = useState<Readonly<Record<string, boolean>>>({});
  // Rows without a studied figure, such as totals, are passed over, as they have no bar to open.
  const next = rows.find(({ done, studied }) => !done && studied !== undefined)?.id;
  return (
    <ul>
      {rows.map((row) => {
        const canOpen = !row.done && row.studied !== undefined;
        // A click outweighs the default, but a done row is closed whatever was clicked. If the
        // streak is done, the goal is open; once the goal is done too, the first stretch goal
        // opens by itself, unless it was closed by hand before.
        const isOpen = canOpen && (toggled[row.id] ?? row.id === next);
        const Indicator = isOpen ? ChevronDownIcon : ChevronRightIcon;
        // The segmented bar replaces the plain one only in the "goal" row and only from two
        // segments on, since a single part would say no more than the whole. An open row has a
        // studied figure, which is why it can be asserted below.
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
              <RowIcon row={row} />
              <span className="min-w-0 flex-1 truncate">
                <span className="font-medium">{row.label}</span>
                {row.labelSuffix && <span className="zq-clr-content-tertiary"> · {row.labelSuffix}</span>}
                {row.id === "due-here" && row.studied === undefined && row.target > 0 && (
                  <DueInfo dueCount={row.target} />
                )}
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
            {row.note && <p className="ps-8 pe-2 pb-2 text-sm zq-clr-content-tertiary">{row.note}</p>}
            {isOpen && row.id === "goal" && segments.length > 1 ? (
              <GoalProgressBar studied={row.studied!} target={row.target}>
                <SegmentedBar segments={segments.map((segment) => ({ ...segment, key: segment.scopeKey }))} />
              </GoalProgressBar>
            ) : (
              isOpen && <GoalProgressBar studied={row.studied!} target={row.target} isOfStreak={row.id === "streak"} />
            )}
          </li>
        );
      })}
    </ul>
  );
}

const STREAK_COLOR = "#E8702E";

/**
 * Keyed by row id. Streak and stretch rows are handled before the lookup, and ids that are not
 * listed, such as "total-cards", get the layers icon.
 */
const pictures: Readonly<Record<string, Icon>> = {
  "scope-goal": ExamPadFilledIcon,
  goal: SidebarDailyGoalIcon,
  "due-here": DueCardsFilledGradientIcon,
};

function RowIcon({ row: { done, id } }: { row: GoalLadderRow }): ReactElement | null {
  if (id === "streak") {
    return (
      <span aria-hidden className={done ? "" : "opacity-50 grayscale"}>
        🔥
      </span>
    );
  }
  // Stretch ids carry an index, as in "stretch-0", so only their beginning can be compared.
  if (id.startsWith("stretch")) return <span aria-hidden>🏆</span>;
  const Picture = pictures[id] ?? LayersIcon;
  return <Picture size={16} className="shrink-0 zq-clr-content-tertiary" />;
}

interface GoalProgressBarProps {
  studied: number;
  target: number;
  isOfStreak?: boolean;
  /** In place of the plain bar. */
  children?: ReactNode;
}

function GoalProgressBar({ children, isOfStreak, studied, target }: GoalProgressBarProps): ReactElement {
  // More may have been practised than the target asks for, and that must not read as a negative
  // number left.
  const remaining = Math.max(0, target - studied);
  // With 15 cards left at 10 seconds each, 150 seconds are 2.5 minutes, shown as 3. The minimum of
  // 1 keeps a few quick cards from reading as 0 minutes; with no card left the time is not shown
  // at all.
  const minutes = Math.max(1, Math.round((remaining * userAverageTimePerCardSeconds()) / 60));
  const time =
    minutes === 1 ? translate("1 minute") : translate("{{minuteCount, number}} minutes", { minuteCount: minutes });
  // A target of 0 counts as a full bar, which avoids dividing by zero; 5 of 20 gives 25. The
  // streak's bar keeps its own colour even with nothing left, by overriding the accent variable
  // for what is inside the span.
  return (
    <div className="px-8 pt-1 pb-3">
      <p className="mb-1.5 text-sm zq-clr-content-tertiary">
        {remaining === 0 ? translate("Done") : translate("{{remaining, number}} left - {{time}}", { remaining, time })}
      </p>
      {children ?? (
        <span style={isOfStreak ? ({ "--content-accent": STREAK_COLOR } as CSSProperties) : undefined}>
          <ProgressBar
            percentage={target === 0 ? 100 : (100 * studied) / target}
            color={remaining === 0 && !isOfStreak ? "success" : "accent"}
            aria-label={translate("Progress")}
          />
        </span>
      )}
    </div>
  );
}
