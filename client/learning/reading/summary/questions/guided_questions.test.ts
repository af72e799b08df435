/*
 * Checks how lines of text become questions and which state a stored answer gives its question.
 */
import { expect, test } from "vitest";
import { GAVE_AWAY_ANSWER, parseContextQuestionAnswerLines, stateOfAnswer } from "./guided_questions.ts";

test("questions are read from lines that have both question and answer", () => {
  // A field name splits the line only with its colon, so "an ANSWER?" stays in the question and
  // "Cells:" in the context. The line without an answer is dropped.
  const text = `CONTEXT: Cells: small. QUESTION: What is an ANSWER? ANSWER: A reply\n\n- QUESTION: Only this\n1. QUESTION: Why? ANSWER: So.`;
  expect(parseContextQuestionAnswerLines(text)).toEqual([
    { context: "Cells: small.", question: "What is an ANSWER?", answer: "A reply" },
    { context: "", question: "Why?", answer: "So." },
  ]);
});

test.each([
  [undefined, "NOT_ANSWERED"],
  [{ isRight: true, grade: "RIGHT" }, "ANSWERED"],
  [{ isRight: true, grade: "almost_right_idea" }, "INCOMPLETE_ANSWER"],
  [{ isRight: false, grade: "WRONG_IDEA" }, "WRONG"],
  [{ isRight: false }, "WRONG"],
  [{ isRight: false, grade: GAVE_AWAY_ANSWER }, GAVE_AWAY_ANSWER],
])("the answer %j leaves its question %s", (answer, state) => {
  // The && lets undefined through as it is, for the row without an answer.
  expect(stateOfAnswer(answer && { typedAnswer: "x", ...answer })).toBe(state);
});
