import type { NextTimeExplanation } from "#client/records/card_fields.ts";
import { firstAnswersBy } from "./day_goal.ts";

/** Which cards of an exam come first, in its plan and in the queue. */

interface CardInTurn {
  _id: string;
  nextTime: number;
  nextTimeExplanation?: NextTimeExplanation | null;
  /** Nothing for a card that was never answered. */
  lastRepetitionTime?: number | null;
}

/**
 * New cards whose turn it is, or there would always be something else to do. Then by the time at which a card would have come
 * without the exam: one that is only asked once more is known best. (Measured in `bench/exams/`: in every other order fewer
 * cards were remembered.) An unsteady order would move the wrong answers of a simulation from card to card, and with them the
 * whole plan.
 */
export function inOrderOfUrgency<T>(items: readonly T[], cardOf: (item: T) => CardInTurn): T[] {
  const timeOf = ({ lastRepetitionTime, nextTime, nextTimeExplanation }: CardInTurn) =>
    lastRepetitionTime ? (nextTimeExplanation?.dateBeforeExamScheduler ?? nextTime) : 0;
  const ranked = items.map((item) => ({ item, card: cardOf(item), time: timeOf(cardOf(item)) }));
  ranked.sort((one, other) => one.time - other.time || compareDue(one.card, other.card));
  return ranked.map(({ item }) => item);
}

/** Of cards that are due, those for today. New cards have their turn one after the other, spread over the days. */
export function cardsForToday<T>(
  items: readonly T[],
  cardOf: (item: T) => CardInTurn,
  { count, daysToBegin }: { count: number; daysToBegin: number },
): readonly T[] {
  if (items.length <= count) return items;
  const isNew = (item: T) => !cardOf(item).lastRepetitionTime;
  const newCards = items.filter(isNew).sort((one, other) => compareDue(cardOf(one), cardOf(other)));
  const later = newCards.splice(firstAnswersBy(0, newCards.length, daysToBegin));
  const today = [...items.filter((item) => !isNew(item)), ...newCards];
  return [...inOrderOfUrgency(today, cardOf), ...later].slice(0, Math.max(1, count));
}

function compareDue(one: CardInTurn, other: CardInTurn): number {
  return one.nextTime - other.nextTime || (one._id < other._id ? -1 : 1);
}
