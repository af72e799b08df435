import type { DailyGoalCalculationDetails, DailyGoalRecord, ExamGoalDetails } from "../goals/daily_goal_record.ts";
import type { ExamGoalMark } from "../goals/goal_settings.ts";
import { type ExamFigures, type ExamGoalChangeWarning, planExamPart } from "./exam_part.ts";

/** What the goal of a day follows from. Counts of cards leave out those of exams, unless they say otherwise. */
export interface GoalFigures {
  dateBucket: string;
  now: number;
  /** What this device has worked out earlier today. */
  stored?: DailyGoalRecord;

  maxDailyTarget: number;
  activeDailyTargetMode: string;
  includeAllCards: boolean;
  streakGoalMode: string;

  hasActiveDecks: boolean;
  /** Active ones in decks of any status, and outside of decks. */
  cardCount: number;
  createdLastWeek: number;
  dueInWeek: number;
  activeDueInWeek: number;
  activeDueToday: number;
  /** As it was when the day began. */
  activeDueInWeekAtStart: number;
  activeDueTodayAtStart: number;
  /** With those of exams. */
  dueToday: number;

  actionsToday: number;
  practicedByScope: Readonly<Record<string, number>>;
  exams: readonly ExamFigures[];
  /** What the user has dismissed today, by exam. */
  dismissals: Readonly<Record<string, { dateBucket: string; cardCount: number } | undefined>>;
}

export interface GoalPlan {
  record: DailyGoalRecord;
  warnings: ExamGoalChangeWarning[];
  satisfiedExams: { examId: string; reason: ExamGoalMark["reason"] }[];
}

/** Enough to keep a streak with the usual setting, and the smallest goal while there are cards. */
export const SMALL_GOAL = 10;
const DAYS_PER_WEEK = 7;
/** Above the weekly average, so that little is left over after a missed day. In whole numbers, to round exactly. */
const HEADROOM_PERCENT = 110;

/**
 * Today's goal: a part for each exam, one for the active decks and one for everything else. Later in the day the parts stay
 * as they were, as far as cards are left, so that the goal does not run away from the user.
 */
