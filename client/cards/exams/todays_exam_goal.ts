import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { dailyGoalRangeOn, type ExamConfig } from "#client/records/exam_config.ts";
import { daysUntilCalendarDay } from "#client/records/learning_days.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import type { DeckForecast } from "#client/storage/tinygraph/queries/cards.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { ExamGoalEstimate } from "../todays_goal/exam_part.ts";
import {
  DUE_DAYS_AHEAD,
  dayGoal,
  FIRST_ANSWER_GRACE_DAYS,
  firstAnswersBy,
  STALE_DAYS_AHEAD,
  STALE_GRACE_DAY,
} from "./day_goal.ts";
import { DayNumbers, studyDaysUntilExam } from "./day_numbers.ts";
import { firstAnswerDaysLeft, getReviewStartDay } from "./review_period.ts";

/**
 * What the exam asks for today: the same as the first day of its plan, but from counts of the graph index, so that it takes no
 * time. Whether the exam is behind stands in it too.
 */
export function estimateExamDailyGoal(
  deck: ZibObject,
  graph: TinyGraph,
  /** Cards without an answer that it is to be worked out without. */
  leftOut = 0,
  config = deck.getExamConfigOrThrow(),
): ExamGoalEstimate {
  const now = currentTimeMs();
  const numberId = deck[X_NUMBER_ID] ?? 0;
  const { practiced, total } = graph.todaysPracticeCountsForDeck(numberId, { allowMainThread: true });
  const estimate = estimateTodaysGoal({
    config,
    now,
    dayStartsAt: getNextDayStartsAtHour(deck.owner),
    reviewStartDay: getReviewStartDay(deck, config.examDate, now),
    practiced,
    forecast(dueBy, staleBy) {
      const forecast = graph.deckForecast(numberId, dueBy, staleBy);
      return { ...forecast, unanswered: Math.max(0, forecast.unanswered - leftOut) };
    },
  });
  return { ...estimate, numDueCardsStartOfDay: total };
}

export interface ExamToday {
  config: ExamConfig;
  now: number;
  /** The hour at which learning days begin. */
  dayStartsAt: number;
  reviewStartDay: number;
  /** Cards that were practised today. */
  practiced: number;
  /** Cards that will be due, and stale, by each of the times. */
  forecast(dueBy: readonly number[], staleBy: readonly number[]): DeckForecast;
}

export function estimateTodaysGoal(exam: ExamToday): Omit<ExamGoalEstimate, "numDueCardsStartOfDay"> {
  const { config, dayStartsAt, now, practiced, reviewStartDay } = exam;
  const examDay = Math.max(0, daysUntilCalendarDay(config.examDate, now, dayStartsAt));
  const days = new DayNumbers(now, examDay, dayStartsAt);

  const dueDays = Math.min(DUE_DAYS_AHEAD, examDay);
  const endOf = (day: number) => days.startOf(day + 1) - 1;
  const ends = Array.from({ length: dueDays }, (_, day) => endOf(day));
  const forecast = exam.forecast([...ends, endOf(examDay - 1)], [endOf(STALE_GRACE_DAY)]);
  const { unanswered } = forecast;
  const daysToBegin = firstAnswerDaysLeft(examDay, reviewStartDay);
  // What was practised today was due today: the goal is that of the whole day.
  const dueBy = ends.map((_, day) => practiced + forecast.due[day]! + firstAnswersBy(day, unanswered, daysToBegin));
  const stale = forecast.stale[0]!;
  // Whatever goes stale within the next days gets all of them.
  const staleBy = Array.from({ length: Math.min(STALE_DAYS_AHEAD, examDay) }, (_, day) => {
    const late = firstAnswersBy(day - FIRST_ANSWER_GRACE_DAYS, unanswered, daysToBegin);
    const count = late + (day === STALE_GRACE_DAY ? stale : 0);
    return count && count + practiced;
  });
  const isStudyDay = studyDaysUntilExam(config, days, examDay);
  const studyDays = (count: number) => isStudyDay.slice(0, count).filter(Boolean).length;
  const isLastReview = config.enableRetrievabilityPeriod && reviewStartDay <= 0;
  const { min, max } = dailyGoalRangeOn(config, days.dateOf(0));
  const available = practiced + (forecast.due[0] ?? 0) + unanswered;
  const figures = dayGoal({
    dueBy,
    staleBy,
    studyDaysBy: dueBy.map((_, day) => studyDays(day + 1)),
    available,
    finalPeriod: isLastReview
      ? { cardsLeft: practiced + forecast.due.at(-1)! + unanswered, daysLeft: studyDays(examDay) }
      : undefined,
    min,
    max,
  });
  // Whoever has put off most of them can't begin them all in time, although none is late by the rule above.
  const begunPerDay = unanswered / Math.max(1, studyDays(daysToBegin));
  const isTooLate = begunPerDay > Math.max(max, figures.need);
  const {
    days: goalPeriodDays,
    goal,
    need,
  } = isTooLate ? { days: daysToBegin, goal: Math.min(available, max), need: begunPerDay } : figures;
  return {
    smoothedTodaysGoal: examDay > 0 && isStudyDay[0] ? goal : 0,
    dailyGoalRangeMax: max,
    neededPerDay: need,
    isOutOfRange: examDay > 0 && need > max,
    goalPeriodDays,
    numCardsDueOverSafetyPeriod: dueBy.at(-1) ?? 0,
    smoothedDailyGoalSource: figures.source,
    numCardsThatWillBeStaleInStalePeriod: stale,
    lengthOfStalePeriodInDays: STALE_DAYS_AHEAD,
  };
}
