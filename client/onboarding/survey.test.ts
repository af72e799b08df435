/*
 * Checks which earlier answers and which goal withAnswer keeps when another answer comes in.
 */
import { expect, test } from "vitest";
import { type SurveyAnswers, withAnswer } from "./survey.ts";

const begun: SurveyAnswers = {
  answers: { identity: "med_student", achievement: "specific_exam" },
  persona: "student",
  goal: "exam",
};

// From med student to high school student the persona stays "student", so goal and achievement
// stay. A teacher is another persona: the achievement goes, and the goal falls back to "personal".
test.each([
  ["another answer of the same kind of person", "identity", "high_school_student", "exam", "specific_exam"],
  ["another kind of person", "identity", "teacher", "personal", undefined],
  ["another goal", "achievement", "organized_higher_grades", "class", "organized_higher_grades"],
  ["where they heard of it", "referral", "friend", "exam", "specific_exam"],
] as const)("what somebody wants goes with who they are: %s", (_, question, answer, goal, achievement) => {
  const after = withAnswer(begun, question, answer);
  expect(after).toMatchObject({ goal, answers: { [question]: answer } });
  expect(after.answers.achievement).toBe(achievement);
});
