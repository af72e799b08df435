/*
 * Runs a real learning schedule through weeksOfPlan and checks how its cards and the reviews fall
 * into weeks.
 */
import { expect, test } from "vitest";
import { scheduleLearning } from "#client/cards/learning_plan/schedule.ts";
import { weeksOfPlan } from "./plan_weeks.ts";

test("each week has its own reviews and documents, from today to the day before the exam", () => {
  // A Wednesday, and the Tuesday of the week after next.
  const [today, examDate] = [new Date(2026, 0, 7), new Date(2026, 0, 20, 12)];
  const card = (cardId: string, documentZibId: string) => ({
    cardId,
    documentZibId,
    projectZibId: "exam",
    isLearned: false,
  });
  // One card is set for the first week, which leaves two for later.
  const learningPlan = { unitsVersion: 1, expectedNewCards: 0, baselineCards: 3, cardsPerWeek: { "2026-01-05": 1 } };
  const cards = [card("a", "cells"), card("b", "cells"), card("c", "genes")];
  const schedule = scheduleLearning({ config: { learningPlan }, examDate, cards, dayKeys: [], today });
  // Each day's count is its own date, so a sum tells which days went into it. The 6th is past and
  // the 20th is the exam, so neither may appear.
  const reviews = Object.fromEntries(
    [6, 7, 11, 12, 19, 20].map((date) => [new Date(2026, 0, date).toDateString(), date]),
  );
  const weeks = weeksOfPlan(today, examDate, reviews, schedule);
  expect(weeks.map((week) => [week.start.getDate(), week.isCurrent, week.reviews])).toEqual([
    [5, true, 7 + 11],
    [12, false, 12],
    [19, false, 19],
  ]);
  const documents = weeks.map((week) => week.documents.map((each) => `${each.documentId} ${each.cards.length}`));
  // Flattened in week order: one card each week.
  expect(documents.flat()).toEqual(["cells 1", "cells 1", "genes 1"]);
});
