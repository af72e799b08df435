import { addDays, startOfDay } from "#client/model/todos/calendar_days.ts";
import type { WeekdayKey } from "#client/records/weekdays.ts";
import { getWeekdayKey } from "#client/records/weekdays.ts";
import type { CardsPerWeek } from "./plan_record.ts";
import type { LearningProjectCard } from "./project_cards.ts";
import { getDaysBetween, getToday, getWeekId, getWeeksBetween, later } from "./weeks.ts";

type LearnedCard = Pick<LearningProjectCard, "isLearned" | "learnedOn">;

/** Every week gets cards by the number of its study days. Weeks without a card are there too. */
export function spreadCardsOverWeeks(
  cardCount: number,
  start: Date,
  end: Date,
  { days = getDaysBetween(start, end), dayKeys = [] }: { days?: readonly Date[]; dayKeys?: readonly WeekdayKey[] } = {},
): Record<string, number> {
  const weekIds = getWeeksBetween(start, end).map(getWeekId);
  const weights = new Map(weekIds.map((id) => [id, 0]));
  for (const day of onlyStudyDays(days, dayKeys)) {
    const weight = weights.get(getWeekId(day));
    if (weight !== undefined) weights.set(getWeekId(day), weight + 1);
  }
  const isWithoutDays = weekIds.every((id) => weights.get(id) === 0);
  return Object.fromEntries(shareOut(cardCount, isWithoutDays ? weekIds.map((id) => [id, 1]) : [...weights]));
}

/** Whole parts by weight. What is left over goes to the largest fractions, among equal ones to the first. */
export function shareOut(count: number, weights: readonly (readonly [string, number])[]): [string, number][] {
  const total = Math.max(1, sum(weights.map(([, weight]) => weight)));
  const shares = weights.map(([id, weight]) => ({ id, share: (count * weight) / total }));
  const left = shares.length > 0 ? count - sum(shares.map(({ share }) => Math.floor(share))) : 0;
  // Fractions of equal weights may differ in their last digits.
  const fractionOf = ({ share }: { share: number }) => Math.round((share % 1) * 1e9);
  const byFraction = shares.toSorted((one, other) => fractionOf(other) - fractionOf(one));
  const withOneMore = new Set(byFraction.slice(0, Math.max(0, left)).map(({ id }) => id));
  return shares.map(({ id, share }) => [id, Math.floor(share) + (withOneMore.has(id) ? 1 : 0)]);
}

/** Whole cards for each day, and from the first day on when there are fewer of them than days. */
export function splitEvenly(count: number, dayCount: number): number[] {
  let taken = 0;
  return Array.from({ length: dayCount }, (_, index) => {
    const target = index === dayCount - 1 ? count : Math.round(((index + 1) * count) / dayCount);
    const before = taken;
    taken = Math.min(count, Math.max(target, taken + 1));
    return taken - before;
  });
}

/** All days when none of them is one on which the user studies. */
export function onlyStudyDays(days: readonly Date[], dayKeys: readonly WeekdayKey[]): readonly Date[] {
  const chosen = days.filter((day) => dayKeys.includes(getWeekdayKey(day)));
  return chosen.length > 0 ? chosen : days;
}

/** From today on at the earliest. */
export function getStudyDays(start: Date, end: Date, dayKeys: readonly WeekdayKey[], today: Date): Date[] {
  return [...onlyStudyDays(getDaysBetween(later(start, today), startOfDay(end)), dayKeys)];
}

/** Cards for each study day, not rounded. */
export function getDailyLearningGoal(
  cardsByWeek: CardsPerWeek,
  studyDays: readonly Date[],
  start: Date,
  end: Date,
): number {
  const days = studyDays.filter((day) => day >= startOfDay(start) && day < addDays(end, 1));
  return sum(Object.values(cardsByWeek)) / Math.max(1, days.length);
}

/** What was learnt before the learning day began belongs to the day before, and so perhaps to the week before. */
export function countLearnedCardsByWeek(cards: readonly LearnedCard[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { isLearned, learnedOn } of cards) {
    if (!isLearned || learnedOn === undefined) continue;
    const week = getWeekId(learnedOn);
    counts[week] = (counts[week] ?? 0) + 1;
  }
  return counts;
}

export function addThisWeeksLearnedCards(
  cards: readonly LearnedCard[],
  cardsByWeek: CardsPerWeek,
  today = getToday(),
): CardsPerWeek {
  const week = getWeekId(today);
  const learned = countLearnedCardsByWeek(cards)[week] ?? 0;
  return learned === 0 ? cardsByWeek : { ...cardsByWeek, [week]: (cardsByWeek[week] ?? 0) + learned };
}

export function subtractLearnedCards(cards: readonly LearnedCard[], cardsByWeek: CardsPerWeek): CardsPerWeek {
  const learned = countLearnedCardsByWeek(cards);
  const left = ([week, count]: [string, number]) => [week, Math.max(0, count - (learned[week] ?? 0))];
  return Object.fromEntries(Object.entries(cardsByWeek).map(left));
}

export function sum(counts: readonly number[]): number {
  return counts.reduce((total, count) => total + count, 0);
}
