/*
 * Checks how weekly numbers become days, with today fixed at 7 January 2026, learning ending on
 * the 21st and the exam on the 28th. Each row gives weeks, card counts, extra config and the
 * expected cards by day of the month.
 */
import { expect, test } from "vitest";
import { normalizeExamConfig } from "#client/records/exam_config.ts";
import { makeLearningPlan } from "../learning_plan/plan_record.ts";
import { introductionPlan, type LearningCounts } from "./introduction_plan.ts";

/**
 * In the first row 25 existing and 5 expected cards fill these 30 places, and the 4 learned ones
 * empty the 7th and 8th.
 */
const tens = { "2026-01-05": 10, "2026-01-12": 10, "2026-01-19": 10 };
const someLearned = { learningCardCount: 25, alreadyLearnedCardCount: 4 };

test.each([
  [
    "learned cards come off the first days, expected ones have their place",
    tens,
    someLearned,
    {},
    { 9: 2, 10: 2, 11: 2, 12: 1, 13: 2, 14: 1, 15: 2, 16: 1, 17: 2, 18: 1, 19: 3, 20: 4, 21: 3 },
  ],
  ["what a past week has left falls on today", { "2025-12-29": 8 }, {}, {}, { 7: 8 }],
  [
    "only on days on which the user studies",
    { "2026-01-12": 3 },
    {},
    { prioritizedStudyDays: ["monday", "friday"] },
    { 12: 2, 16: 1 },
  ],
  ["nothing after the end", { "2026-01-26": 5 }, {}, {}, {}],
] as [string, Record<string, number>, LearningCounts, object, object][])("%s", (_, weeks, counts, more, expected) => {
  const config = { learningPlan: makeLearningPlan(weeks, 5, 25), learningEndDate: "2026-01-21", ...more };
  const plan = introductionPlan(normalizeExamConfig(config, new Date(2026, 0, 28, 12)), new Date(2026, 0, 7), counts);
  // Day 0 is today, so adding 7 gives the date in January.
  expect(Object.fromEntries([...plan].map(([day, count]) => [day + 7, count]))).toEqual(expected);
});
