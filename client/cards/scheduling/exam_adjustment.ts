import { NextTimeExplanationType, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { daysUntilCalendarDay, startOfLearningDay } from "#client/records/learning_days.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { getWeekdayKey, type WeekdayKey } from "#client/records/weekdays.ts";
import { ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import type { ExamOfCard, NextDate, NextSpacingDateArgs } from "./schedule_request.ts";

const { AGAIN, EASY, GOOD, HARD, MANUAL_EASE } = RepetitionScore;

/**
 * Brings a card forward for the exams it is in. In the days before an exam, its last review, every card is asked once
 * more, spread over the days on which the user studies; one that is not known well then comes back soon.
 */
export function adjustNextDateForExams(
  result: NextDate,
  history: readonly RepetitionInteraction[],
  args: NextSpacingDateArgs | undefined,
): NextDate {
  const newest = history.at(-1);
  // It counts from the next answer on, and takes no card out of an exam.
  if (newest?.score === MANUAL_EASE) return adjustNextDateForExams(result, history.slice(0, -1), args);
  if (!args || !newest || !isGradeScore(newest.score)) return result;
  let isReviewed = false;
  for (const exam of args.examsThisCardIsIn) {
    if (!exam) continue;
    const moved = dateInLastReview(exam, result, newest, args) ?? dateOfWeakCard(exam, result, history, args);
    if (moved) return moved;
    isReviewed ||= isInLastReview(exam, newest.date) && result.nextDate < exam.examDate;
  }
  if (!isReviewed) return result;
  return {
    nextDate: result.nextDate,
    explanation: { type: NextTimeExplanationType.MoreMasteryPracticeInRetrievabilityPeriod },
  };
}

/**
 * The days from `start` to the exam on which the user studies, the newest first. Each is told by its midnight, so that half a
 * day later is its noon; where learning days begin only after that, by half a day before they do.
 */
export function practicableDayStartsNewestFirst(
  start: number,
  examDate: number,
  startHour: number,
  prioritizedStudyDays: readonly WeekdayKey[] = [],
): number[] {
  const day = startOfLearningDay(start, startHour);
  const days: { start: number; weekday: WeekdayKey }[] = [];
  for (day.setHours(startHour); day.getTime() < examDate; day.setDate(day.getDate() + 1)) {
    const midnight = new Date(day).setHours(Math.max(0, startHour - 12));
    days.unshift({ start: midnight, weekday: getWeekdayKey(day) });
  }
  const preferred = days.filter(({ weekday }) => prioritizedStudyDays.includes(weekday));
  return (preferred.length > 0 ? preferred : days).map((each) => each.start);
}

function isInLastReview(exam: ExamOfCard, answeredAt: number): boolean {
  return exam.retrievabilityPeriodStartDate <= answeredAt && answeredAt < exam.examDate;
}

/** The card would come back within the last review or after it: it gets a day in it. The last days fill first. */
function dateInLastReview(
  exam: ExamOfCard,
  result: NextDate,
  newest: RepetitionInteraction,
  args: NextSpacingDateArgs,
): NextDate | undefined {
  const start = exam.retrievabilityPeriodStartDate;
  if (result.nextDate < start || newest.date >= start || !exam.examConfig.enableRetrievabilityPeriod) return undefined;
  const days =
    exam.retrievabilityPeriodPracticableDayStartsNewestFirst ??
    practicableDayStartsNewestFirst(start, exam.examDate, exam.dayStartsAt, exam.examConfig.prioritizedStudyDays);
  const scheduled = exam.alreadyScheduledCardsForRetreivabilityPeriod || 0;
  const rawIndex = (scheduled / Math.max(exam.totalCards, 1)) * days.length;
  const index = Math.min(Math.floor(rawIndex), days.length - 1);
  args.simulateDebugInfo?.push({
    message: "daysDelay A",
    daysDelay: index,
    rawDaysDelay: rawIndex,
    alreadyScheduledCardsForRetreivabilityPeriod: scheduled,
    totalCards: exam.totalCards,
    numPracticableDaysInRetrievabilityPeriod: days.length,
    examArgs: exam,
    examDateString: new Date(exam.examDate).toString(),
    retrievabilityPeriodStartDateString: new Date(start).toString(),
    dateFromSchedulerString: new Date(result.nextDate).toString(),
    entersRetrievabilityPeriod: true,
  });
  const day = days[index];
  if (day === undefined) return undefined;
  const target = start < exam.examDate ? Math.max(day + ONE_DAY_MS / 2, start) : day + ONE_DAY_MS / 2;
  if (target <= newest.date) return undefined;
  return {
    nextDate: target,
    explanation: {
      type: NextTimeExplanationType.RetrievabilityPeriodPreExam,
      examId: exam._id,
      dateBeforeExamScheduler: result.nextDate,
    },
  };
}

/** Within the last review, a card that was forgotten lately comes back after half the time to the exam at most. */
function dateOfWeakCard(
  exam: ExamOfCard,
  result: NextDate,
  history: readonly RepetitionInteraction[],
  args: NextSpacingDateArgs,
): NextDate | undefined {
  const newest = history.at(-1)!;
  const isWeak =
    history.length < 2 || newest.score === AGAIN || newest.score === HARD || history.at(-2)!.score === AGAIN;
  const isAskedAgain =
    !args.dontTriggerDayBeforeExamMode &&
    exam.examConfig.enableMasteryGuarantee &&
    isInLastReview(exam, newest.date) &&
    isWeak &&
    result.nextDate > newest.date + ONE_HOUR_MS;
  if (!isAskedAgain) return undefined;
  const daysLeft = daysUntilCalendarDay(exam.examDate, newest.date, exam.dayStartsAt);
  const longest = daysLeft <= 2 ? ONE_HOUR_MS : Math.max(ONE_HOUR_MS, ONE_DAY_MS * Math.floor(daysLeft / 2));
  const delayByScore: Record<number, number> = { [EASY]: longest, [GOOD]: longest / 2 };
  const delay = delayByScore[newest.score] ?? Math.max(10 * ONE_MINUTE_MS, Math.min(longest / 4, ONE_HOUR_MS));
  return {
    nextDate: newest.date + delay,
    explanation: {
      type: NextTimeExplanationType.NotGoodEnoughForExam,
      examId: exam._id,
      dateBeforeExamScheduler: result.nextDate,
    },
  };
}
