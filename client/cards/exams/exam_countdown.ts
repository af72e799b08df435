import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { getDaysFromToday } from "../learning_days.ts";

const A_WEEK = 7;
/** Beyond them nobody counts days any more. */
const MOST_DAYS = 25;
const DAYS_OF_MONTH = 365.25 / 12;

/** "Tomorrow", "in 21 days", "in 3 months". Reactive, like all of these. */
export const formatExamCountdown = (date: Date): string => formatDaysUntilExam(getDaysFromToday(date));

/** For who counts them otherwise: in a calendar, today ends at midnight. */
export function formatDaysUntilExam(days: number): string {
  if (days < 0) return translate("Passed");
  if (days === 0) return translate("Today");
  if (days === 1) return translate("Tomorrow");
  if (days < A_WEEK) return translate("in {{daysFromNow, number}} days", { daysFromNow: days });
  const format = new Intl.RelativeTimeFormat(getInterfaceLocale());
  if (days <= MOST_DAYS) return format.format(days, "day");
  const months = Math.round(days / DAYS_OF_MONTH);
  return months < 12 ? format.format(months, "month") : format.format(Math.round(months / 12), "year");
}

/** Where it stands by itself, without the name of the exam. */
export function formatExamDateLabel(date: Date): string {
  const examDate = formatExamCountdown(date);
  return getDaysFromToday(date) <= 0 ? examDate : translate("Exam {{examDate}}", { examDate });
}

/** In a narrow place: the day itself, until there is nothing left to count. */
export function formatExamDateShort(date: Date): string {
  if (getDaysFromToday(date) <= 1) return formatExamCountdown(date);
  return new Intl.DateTimeFormat(getInterfaceLocale(), { day: "numeric", month: "short" }).format(date);
}

/** Also when it is over. */
export const isExamWithinAWeek = (date: Date): boolean => getDaysFromToday(date) <= A_WEEK;
