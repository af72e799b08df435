/*
 * Merges two sources into one list of weeks: reviews counted per day, and cards scheduled per
 * week. Week ids join the cards to the weeks, and date strings look up the reviews.
 */
import type { CountsPerDay } from "#client/cards/exams/schedule_info.ts";
import type { LearningProjectCard } from "#client/cards/learning_plan/project_cards.ts";
import type { LearningProjectSchedule } from "#client/cards/learning_plan/schedule.ts";
import { getDaysBetween, getWeekEnd, getWeekId, getWeeksBetween, later } from "#client/cards/learning_plan/weeks.ts";
import { addDays } from "#client/model/todos/calendar_days.ts";

/** What one week asks for. */
export interface PlanWeek {
  /** Its Monday. */
  start: Date;
  isCurrent: boolean;
  /** From today on. */
  reviews: number;
  documents: { documentId: string; cards: LearningProjectCard[] }[];
}

/** From the present week to that of the exam. */
export function weeksOfPlan(
  today: Date,
  examDate: Date,
  reviewsPerDay: CountsPerDay,
  schedule: Pick<LearningProjectSchedule, "weeklySchedule">,
): PlanWeek[] {
  const toLearn = new Map(schedule.weeklySchedule.map((week) => [getWeekId(week.weekStartDate), week.cards]));
  return getWeeksBetween(today, examDate).map((start) => {
    const id = getWeekId(start);
    const documents = new Map<string, LearningProjectCard[]>();
    // Groups the week's cards by document. The Map keeps the documents in the order of their first
    // card.
    for (const card of toLearn.get(id) ?? [])
      documents.set(card.documentZibId, [...(documents.get(card.documentZibId) ?? []), card]);
    // The day of the exam has no reviews: for an exam on Tuesday the 20th, its week ends on Monday
    // the 19th.
    const lastDay = new Date(Math.min(+getWeekEnd(start), +addDays(examDate, -1)));
    // In the present week the days before today are skipped.
    const days = getDaysBetween(later(start, today), lastDay);
    return {
      start,
      isCurrent: id === getWeekId(today),
      reviews: days.reduce((sum, day) => sum + (reviewsPerDay[day.toDateString()] ?? 0), 0),
      documents: [...documents].map(([documentId, cards]) => ({ documentId, cards })),
    };
  });
}
