/*
 * Checks the arithmetic of learning plans: naming weeks, spreading cards over weeks and days, and
 * rebuilding a plan after cards were missed, learnt ahead or added. The current day is passed in
 * as an argument, so the results do not depend on when the tests run. Most cases start from one
 * project of 15 cards over three weeks and override parts of it.
 */
import { expect, test } from "vitest";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { todaysLearning } from "./exam_content.ts";
import { buildPlanCardsPerWeek, redistributeRemainingCards } from "./plan_building.ts";
import { getExpectedNewCardsLeft, makeLearningPlan } from "./plan_record.ts";
import type { LearningProjectCard } from "./project_cards.ts";
import { type LearningProject, scheduleLearning } from "./schedule.ts";
import { spreadCardsOverWeeks } from "./spreading.ts";
import { getDefaultLearningEnd, getWeekId } from "./weeks.ts";

/** In January 2026, which begins on a Thursday. */
const day = (date: number) => new Date(2026, 0, date);

test("a week is named by its Monday, and learning ends well before the exam", () => {
  // 4 January is a Sunday and so still belongs to the week that began in December.
  expect([day(4), day(5), day(11)].map(getWeekId)).toEqual(["2025-12-29", "2026-01-05", "2026-01-05"]);
  // Seen from 5 January, exams 13 and 8 days off leave a week free before them, one 5 days off
  // leaves three days, and those 2 and 1 days off leave one.
  const ends = [18, 13, 10, 7, 6].map((exam) => toDayText(getDefaultLearningEnd(day(exam), day(5))));
  expect(ends).toEqual(["2026-01-11", "2026-01-06", "2026-01-07", "2026-01-06", "2026-01-05"]);
});

// In the first case both ends count: the weeks hold 5, 7 and 2 of the 14 days, so 10 cards come to
// 3.57, 5 and 1.43, rounded to 4, 5 and 1.
test.each([
  ["by the days in each week", 10, day(7), day(20), undefined, [4, 5, 1]],
  ["evenly without a day to study on", 2, day(5), day(25), [], [1, 1, 0]],
  ["not at all when the end lies before the start", 9, day(25), day(5), undefined, []],
] as const)("cards are spread over weeks %s", (_, count, start, end, days, expected) => {
  expect(Object.values(spreadCardsOverWeeks(count, start, end, { days }))).toEqual(expected);
});

/** Learnt on the given days, and some that are not learnt. */
const cards = (learnedOn: number[], unlearned: number): LearningProjectCard[] => {
  const card = { projectZibId: "exam", documentZibId: "document" };
  const learned = learnedOn.map((date, i) => ({
    ...card,
    cardId: `l${i}`,
    isLearned: true,
    learnedOn: day(date),
  }));
  return [...learned, ...Array.from({ length: unlearned }, (_, i) => ({ ...card, cardId: `u${i}`, isLearned: false }))];
};
/**
 * The last two arguments are the new cards still expected and the number of cards when the plan
 * was made.
 */
const fives = makeLearningPlan({ "2026-01-05": 5, "2026-01-12": 5, "2026-01-19": 5 }, 0, 15);
/**
 * Overrides replace whole fields: a case that passes its own config loses the plan and both dates
 * unless it repeats them.
 */
const project = (more: Partial<LearningProject>): LearningProject => ({
  config: { learningPlan: fives, learningStartDate: "2026-01-05", learningEndDate: "2026-01-25" },
  examDate: day(31),
  cards: cards([], 15),
  dayKeys: [],
  today: day(5),
  ...more,
});

// In the case learnt ahead, 8 of 15 cards are done, 3 more than the first week asked; the 7 left
// fill the second week with 5 and the last with 2. With the earlier exam, 15 cards at 5 for today
// mean three days, 7 to 9 January.
test.each([
  ["as planned", {}, [5, 5, 5], 1],
  ["a missed week moves to the last one", { today: day(12) }, [0, 5, 10], 1],
  [
    "what was learnt ahead is taken off the next weeks",
    { today: day(7), cards: cards(Array(8).fill(6), 7) },
    [0, 5, 2],
    0,
  ],
  ["an exam that was moved forward leaves no cards behind it", { today: day(7), examDate: day(16) }, [15], 5],
  ["without a plan the cards are spread evenly", { config: {}, examDate: day(26), cards: cards([], 15) }, [7, 7, 1], 1],
] as [string, Partial<LearningProject>, number[], number][])("schedule: %s", (_, more, perWeek, today) => {
  const schedule = scheduleLearning(project(more));
  expect(schedule.weeklySchedule.map((week) => week.remainingCards)).toEqual(perWeek);
  expect(schedule.todayCardsGoal).toBe(today);
});

