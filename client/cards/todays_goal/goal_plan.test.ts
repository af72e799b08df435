/*
 * Checks the goal planner on plain figures, without any stores. The defaults describe one day, and
 * each test changes only the figures it is about. First come fresh plans, then plans that are
 * given the record of an earlier one, and last the part of a single exam.
 */
import { expect, test } from "vitest";
import type { DailyGoalRecord } from "../goals/daily_goal_record.ts";
import type { ExamFigures } from "./exam_part.ts";
import { type GoalFigures, planTodaysGoal } from "./goal_plan.ts";

const defaults: GoalFigures = {
  dateBucket: "Mon Jan 05 2026",
  now: 1,
  maxDailyTarget: 30,
  activeDailyTargetMode: "empty_each_week",
  includeAllCards: true,
  streakGoalMode: "fixed_ten",
  hasActiveDecks: true,
  cardCount: 500,
  createdLastWeek: 0,
  dueInWeek: 70,
  activeDueInWeek: 0,
  activeDueToday: 0,
  activeDueInWeekAtStart: 0,
  activeDueTodayAtStart: 0,
  dueToday: 12,
  actionsToday: 0,
  practicedByScope: {},
  exams: [],
  dismissals: {},
};
const plan = (figures: Partial<GoalFigures> = {}) => planTodaysGoal({ ...defaults, ...figures });
const fewDecks = { includeAllCards: false, activeDueInWeekAtStart: 35, activeDueTodayAtStart: 20, activeDueToday: 20 };

// The numbers are the total and the streak goal. In the first row 70 due in the week, times 110 /
// 700, give 11. With 700 due it would be 110, but the shared target holds it at 30.
test.each([
  ["a seventh of the week and a little more", {}, 11, 10],
  ["nothing due: a few cards all the same", { dueInWeek: 0, dueToday: 0, cardCount: 25 }, 10, 10],
  ["as many cards as there are", { dueInWeek: 0, dueToday: 0, cardCount: 4 }, 4, 4],
  ["the whole goal for the streak", { streakGoalMode: "entire_daily_goal" }, 11, 11],
  ["one target over all", { activeDailyTargetMode: "include_in_global_cap", dueInWeek: 700 }, 30, 10],
  ["everything due every day", { activeDailyTargetMode: "empty_all_due_each_day", dueToday: 44 }, 44, 10],
  ["active decks alone", { ...fewDecks, dueToday: 20 }, 5, 5],
  ["active decks alone, none there", { ...fewDecks, activeDueInWeekAtStart: 0, hasActiveDecks: false }, 10, 10],
] as [string, Partial<GoalFigures>, number, number][])("%s", (_, figures, totalGoal, streakGoal) => {
  expect(plan(figures).record).toMatchObject({ totalGoal, streakGoal });
});

test("the goal stays during the day as long as cards are due, and working it out again changes nothing", () => {
  const stored = plan().record;
  expect(plan({ stored }).record).toEqual(stored);
  // 40 due in the week give 7, raised to the smallest goal of 10. The stored 11 is larger and 12
  // cards are due, so 11 stays.
  expect(plan({ stored, dueInWeek: 40 }).record.totalGoal).toBe(11);
  const fewDue = { ...defaults, dueToday: 10 };
  const storedWithFewDue = planTodaysGoal(fewDue).record;
  // The first plan comes to 11 with 10 cards due. Merging with a stored record limits the total to
  // the due count.
  expect(planTodaysGoal({ ...fewDue, stored: storedWithFewDue }).record.totalGoal).toBe(10);
});

test("whoever chooses another goal gets it on the same day, also a smaller one", () => {
  const everything = { activeDailyTargetMode: "empty_all_due_each_day", dueToday: 44 };
  const stored = plan(everything).record;
  // The mode is not the stored one, so the stored part of 44 no longer counts and only
  // firstTotalGoal keeps it.
  expect(plan({ stored, dueToday: 44 }).record).toMatchObject({ totalGoal: 11, firstTotalGoal: 44, streakGoal: 10 });
});

const exam = (more: Partial<ExamFigures>): ExamFigures => ({
  examId: "X",
  examName: "Exam",
  cards: 101,
  due: 100,
  practiced: 0,
  practicedToday: 0,
  learned: 0,
  ...more,
});
const estimate = (smoothedTodaysGoal: number) => ({
  smoothedTodaysGoal,
  numDueCardsStartOfDay: 100,
  dailyGoalRangeMax: 500,
  goalPeriodDays: 7,
  numCardsDueOverSafetyPeriod: 100,
  smoothedDailyGoalSource: "",
});
/**
 * Records 100 cards where exam() has 101, so the part is worked out anew unless a row sets cards
 * to 100.
 */
const storedExam: DailyGoalRecord = {
  totalGoal: 40,
  examGoalsByExamId: { X: 40 },
  examCardCountsByExamId: { X: 100 },
};

// A stored part of 40 tolerates a change of 10. 48 is 8 away and is taken over; 55 is 15 away, so
// 40 stays and a warning comes. With 5 practiced and 20 due, 25 is the most that can be reached.
test.each([
  ["a new one gets what it asks for", undefined, { estimate: estimate(48) }, 48, 0, []],
  ["a small change is taken over", storedExam, { estimate: estimate(48) }, 48, 0, []],
  ["a large one is asked about first", storedExam, { estimate: estimate(55) }, 40, 1, []],
  ["no more than can be reached", storedExam, { estimate: estimate(55), due: 20, practiced: 5 }, 25, 1, []],
  ["the same cards keep their part", storedExam, { cards: 100 }, 40, 0, []],
  ["done", storedExam, { cards: 100, practiced: 40 }, 40, 0, ["goal_met"]],
] as [string, DailyGoalRecord | undefined, Partial<ExamFigures>, number, number, string[]][])(
  "an exam: %s",
  (_, stored, figures, part, warnings, satisfied) => {
    const result = plan({ stored, exams: [exam(figures)] });
    expect(result.record.examGoalsByExamId).toEqual({ X: part });
    expect(result.warnings.length).toBe(warnings);
    expect(result.satisfiedExams.map(({ reason }) => reason)).toEqual(satisfied);
  },
);
