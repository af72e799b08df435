/*
 * Spreads each week's planned cards over the study days that remain in it, then takes off what is
 * already learned. Weeks are walked in date order because existing cards are used up before
 * expected ones, and cards from weeks without a usable day are collected and placed after the
 * walk.
 */
import { addDays, daysBetween, parseDayText, startOfDay } from "#client/model/todos/calendar_days.ts";
import type { ExamConfig } from "#client/records/exam_config.ts";
import { getExpectedNewCardsLeft, getLearningPlanCardsPerWeek } from "../learning_plan/plan_record.ts";
import { onlyStudyDays, splitEvenly } from "../learning_plan/spreading.ts";
import { earlier, getDaysBetween, later } from "../learning_plan/weeks.ts";

export interface LearningCounts {
  /** Cards that were made to be learnt first. All that the plan names when not given. */
  learningCardCount?: number;
  /** How many of them are learnt. */
  alreadyLearnedCardCount?: number;
}

/** Turns the weeks of a learning plan into days: how many cards are begun on which one, counted from today. */
export function introductionPlan(
  config: ExamConfig,
  today: Date,
  { alreadyLearnedCardCount = 0, learningCardCount }: LearningCounts = {},
): Map<number, number> {
  const lastUsable = addDays(config.examDate, -1);
  const start = later(today, parseDayText(config.learningStartDate) ?? today);
  const end = earlier(lastUsable, parseDayText(config.learningEndDate) ?? lastUsable);
  const counts = new Map<number, number>();
  // From the exam day on the result is empty; without this, overdue cards would still land on
  // today.
  if (startOfDay(today) > lastUsable) return counts;
  const add = (count: number, days: readonly Date[]) => {
    for (const [index, part] of splitEvenly(count, days.length).entries()) {
      const day = daysBetween(today, days[index]!);
      if (part > 0) counts.set(day, (counts.get(day) ?? 0) + part);
    }
  };
  const studyDays = (from: Date, to: Date) => onlyStudyDays(getDaysBetween(from, to), config.prioritizedStudyDays);

  // With 25 existing cards and weeks of 10, the third week takes 5 existing and 5 expected.
  // Without a count all planned cards pass as existing.
  let existingLeft = learningCardCount ?? Number.POSITIVE_INFINITY;
  let expectedLeft =
    learningCardCount === undefined
      ? Number.POSITIVE_INFINITY
      : getExpectedNewCardsLeft(config, learningCardCount, { today });
  let overdue = 0;
  let overdueExpected = 0;
  const cardsPerWeek = getLearningPlanCardsPerWeek(config);
  for (const id of Object.keys(cardsPerWeek).sort()) {
    const week = parseDayText(id);
    if (!week) continue;
    const planned = Math.max(0, Math.round(cardsPerWeek[id]!));
    const existing = Math.min(planned, existingLeft);
    const expected = Math.min(planned - existing, expectedLeft);
    existingLeft -= existing;
    expectedLeft -= expected;
    const days = studyDays(later(start, week), earlier(end, addDays(week, 6)));
    // A week already begun with no study day left is overdue, the current one included. A later
    // week without usable days, such as one after the end, is dropped.
    if (days.length > 0) add(existing + expected, days);
    else if (week <= startOfDay(today)) {
      overdue += existing;
      overdueExpected += expected;
    }
  }
  // What should have been there by now still comes, some time until learning ends.
  const allDays = studyDays(start, end);
  if (overdueExpected > 0) add(overdueExpected, allDays.length > 0 ? allDays : [startOfDay(today)]);
  // Existing cards can be begun at once, so they all fall on today, even if it is not a study day.
  if (overdue > 0) add(overdue, [startOfDay(today)]);
  return withoutFirst(alreadyLearnedCardCount, counts);
}

/**
 * Sorting comes first because overdue cards are added last, so the map's own order need not be by
 * date. A count above the total leaves an empty map.
 */
function withoutFirst(count: number, byDay: ReadonlyMap<number, number>): Map<number, number> {
  let left = count;
  const rest = [...byDay]
    .sort(([one], [other]) => one - other)
    .map(([day, cards]): [number, number] => {
      const taken = Math.min(left, cards);
      left -= taken;
      return [day, cards - taken];
    });
  return new Map(rest.filter(([, cards]) => cards > 0));
}
