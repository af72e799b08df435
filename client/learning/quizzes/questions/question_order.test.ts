/*
 * Checks where follow-ups are placed among the questions of an exam, and which stage of a case is
 * reached first. All expected numbers are indexes into the questions array.
 */
import { expect, test } from "vitest";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { anchorOfFollowUp, questionOrder, reachableQuestion } from "./question_order.ts";

const question = (fields: Partial<PracticeExamQuestion> = {}): PracticeExamQuestion => ({
  type: "multiple_choice",
  question: "",
  ...fields,
});
/**
 * They all share one set id, which makes them stages of the same case.
 */
const inCase = (position: number) => question({ questionSet: { id: "case", kind: "case", position } });

test("follow-ups stand behind their questions, and go with them", () => {
  const questions = [question(), question({ removedByCourseRule: true }), question()];
  // The follow-up at 3 belongs to 0 and is asked after it. The one at 4 belongs to 1, which was
  // removed, so both are left out.
  const all = [...questions, question({ followUpOf: 0 }), question({ followUpOf: 1 })];
  expect(questionOrder(all)).toEqual([0, 3, 2]);
});

test("a follow-up that comes late stands behind the question in front, or behind the whole case", () => {
  const questions = [question(), question(), inCase(0), inCase(1), question(), question({ followUpOf: 0 })];
  const order = questionOrder(questions.slice(0, 5));
  // From 0 the follow-up needs no anchor. From 2 the search runs on to 3, the last stage of the
  // case.
  expect([0, 1, 2].map((current) => anchorOfFollowUp(questions, order, 5, current))).toEqual([undefined, 1, 3]);
  expect(questionOrder(questions, new Map([[5, 3]]))).toEqual([0, 1, 2, 3, 5, 4]);
});

test("a later stage of a case leads to the first one that is still open", () => {
  const questions = [inCase(0), inCase(1), inCase(2), question()];
  // Stage 0 is answered, so 1 is the first open one before 2.
  expect(reachableQuestion(questions, 2, (index) => index === 0)).toBe(1);
  expect(reachableQuestion(questions, 2, (index) => index < 2)).toBe(2);
  // Question 3 is in no case, so open stages don't hold it back.
  expect(reachableQuestion(questions, 3, () => false)).toBe(3);
});
