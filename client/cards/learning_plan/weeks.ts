import { addDays, daysBetween, startOfDay, toDayText } from "#client/model/todos/calendar_days.ts";
import { getStartOfDay } from "../learning_days.ts";

/**
 * Plans count in calendar days, which are local midnights here and texts such as "2026-03-09" where they are stored. A week
 * is named by its Monday; such texts stand in the order of their weeks.
 */

/** The present learning day: before it begins, today is still the day before. Reactive. */
export const getToday = (owner?: string): Date => getStartOfDay(undefined, owner);

export function getWeekStart(date: Date): Date {
  return addDays(date, -((date.getDay() + 6) % 7));
}

/** The last millisecond of its Sunday. */
export function getWeekEnd(date: Date): Date {
  return new Date(addDays(getWeekStart(date), 7).getTime() - 1);
}

export const getWeekId = (date: Date): string => toDayText(getWeekStart(date));

/** With both ends. None when the end lies before the start. */
export function getDaysBetween(start: Date, end: Date): Date[] {
  return Array.from({ length: Math.max(0, daysBetween(start, end) + 1) }, (_, days) => addDays(start, days));
}

/** The Mondays of all weeks from that of the start to that of the end. */
export function getWeeksBetween(start: Date, end: Date): Date[] {
  const first = getWeekStart(start);
  const weeks = Math.round(daysBetween(first, getWeekStart(end)) / 7) + 1;
  return Array.from({ length: Math.max(0, weeks) }, (_, week) => addDays(first, 7 * week));
}

/** How long before the exam everything has to be learnt, if the user chooses nothing else. */
function getDefaultLearningBufferDays(examDate: Date, today: Date): number {
  const daysLeft = daysBetween(today, examDate);
  return [7, 3].find((days) => days <= daysLeft - 1) ?? Math.max(1, daysLeft - 1);
}

export function getDefaultLearningEnd(examDate: Date, today: Date): Date {
  return addDays(examDate, -getDefaultLearningBufferDays(examDate, today));
}

export const earlier = (one: Date, other: Date): Date => startOfDay(one < other ? one : other);
export const later = (one: Date, other: Date): Date => startOfDay(one > other ? one : other);
