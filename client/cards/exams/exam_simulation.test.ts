/*
 * Runs whole exams through simulateExam with made-up cards and checks which of them are answered
 * on which day. makeCards and makeNewCards build raw cards, examIn prepares them and wraps them in
 * an exam some days ahead, and perDay turns the answers of a run into daily counts. Day 0 is the
 * fixed Monday in now, so expected day numbers don't depend on the real clock. The last two tests
 * cover the searches for a smallest passing number, first with real simulations, then with a plain
 * threshold.
 */
import { expect, test, vi } from "vitest";
import { getDailyGoalRangeMaxForMin, normalizeExamConfig } from "#client/records/exam_config.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { type ExamRun, simulateExam } from "./exam_simulation.ts";
import { type CardToPlan, prepareCard } from "./prepared_card.ts";
import { newReviewStartDay } from "./review_period.ts";
import { findSmallest, searchFromEstimate } from "./searching.ts";

const { AGAIN, GOOD } = RepetitionScore;
/** A Monday. */
const now = new Date(2026, 0, 5, 10).getTime();
const fsrs = { schedulerType: SchedulerType.FSRS };

/**
 * The exam falls at noon, days after now. Date rolls over month ends, so 60 days gives January 65,
 * which is March 6. The same scheduler must prepare the cards and run the simulation.
 */
function examIn(
  days: number,
  cards: readonly CardToPlan[],
  config: Record<string, unknown> = {},
  scheduler: SchedulerConfig = fsrs,
) {
  return {
    examId: "exam",
    config: normalizeExamConfig(config, new Date(2026, 0, 5 + days, 12)),
    scheduler,
    cards: cards.map((card) => prepareCard(card, scheduler)),
    now,
    dayStartsAt: 4,
    reviewStartDay: newReviewStartDay(days),
  };
}

/**
 * Cards with two good answers nine days apart, oldest first, because the simulation takes the last
 * entry as the latest answer. A negative dueInDays makes them overdue. Padding the index keeps the
 * order of ids as text equal to the order of indexes.
 */
function makeCards(count: number, dueInDays: number, lastAnswerDaysAgo = 30): CardToPlan[] {
  const answer = (daysAgo: number) => ({ date: now - daysAgo * ONE_DAY_MS, score: GOOD });
  return Array.from({ length: count }, (_, index) => ({
    _id: `${dueInDays}, ${String(index).padStart(4, "0")}`,
    history: [answer(lastAnswerDaysAgo + 9), answer(lastAnswerDaysAgo)],
    nextTime: now + dueInDays * ONE_DAY_MS,
  }));
}
/**
 * Without any history these cards wait for their turn: the simulation spreads their first days
 * itself, and their past nextTime only serves to sort them.
 */
const makeNewCards = (count: number): CardToPlan[] =>
  Array.from({ length: count }, (_, index) => ({ _id: `new ${index}`, history: [], nextTime: now - ONE_DAY_MS }));

const perDay = ({ answers }: ExamRun, days: number) =>
  Array.from({ length: days }, (_, day) => answers.filter((answer) => answer.day === day).length);

test("what is due is practised today, and what would come after the exam has a day in its last review", async () => {
  const cards = [...makeCards(10, 0), ...makeCards(8, 5), ...makeCards(12, 40)];
  const run = await simulateExam(examIn(20, cards, { enableMasteryGuarantee: false }));
  // Only the first 14 days are compared, before the 12 cards due on day 40 get their turn. Those
  // are pulled forward to days 18 and 19, and they alone get a stored date.
  expect(perDay(run, 14)).toEqual([10, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0]);
  expect(new Set(run.answers.map(({ cardIndex }) => cardIndex)).size).toBe(30);
  const stored = Object.values(run.nextDateToStorePerCard).map(({ dayNumber }) => dayNumber);
  expect([stored.length, Math.min(...stored), Math.max(...stored)]).toEqual([12, 18, 19]);
  const without = await simulateExam(examIn(20, cards, { enableRetrievabilityPeriod: false }));
  expect(without.nextDateToStorePerCard).toEqual({});
});

test("new cards are begun evenly before the last review, not all at once", async () => {
  const run = await simulateExam(examIn(30, makeNewCards(200), { dailyGoalRangeMin: 1, dailyGoalRangeMax: 99 }));
  const first = new Map<number, number>();
  // Answers are recorded in order of days, so the first one seen for a card is the day it was
  // begun.
  for (const { cardIndex, day } of run.answers) if (!first.has(cardIndex)) first.set(cardIndex, day);
  const begun = Array.from({ length: 20 }, (_, day) => [...first.values()].filter((each) => each === day).length);
  expect(Math.max(...begun)).toBeLessThanOrEqual(20);
  expect(begun.reduce((sum, count) => sum + count)).toBeGreaterThan(160);
  expect(first.size).toBe(200);
});

