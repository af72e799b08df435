import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDaysFromToday } from "../learning_days.ts";

const LONGEST_REVIEW_DAYS = 21;
/** Of the time that is left. In a longer review, cards are asked too early to help on the day of the exam. */
const SHARE_FOR_REVIEW = 1 / 5;
/** In a shorter one, a single day would ask all of them. */
const FEWEST_REVIEW_DAYS = 3;

/**
 * The day on which the last review before the exam begins, counted from today. It is fixed when the date is set: a plan that
 * moved it each day would ask every card anew.
 */
export function getReviewStartDay(deck: ZibObject, examDate: Date, now: number): number {
  const stored = deck.getDeckExamData();
  const examDay = getDaysFromToday(examDate, now, deck.owner);
  if (stored && getDaysFromToday(stored.examDate, now, deck.owner) === examDay) {
    return getDaysFromToday(stored.retrievabilityPeriodStartDate, now, deck.owner);
  }
  return newReviewStartDay(examDay);
}

/** Cards must have been answered once before the last review asks all of them. */
export function firstAnswerDaysLeft(examDay: number, reviewStartDay: number): number {
  return Math.max(1, reviewStartDay > 0 ? reviewStartDay : examDay);
}

export function getFirstAnswerDaysLeft(deck: ZibObject): number {
  const examDate = deck.getExamDate()!;
  const now = currentTimeMs();
  return firstAnswerDaysLeft(getDaysFromToday(examDate, now, deck.owner), getReviewStartDay(deck, examDate, now));
}

export function newReviewStartDay(examDay: number): number {
  const days = Math.max(1, examDay * SHARE_FOR_REVIEW, Math.min(FEWEST_REVIEW_DAYS, examDay / 2));
  return examDay - Math.floor(Math.min(LONGEST_REVIEW_DAYS, days));
}
