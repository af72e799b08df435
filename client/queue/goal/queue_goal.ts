/*
 * Turns the number of cards left and the day's answers, those still pending included, into what is
 * shown of today's goal. Targets and progress are read from the goal modules and handed as plain
 * values to the functions of goal_display, which work out the result. A queue over the whole
 * knowledge base is measured by the daily target, one for a deck by the part that an exam or the
 * active decks have in it. The display functions are reactive; the async one awaits target and
 * count first and then reads once, without leaving dependencies.
 */
import { getVisibleExamWarningForExam } from "#client/cards/exams/exam_warnings.ts";
import {
  getActiveCardsTodayTarget,
  getExamGoalsByExamIdForToday,
  getPracticedByScopeForTodayIncludingPending,
  getQueueActionsTodayIncludingPending,
  getTodaysDailyGoalProgressIncludingPending,
  getTodaysRemainingGoal,
  isExamGoalSatisfiedToday,
} from "#client/cards/goals/daily_goal.ts";
import { userAverageTimePerCardSeconds } from "#client/cards/goals/practice_limits.ts";
import { countCardsOfToday, getExamGoalForToday, type TodaysCounts } from "#client/cards/todays_cards.ts";
import { getCardsTodayTarget, getCardsTodayTargetAsync } from "#client/cards/todays_goal/todays_goal.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getActiveDailyTargetMode } from "#client/settings/core_user_settings.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import {
  buildGoalSegments,
  computeGlobalGoalDisplay,
  computeSubQueueGoalDisplay,
  computeTodaysGoal,
  type GoalDisplayInfo,
  type GoalSegment,
  type SubQueueGoal,
  type TodaysGoal,
} from "./goal_display.ts";

interface QueueOfGoal {
  knowledgeBaseId: string;
  /** Cards left in the queue. */
  numberOfCards: number;
  /**
   * The deck or exam whose part of the goal is shown. Without it, and without isOfItsOwn, the goal
   * of the whole day counts.
   */
  subQueueId?: string;
  /** The user has chosen its cards: it counts up to their number, whatever the day asks for. */
  isOfItsOwn?: boolean;
  /**
   * Used only for a deck or a queue of its own; the global goal doesn't look at it.
   */
  studiedInSession?: number;
}

/** Reactive: it moves with each answer, before that is written. */
export function getQueueGoalDisplay(queue: QueueOfGoal): GoalDisplayInfo {
  const { isOfItsOwn, knowledgeBaseId, numberOfCards, studiedInSession = 0, subQueueId } = queue;
  // isOfItsOwn wins over a subQueueId. The goal is then null and studiedInScope 0, which leaves
  // only the number of cards and what was studied in the session to count by.
  if (subQueueId || isOfItsOwn) {
    const subQueueGoal = isOfItsOwn ? null : getSubQueueGoal(knowledgeBaseId, subQueueId!);
    const studiedInScope = getStudiedInScope(knowledgeBaseId, subQueueGoal);
    return computeSubQueueGoalDisplay({ numberOfCards, studiedInScope, studiedInSession, subQueueGoal });
  }
  const progress = getTodaysDailyGoalProgressIncludingPending(knowledgeBaseId);
  return computeGlobalGoalDisplay({
    dailyTarget: getCardsTodayTarget(knowledgeBaseId),
    studiedToday: getQueueActionsTodayIncludingPending(knowledgeBaseId),
    totalDue: Math.max(0, numberOfCards),
    goalProgress: progress?.progress,
    satisfiedExamCredit: progress?.satisfiedExamCredit,
  });
}

/** What stands for the queue where it is not open. */
export interface QueueIndicator {
  /** Cards to practise until today's goal is reached, and then until the next one. */
  displayCount: number;
  /** The same, but 0 once today's goal is reached. */
  remainingToDailyTarget: number;
}

/** Reactive. */
export function getQueueIndicator(knowledgeBaseId: string, numberOfCards: number): QueueIndicator {
  // With 7 to display, both numbers are 7 until the first goal is done. After that displayCount
  // goes on towards the next goal, while remainingToDailyTarget is 0.
  const { displayCount, isFirstGoalDone } = getQueueGoalDisplay({ knowledgeBaseId, numberOfCards });
  return { displayCount, remainingToDailyTarget: isFirstGoalDone ? 0 : displayCount };
}

/** Runs in the heavy worker, for whoever wants to know once. */
export async function getQueueIndicatorDataAsync(
  knowledgeBaseId: string,
): Promise<QueueIndicator & { numActivePhaseCardsInQueue: number }> {
  // Awaited for its effect, not its result: the indicator below reads the target synchronously
  // through getCardsTodayTarget.
  await getCardsTodayTargetAsync(knowledgeBaseId);
  const { byScope, total } = await countCardsOfToday(knowledgeBaseId);
  // The answer is given once, so a computation that may be running around it must not come to
  // depend on these reads.
  const indicator = Tracker.nonreactive(() => getQueueIndicator(knowledgeBaseId, total));
  return { ...indicator, numActivePhaseCardsInQueue: byScope.active! };
}