test("no day before an exam in a week asks all of its cards", async () => {
  // The range allows all 300 cards in one day, so only the spreading of first answers can keep the
  // peak below 200.
  const run = await simulateExam(examIn(8, makeNewCards(300), { dailyGoalRangeMin: 1, dailyGoalRangeMax: 300 }));
  expect(Math.max(...perDay(run, 8))).toBeLessThan(200);
});

// The 12 cards were last answered one to twelve minutes ago, so they count as done today. They use
// up the goal of 12, leaving 12 - 12 = 0 to ask for, yet still come back on day 0 because they are
// due again.
test("cards that were forgotten today are no reason to ask for more than the day's goal", async () => {
  const forgotten = makeCards(12, 0).map((card, i) => ({
    ...card,
    history: [...card.history, { date: now - 60_000 * (i + 1), score: AGAIN }],
    nextTime: now - 1,
  }));
  const exam = { ...examIn(2, forgotten, { dailyGoalRangeMin: 12, dailyGoalRangeMax: 12 }), practicedToday: 12 };
  const run = await simulateExam(exam);
  expect(run.daysOutOfRange).toEqual([]);
  expect(new Set(run.answers.filter(({ day }) => day === 0).map(({ cardIndex }) => cardIndex)).size).toBe(12);
  // These 30 cards were last answered 30 days ago, so they are not done today. With the 12 already
  // practised, 42 cards compete for a maximum of 12, and day 0 is out of range.
  const others = makeCards(30, 0).map((card) => ({ ...card, _id: `other ${card._id}` }));
  const withOthers = { ...examIn(2, [...forgotten, ...others], exam.config), practicedToday: 12 };
  expect((await simulateExam(withOthers)).daysOutOfRange).toContain(0);
});

test("every twentieth answer is a wrong one, where cards have to be known well", async () => {
  const { histories } = await simulateExam(examIn(20, makeCards(40, 0), { dailyGoalRangeMin: 40 }));
  // Entries 0 and 1 come from makeCards, so entry 2 is the first simulated answer. All 40 cards
  // are asked once before a forgotten one returns, which puts the 20th and 40th answers on indexes
  // 19 and 39.
  const firstAnswers = histories.map(({ entries }) => entries[2]!.score);
  expect(firstAnswers.flatMap((score, index) => (score === AGAIN ? [index] : []))).toEqual([19, 39]);
});

test("nothing is practised on days that the user marks as missed, or doesn't study on", async () => {
  const config = {
    prioritizedStudyDays: ["monday", "tuesday", "friday"],
    suppressedPracticeDateStringsForPreview: ["Tue Jan 06 2026"],
    dailyGoalRangeMin: 5,
    dailyGoalRangeMax: 99,
  };
  const days = perDay(await simulateExam(examIn(14, makeCards(100, -5), config)), 14);
  // Day 0 is a Monday. Day 1 is the Tuesday marked as missed, which leaves Friday 4, Monday 7,
  // Tuesday 8 and Friday 11.
  expect(days.flatMap((count, day) => (count > 0 ? [day] : []))).toEqual([0, 4, 7, 8, 11]);
});

test("a scheduler that never lets a card go ends the run with a message", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  // An interval of 0.0001 days is under nine seconds, so the card keeps coming back on the same
  // day. The run stops when a 51st answer is due: 50 simulated ones and the two from makeCards
  // give a history of 52.
  const scheduler = { schedulerType: SchedulerType.SM2, maxDays: 0.0001 };
  await expect(simulateExam(examIn(9, makeCards(1, 0), {}, scheduler))).rejects.toThrow("too many times in one day");
  const record = { simulatedRepsOnDay: 50, historyLength: 52, schedulerType: scheduler.schedulerType };
  expect(logged).toHaveBeenCalledWith(expect.any(String), expect.objectContaining(record));
});

test("a daily goal is enough from some number on, and what was left undone does not ask for all of it at once", async () => {
  const cards = makeCards(300, -10, 30);
  const fits = async (min: number) => {
    const range = { dailyGoalRangeMin: min, dailyGoalRangeMax: getDailyGoalRangeMaxForMin(min) };
    return (await simulateExam(examIn(60, cards, range), { onlyValidate: true })).daysOutOfRange.length === 0;
  };
  const smallest = await findSmallest(1, 300, fits);
  expect(smallest).toBeLessThan(60);
  // Goals on both sides of the result are tried one by one, so a larger goal that fails, or a
  // smaller one that passes, would show up here.
  const around = [-20, -10, -3, -1, 0, 1, 3, 10, 30, 100]
    .map((distance) => smallest + distance)
    .filter((min) => min > 0);
  expect(await Promise.all(around.map(fits))).toEqual(around.map((min) => min >= smallest));
});

// The estimate lies above the answer, below it, below a limit under which nothing passes, and at
// the limit while the answer is 1.
test.each([
  [100, 200, 60, 60],
  [10, 200, 150, 150],
  [10, 30, 31, undefined],
  [3, 3, 1, 1],
])("a search that begins at %i of %i finds what passes from %i on", async (estimate, upper, first, expected) => {
  expect(await searchFromEstimate(estimate, upper, async (value) => value >= first)).toBe(expected);
});
