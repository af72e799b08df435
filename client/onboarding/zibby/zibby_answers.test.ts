/*
 * Checks when withAnswer keeps the typed subject and the folder, and when it drops both because
 * the persona or the goal has become another.
 */
import { expect, test } from "vitest";
import { withAnswer, type ZibbyAnswers } from "./zibby_answers.ts";

/**
 * Starts as a student with an exam, so a row changes something only if its answer leads elsewhere.
 */
const begun: ZibbyAnswers = {
  answers: {},
  persona: "student",
  goal: "exam",
  typedSubject: "Cells",
  folderId: "f1",
};

test.each([
  ["another answer of the same kind of person", "identity", "med_student", "exam", "f1"],
  ["another kind of person", "identity", "teacher", "personal", undefined],
  ["the same goal again", "achievement", "specific_exam", "exam", "f1"],
  ["another goal", "achievement", "organized_higher_grades", "class", undefined],
  ["where they heard of it", "referral", "friend", "exam", "f1"],
] as const)("the subject stays unless it may be another one: %s", (_, question, answer, goal, folderId) => {
  const after = withAnswer(begun, question, answer);
  expect(after).toMatchObject({ goal, answers: { [question]: answer } });
  // Both fields stand or fall together: "teacher" makes the goal "personal" and clears the two,
  // while "friend" leaves "Cells" and "f1".
  expect([after.typedSubject, after.folderId]).toEqual(folderId ? ["Cells", "f1"] : [undefined, undefined]);
});
