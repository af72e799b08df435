import type { DailyGoalRecord, ExamGoalDetails } from "../goals/daily_goal_record.ts";
import type { ExamGoalMark } from "../goals/goal_settings.ts";
import type { GoalFigures } from "./goal_plan.ts";

/** An exam that is prepared for. Cards that were made to be learnt first are not counted. */
export interface ExamFigures {
  examId: string;
  examName: string;
  cards: number;
  /** Without cards that are in an earlier exam: their answers count there. */
  due: number;
  /** Answers that counted for this exam today. */
  practiced: number;
  /** Of the same cards, those whose newest answer is of today. */
  practicedToday: number;
  /** Its cards that were learnt for the first time today. */
  learned: number;
  /** What the exam asks for today. Not needed while `isExamPartKept`. */
  estimate?: ExamGoalEstimate;
}

export interface ExamGoalEstimate {
  smoothedTodaysGoal: number;
  numDueCardsStartOfDay: number;
  dailyGoalRangeMax: number;
  /** Cards a day, whatever the range allows. */
  neededPerDay: number;
  /** More than the range allows: the exam is behind. */
  isOutOfRange: boolean;
  goalPeriodDays: number;
  numCardsDueOverSafetyPeriod: number;
  smoothedDailyGoalSource: string;
  /** Cards that will probably have been forgotten within so many days. */
  numCardsThatWillBeStaleInStalePeriod: number;
  lengthOfStalePeriodInDays: number;
}

/** The type under which the warnings are stored. */
export const DAILY_GOAL_CHANGE = "daily_goal_change";

/** The user decides whether the exam's part changes in the middle of a day. */
export interface ExamGoalChangeWarning {
  type: typeof DAILY_GOAL_CHANGE;
  examId: string;
  examName: string;
  dateBucket: string;
  previousDailyGoal: number;
  recomputedDailyGoal: number;
  cardCount: number;
}

interface ExamPart {
  part: number;
  /** As the record keeps it. An old count has the question asked again. */
  cardCount: number;
  details?: ExamGoalDetails;
  warning?: ExamGoalChangeWarning;
  satisfied?: ExamGoalMark["reason"];
}

/** Nothing was added to the exam or taken from it since its part was worked out. */
export function isExamPartKept(stored: DailyGoalRecord | undefined, examId: string, cards: number): boolean {
  return !!stored?.examGoalsByExamId?.[examId] && stored.examCardCountsByExamId?.[examId] === cards;
}

export function planExamPart(exam: ExamFigures, figures: GoalFigures, hasFewDue: boolean): ExamPart {
  const planned = { ...partOf(exam, figures, hasFewDue) };
  const stored = figures.stored?.examGoalsByExamId?.[exam.examId] ?? 0;
  if (exam.due === 0 && planned.part > exam.practiced) planned.satisfied = "no_due_cards";
  if (stored > 0 && exam.practiced >= Math.ceil(stored)) planned.satisfied = "goal_met";
  return planned;
}

function partOf(exam: ExamFigures, figures: GoalFigures, hasFewDue: boolean): ExamPart {
  const { cards: cardCount, due, estimate, examId } = exam;
  const { dateBucket, dismissals, stored } = figures;
  const storedPart = stored?.examGoalsByExamId?.[examId] ?? 0;
  const storedCardCount = stored?.examCardCountsByExamId?.[examId];
  const reachable = Math.max(exam.practiced, exam.practicedToday - exam.learned) + due;
  const keptPart = Math.min(storedPart, reachable);
  const storedDetails = stored?.calculationDetails?.examGoalsByExamId[examId];
  const keptDetails = storedDetails && { ...storedDetails, finalGoal: keptPart, numCurrentlyDue: due };
  if (isExamPartKept(stored, examId, cardCount) || !estimate) {
    return { part: keptPart, cardCount, details: keptDetails };
  }

  const wanted = Math.ceil(estimate.smoothedTodaysGoal);
  const fresh = Math.min(reachable, hasFewDue ? Math.max(wanted, estimate.numDueCardsStartOfDay) : wanted);
  const tolerance = Math.max(10, Math.ceil(0.1 * storedPart));
  if (storedCardCount !== undefined && storedPart > 0 && Math.abs(fresh - storedPart) > tolerance) {
    const dismissal = dismissals[examId];
    const isDismissed = dismissal?.dateBucket === dateBucket && dismissal.cardCount === cardCount;
    if (isDismissed) return { part: keptPart, cardCount, details: keptDetails };
    return {
      part: keptPart,
      cardCount: storedCardCount,
      details: keptDetails,
      warning: {
        type: DAILY_GOAL_CHANGE,
        examId,
        examName: exam.examName,
        dateBucket,
        previousDailyGoal: storedPart,
        recomputedDailyGoal: fresh,
        cardCount,
      },
    };
  }
  const details: ExamGoalDetails = {
    cap: estimate.dailyGoalRangeMax,
    finalGoal: fresh,
    numCurrentlyDue: due,
    interactionsOverPeriod: estimate.numCardsDueOverSafetyPeriod,
    periodDays: estimate.goalPeriodDays,
    smoothedDailyGoal: estimate.smoothedTodaysGoal,
    source: estimate.smoothedDailyGoalSource,
    staleCardsCount: estimate.numCardsThatWillBeStaleInStalePeriod,
    stalePeriodDays: estimate.lengthOfStalePeriodInDays,
  };
  return { part: fresh, cardCount, details };
}