test("a week's cards are split over its days, from the first one on", () => {
  const perDay = (count: number, today: Date) =>
    scheduleLearning(
      project({ config: { learningEndDate: "2026-01-11" }, cards: cards([], count), today }),
    ).dailySchedule.map(({ cardsGoal }) => cardsGoal);
  // Seven cards fall on Friday to Sunday, two on Wednesday to Sunday. Days that get no card stay
  // in the list with 0.
  expect([perDay(7, day(9)), perDay(2, day(7))]).toEqual([
    [2, 3, 2],
    [1, 1, 0, 0, 0],
  ]);
});

test("today's part stays the same while it is learnt", () => {
  // Ten cards of this week were learnt yesterday; from Wednesday on there are five days.
  const left = Array.from({ length: 4 }, (_, learned) => {
    const learningPlan = makeLearningPlan({ "2026-01-05": 20, "2026-01-12": 10 }, 0, 30);
    const learnt = cards([...Array(10).fill(6), ...Array(learned).fill(7)], 20 - learned);
    const schedule = scheduleLearning(project({ config: { learningPlan }, cards: learnt, today: day(7) }));
    const { learnedToday, total } = todaysLearning(schedule, day(7));
    return total - learnedToday;
  });
  // Today's total stays at 2 throughout, 10 cards over 5 days. The -1 shows that todaysLearning
  // does not clamp when more is learnt than asked.
  expect(left).toEqual([2, 1, 0, -1]);
});

test("new cards are expected until they have come, or until learning ends", () => {
  const config = { learningPlan: makeLearningPlan({}, 20, 100), learningEndDate: "2026-01-20" };
  const left = (count: number, today = day(5)) => getExpectedNewCardsLeft(config, count, { today });
  // The plan was made at 100 cards with 20 to come. At 112, 12 have come and 8 are left; at 130
  // the result stops at 0; on 21 January learning is over.
  expect([left(90), left(112), left(130), left(100, day(21))]).toEqual([20, 8, 0, 0]);
});

test("a plan that no longer adds up is shared out anew in the same proportions", () => {
  const plan = { "2026-01-05": 10, "2026-01-12": 10, "2026-01-19": 20 };
  const learned = cards([6, 6, 6, 13, 13], 15);
  // The past week shrinks to the 3 cards learnt in it. The 15 unlearnt ones are split 10 to 20,
  // giving 5 and 10, and the 2 already learnt this week are added to the 5.
  expect(redistributeRemainingCards(plan, learned, day(14))).toEqual({
    "2026-01-05": 3,
    "2026-01-12": 7,
    "2026-01-19": 10,
  });
  // With no planned week left, the current one takes all 15 unlearnt cards on top of its 2.
  expect(redistributeRemainingCards({ "2026-01-05": 10 }, learned, day(14))).toEqual({
    "2026-01-05": 3,
    "2026-01-12": 17,
  });
});

test("after missed weeks a fresh plan knows how much of this week is left", () => {
  const fresh = (today: Date) => {
    const basis = { cards: cards([], 112), expectedNewCards: 0, start: day(5), end: new Date(2026, 2, 15) };
    const learningDays = Array.from({ length: 70 }, (_, index) => day(5 + index));
    return Object.values(buildPlanCardsPerWeek({ ...basis, learningDays }, today));
  };
  // 2 February is a Monday with six full weeks ahead: 112 / 6 is 18.67, hence 19s and 18s.
  expect(fresh(new Date(2026, 1, 2))).toEqual([19, 19, 19, 19, 18, 18]);
  // On Sunday one day of the week is left, 36 days in total: 112 / 36 gives about 3 for that day
  // and 21.78 for a full week.
  expect(fresh(new Date(2026, 1, 8))).toEqual([3, 22, 22, 22, 22, 21]);
});
