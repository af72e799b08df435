/*
 * Turns the answers of one simulated run into per-day counts, lists of card ids and totals.
 * `scheduleOfRun` filters the same `answers` again for nearly every figure, so one answer can
 * count in several records. Cards stay indexes into `exam.cards`, and days stay numbers, until the
 * result is put together; one `DayNumbers` then names the days, so that the records built here
 * share their keys. The run must therefore come from the very `exam` that is passed with it.
 */
import { NextTimeExplanationType } from "#client/records/card_fields.ts";
import { DayNumbers } from "./day_numbers.ts";
import type { ExamRun, ExamToSimulate } from "./exam_simulation.ts";
import type { CountsPerDay, ExamScheduleInfo } from "./schedule_info.ts";

const { MoreMasteryPracticeInRetrievabilityPeriod, NotGoodEnoughForExam, RetrievabilityPeriodPreExam } =
  NextTimeExplanationType;

/** Counts the answers of a run by day, for charts and for whoever asks how much there is to do. */
export function scheduleOfRun(
  exam: ExamToSimulate,
  run: ExamRun,
  pastPracticeCardsPerDay: CountsPerDay = {},
): ExamScheduleInfo {
  const days = new DayNumbers(exam.now, 0, exam.dayStartsAt);
  const { answers, daysOutOfRange, neverPracticed, nextDateToStorePerCard, placedInReview } = run;
  // Counts under day numbers and names the days last. Answers on days 0, 0 and 2 give two entries,
  // 2 and 1; day 1 is absent rather than 0, so readers need a fallback for missing days.
  const countIf = (test: (answer: (typeof answers)[number]) => boolean): CountsPerDay => {
    const counts = new Map<number, number>();
    for (const answer of answers) if (test(answer)) counts.set(answer.day, (counts.get(answer.day) ?? 0) + 1);
    return Object.fromEntries([...counts].map(([day, count]) => [days.nameOf(day), count]));
  };
  // The set drops repeated indexes: a card answered three times after going stale is listed once,
  // while `simulatedRepsPracticedAfterStale` counts all three answers.
  const idsOf = (indexes: Iterable<number>) => [...new Set(indexes)].map((index) => exam.cards[index]!.card._id);
  const practicedAfterStale = answers.filter((answer) => answer.isAfterStale);
  const newCards = new Set(answers.filter((answer) => answer.isFirstOfNewCard).map(({ cardIndex }) => cardIndex));
  // Takes in the later answers of these cards too, not just the first ones. A new card answered on
  // days 1, 3 and 8 adds 3 here but 1 to `newScheduledCards`.
  const answersOfNewCards = answers.filter(({ cardIndex }) => newCards.has(cardIndex)).length;
  const currentCards = exam.cards.filter(({ card }) => !card.notYetLearned).length;
  const numCards = exam.cards.length;
  return {
    dateBucket: days.nameOf(0),
    totalCardsPerDay: countIf(() => true),
    newCardsPerDay: countIf((answer) => answer.isFirstOfNewCard),
    reviewCardsPerDay: countIf((answer) => !answer.isFirstOfNewCard),
    repetitionPeriodCardsPerDay: countIf(({ explanation }) => explanation?.type === RetrievabilityPeriodPreExam),
    masteryCardsPerDay: countIf(({ explanation }) => explanation?.type === NotGoodEnoughForExam),
    retrievabilityMasteryCardsPerDay: countIf(
      ({ explanation }) => explanation?.type === MoreMasteryPracticeInRetrievabilityPeriod,
    ),
    practicedDueSameDayPerDay: countIf(({ day, dueDay }) => dueDay >= day),
    practicedDeferredPerDay: countIf(({ day, dueDay }) => dueDay < day),
    practiceCountPerDay: timesPracticedPerDay(exam, run, days),
    pastPracticeCardsPerDay,
    daysOutOfRange: daysOutOfRange.map((day) => days.nameOf(day)),
    simulatedRepsPracticedAfterStale: practicedAfterStale.length,
    cardIdsPracticedAfterStale: idsOf(practicedAfterStale.map(({ cardIndex }) => cardIndex)),
    invalidCardIds: idsOf(neverPracticed),
    totalNumInvalidCards: neverPracticed.length,
    nextDateToStorePerCard,
    alreadyScheduledCardsForRetrievabilityPeriod: placedInReview,
    retrievabilityPeriodStartDate: new Date(days.startOf(exam.reviewStartDay)),
    newScheduledCards: newCards.size,
    totalInteractions: answers.length,
    totalInteractionsForNewCards: answersOfNewCards,
    totalCards: numCards,
    numCardsWithExistingHistory: currentCards,
    practiceTimesPerCard: numCards > 0 ? answers.length / numCards : 0,
  };
}

/**
 * Goes on counting from the practice that a card had before the run. With `timesPracticed` 3 and
 * answers on days 0 and 4, day 0 gets one card under 4 and day 4 one under 5. This needs the
 * answers of a card in the order of time, or the numbers would land on the wrong days.
 */
function timesPracticedPerDay({ cards }: ExamToSimulate, { answers }: ExamRun, days: DayNumbers) {
  const timesByCard = new Map<number, number>();
  const perDay: Record<string, Record<number, number>> = {};
  for (const { cardIndex, day } of answers) {
    const times = (timesByCard.get(cardIndex) ?? cards[cardIndex]!.timesPracticed) + 1;
    timesByCard.set(cardIndex, times);
    const name = days.nameOf(day);
    const counts = perDay[name] ?? {};
    perDay[name] = counts;
    counts[times] = (counts[times] ?? 0) + 1;
  }
  return perDay;
}