/** Reactive. */
export function getTodaysGoalSegments(knowledgeBaseId: string): GoalSegment[] {
  const record = getTodaysRemainingGoal(knowledgeBaseId);
  const examOf = (examId: string) => {
    // While the exam isn't found, name and date are undefined. The fallback at the end turns a
    // null date into undefined too.
    const exam = getZibCollection(knowledgeBaseId).findOneAsyncReactive(examId);
    return { name: exam?.getExamName(), date: exam?.getExamDate() ?? undefined };
  };
  if (!record) return [];
  // What was practised beyond one part fills the others, as it does for the day's goal as a whole.
  const { perScope = {} } = getTodaysDailyGoalProgressIncludingPending(knowledgeBaseId) ?? {};
  return buildGoalSegments(record, perScope, examOf).map((segment) => {
    const { examId } = segment;
    // Only a segment with an examId can have a warning. The others are passed on as they are,
    // without the key hasWarning.
    const hasWarning = !!examId && !!getVisibleExamWarningForExam(examId, "behind_on_schedule", knowledgeBaseId);
    return hasWarning ? { ...segment, hasWarning } : segment;
  });
}

/** Reactive. */
export function getTodaysGoal(
  knowledgeBaseId: string,
  { byScope, total }: Pick<TodaysCounts, "byScope" | "total">,
): TodaysGoal {
  // Target and progress come from the same reads as in getQueueGoalDisplay. A change to one
  // belongs in the other too, or the two would show different goals.
  const progress = getTodaysDailyGoalProgressIncludingPending(knowledgeBaseId);
  return computeTodaysGoal({
    goal: {
      dailyTarget: getCardsTodayTarget(knowledgeBaseId),
      studiedToday: getQueueActionsTodayIncludingPending(knowledgeBaseId),
      goalProgress: progress?.progress,
      satisfiedExamCredit: progress?.satisfiedExamCredit,
    },
    mode: getActiveDailyTargetMode(knowledgeBaseId),
    dueCards: total,
    cardsByScope: byScope,
    secondsPerCard: userAverageTimePerCardSeconds(),
    segments: getTodaysGoalSegments(knowledgeBaseId),
  });
}

/** The exam that the deck belongs to, or the active decks, if they have a part in today's goal. */
function getSubQueueGoal(knowledgeBaseId: string, subQueueId: string): SubQueueGoal | null {
  // The cases are tried in order: an exam at or above the deck, the only exam of today, then the
  // active decks. Null means that the deck has no part in today's goal.
  const deck = getZibCollection(knowledgeBaseId).findOne(subQueueId);
  if (!deck) return null;
  const examGoals = getExamGoalsByExamIdForToday(knowledgeBaseId);
  const status = deck.getDeckActiveStatusRecursiveSlow();
  // The search begins with the deck itself. Being listed in today's exam goals is not enough, it
  // needs an exam config as well.
  const exam = deck.firstInclusiveZibOrAncestorMatchingPredicate(
    (zib) => zib._id in examGoals && !!zib.getExamConfig(),
  );
  // An exam found here settles it: without a goal for today the result is null, and the active
  // decks are not tried.
  if (exam) return getExamGoalForToday(exam) === undefined ? null : examGoal(exam, examGoals);
  // The deck is in some exam, but none was found above it. If today's goals are 12 for one exam
  // alone, it must be that one. With a second exam there is no telling which, and the code goes on
  // to the active decks.
  const [onlyExamId, ...otherExams] = Object.keys(examGoals);
  if (status === DeckActiveStatus.InAnyExam && onlyExamId && otherExams.length === 0) {
    // The id alone is enough to look up the target, so an exam that can't be found still gives a
    // goal, with an empty name.
    return examGoal(getZibCollection(knowledgeBaseId).findOne(onlyExamId) ?? { _id: onlyExamId }, examGoals);
  }
  // The second check matters for a deck whose recursive status is something else, such as
  // InAnyExam, although it or a deck above it is marked active.
  const isStudied =
    status === DeckActiveStatus.InAnyActive ||
    deck.firstInclusiveZibOrAncestorMatchingPredicate((zib) => zib.getDeckStatus() === DeckStatus.Active);
  const goalTarget = getActiveCardsTodayTarget(knowledgeBaseId);
  return isStudied && goalTarget ? { goalKind: "active", goalTarget, scopeKey: "active" } : null;
}

/**
 * The id has to be a key of examGoals, since the target is taken from there unchecked. Both
 * callers see to that: one tests for the key, the other takes the id from the keys.
 */
function examGoal(exam: ZibObject | { _id: string }, examGoals: Record<string, number>): SubQueueGoal {
  const examName = "getExamName" in exam ? exam.getExamName() : "";
  return { goalKind: "exam", goalTarget: examGoals[exam._id]!, scopeKey: exam._id, examName };
}

function getStudiedInScope(knowledgeBaseId: string, goal: SubQueueGoal | null): number {
  if (!goal) return 0;
  const practised = getPracticedByScopeForTodayIncludingPending(knowledgeBaseId)[goal.scopeKey] ?? 0;
  const isSatisfied = goal.goalKind === "exam" && isExamGoalSatisfiedToday(goal.scopeKey, knowledgeBaseId);
  // A satisfied exam counts as practised up to its target at least, rounded up to whole cards.
  // With a target of 12.4, 9 practised cards count as 13, while 15 stay 15.
  return isSatisfied ? Math.max(practised, Math.ceil(goal.goalTarget)) : practised;
}