export function planTodaysGoal(figures: GoalFigures): GoalPlan {
  const { activeDailyTargetMode, hasActiveDecks, includeAllCards, maxDailyTarget, practicedByScope } = figures;
  const isShared = activeDailyTargetMode === "include_in_global_cap";
  const emptiesAllDue = activeDailyTargetMode === "empty_all_due_each_day";
  const hasFewDue = figures.dueToday >= 1 && figures.dueToday <= SMALL_GOAL;

  const exams = figures.exams.map((exam) => ({ exam, ...planExamPart(exam, figures, hasFewDue) }));
  const examTotal = sum(exams.map(({ part }) => part));
  const examDue = sum(exams.map(({ exam }) => exam.due));
  const leftOfTarget = Math.max(0, maxDailyTarget - examTotal);

  const isWeekly = activeDailyTargetMode === "empty_each_week" || (includeAllCards && isShared);
  const activePeriod = isWeekly ? DAYS_PER_WEEK : 1;
  const activeInteractions = isWeekly ? figures.activeDueInWeekAtStart : figures.activeDueTodayAtStart;
  const smoothedActive = Math.ceil(activeInteractions / activePeriod);
  let active = includeAllCards ? 0 : Math.min(smoothedActive, figures.activeDueTodayAtStart);
  if (isShared) active = Math.min(active, maxDailyTarget);

  const dueOutsideActive = includeAllCards ? figures.dueInWeek : figures.dueInWeek - figures.activeDueInWeek;
  const otherInteractions = Math.max(0, dueOutsideActive) + figures.createdLastWeek;
  const smoothedOther = Math.ceil((otherInteractions * HEADROOM_PERCENT) / (DAYS_PER_WEEK * 100));
  let other = hasActiveDecks ? 0 : SMALL_GOAL;
  if (includeAllCards) other = isShared ? Math.min(smoothedOther, leftOfTarget) : smoothedOther;

  const otherDueToday = Math.max(0, figures.dueToday - figures.activeDueToday - examDue);
  const activePracticed = practicedByScope.active ?? 0;
  if (emptiesAllDue && includeAllCards) {
    const dueAndDone = figures.activeDueToday + otherDueToday + activePracticed + (practicedByScope.other ?? 0);
    other = Math.max(other, dueAndDone);
  } else if (emptiesAllDue) active = Math.max(active, figures.activeDueToday + activePracticed);

  const examsAndActive = examTotal + active;
  let smallest = 0;
  if (includeAllCards) {
    if (other + examsAndActive === 0) other = Math.min(figures.dueToday, maxDailyTarget);
    if (other + examsAndActive < Math.min(SMALL_GOAL, maxDailyTarget)) {
      smallest = Math.min(SMALL_GOAL, maxDailyTarget, figures.cardCount);
      other = Math.max(other, smallest - examsAndActive);
    }
  }

  const total = other + examsAndActive;
  const dueAll = figures.activeDueToday + otherDueToday + examDue;
  const numCurrentlyDue = Math.max(dueAll + figures.actionsToday, hasActiveDecks ? 0 : total, smallest);
  const isWholeGoal = figures.streakGoalMode === "entire_daily_goal" || total < SMALL_GOAL;

  const calculationDetails: DailyGoalCalculationDetails = {
    activeDailyTargetMode,
    includeAllCardsInDailyGoal: includeAllCards,
    activeCards: {
      ...(isShared && !includeAllCards && { cap: maxDailyTarget, capKind: "shared" }),
      finalGoal: active,
      numCurrentlyDue: figures.activeDueToday,
      interactionsOverPeriod: activeInteractions,
      periodDays: activePeriod,
      smoothedDailyGoal: smoothedActive,
      dueToday: figures.activeDueTodayAtStart,
      dueOverPeriod: figures.activeDueInWeekAtStart,
    },
    nonActiveCards: {
      ...(isShared && includeAllCards && { cap: leftOfTarget, dailyTarget: maxDailyTarget }),
      capKind: isShared ? "shared" : "row",
      goalFromExamsAndActive: examsAndActive,
      finalGoal: other,
      numCurrentlyDue: includeAllCards ? figures.activeDueToday + otherDueToday : otherDueToday,
      interactionsOverPeriod: otherInteractions,
      periodDays: DAYS_PER_WEEK,
      smoothedDailyGoal: smoothedOther,
    },
    examGoalsByExamId: Object.fromEntries(
      exams.flatMap(({ exam, details }): [string, ExamGoalDetails][] => (details ? [[exam.examId, details]] : [])),
    ),
  };
  const fresh: DailyGoalRecord = {
    totalGoal: total,
    totalGoalWithDueCount: { totalGoal: total, numCurrentlyDue },
    computedAt: figures.now,
    firstTotalGoal: total,
    streakGoal: isWholeGoal ? total : Math.min(SMALL_GOAL, numCurrentlyDue),
    activeGoal: active,
    nonActiveGoal: other,
    examGoalsByExamId: Object.fromEntries(exams.map(({ exam, part }) => [exam.examId, part])),
    examCardCountsByExamId: Object.fromEntries(exams.map(({ exam, cardCount }) => [exam.examId, cardCount])),
    calculationDetails,
  };
  return {
    record: figures.stored ? mergeDailyGoalRecords(figures.stored, fresh) : fresh,
    warnings: exams.flatMap(({ warning }) => warning ?? []),
    satisfiedExams: exams.flatMap(({ exam, satisfied }) =>
      satisfied ? [{ examId: exam.examId, reason: satisfied }] : [],
    ),
  };
}

/**
 * During a day the part of the other cards never shrinks below what is still due, unless the user chooses another goal, and the streak
 * goal stays.
 */
function mergeDailyGoalRecords(stored: DailyGoalRecord, fresh: DailyGoalRecord): DailyGoalRecord {
  const dueOf = (record: DailyGoalRecord) => record.totalGoalWithDueCount?.numCurrentlyDue ?? record.totalGoal;
  const due = Math.max(dueOf(stored), dueOf(fresh));
  const examTotal = sum(Object.values(fresh.examGoalsByExamId ?? {}));
  const active = Math.min(fresh.activeGoal ?? 0, Math.max(0, due - examTotal));
  const details = fresh.calculationDetails;
  const isSameChoice = (["activeDailyTargetMode", "includeAllCardsInDailyGoal"] as const).every(
    (setting) => stored.calculationDetails?.[setting] === details?.[setting],
  );
  const storedOther = (isSameChoice && stored.nonActiveGoal) || 0;
  const target = details?.nonActiveCards.dailyTarget ?? Number.POSITIVE_INFINITY;
  const other = Math.min(
    Math.max(storedOther, fresh.nonActiveGoal ?? 0),
    Math.max(0, target - examTotal - active),
    Math.max(0, due - examTotal - active),
  );
  const totalGoal = active + other + examTotal;
  return {
    ...fresh,
    totalGoal,
    totalGoalWithDueCount: { totalGoal, numCurrentlyDue: dueOf(fresh) },
    firstTotalGoal: stored.firstTotalGoal || stored.totalGoal || totalGoal,
    streakGoal: stored.streakGoal || fresh.streakGoal,
    activeGoal: active,
    nonActiveGoal: other,
    calculationDetails: details && {
      ...details,
      activeCards: { ...details.activeCards, finalGoal: active },
      nonActiveCards: {
        ...details.nonActiveCards,
        finalGoal: other,
        goalFromExamsAndActive: examTotal + active,
      },
    },
  };
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
