/*
 * Checks reading, editing, swapping and moving on one set that all tests share. That works because
 * the edits return new sets and leave the given one as it was.
 */
import { expect, test } from "vitest";
import {
  examQuestionsOf,
  type QuestionSet,
  readQuestionSet,
  withAlternativePassage,
  withMovedQuestion,
  withPassageText,
  withQuestionText,
} from "./question_set.ts";

/**
 * The text of a question is also its id, so one letter names it in the expectations. The right
 * answer stands second, which shows that it is found by its flag and not by its place.
 */
const passage = (id: string, ...questions: string[]) => ({
  id,
  kind: "passage",
  mainText: `About ${id}`,
  questions: questions.map((questionText) => ({
    ...{ id: questionText, questionText, note: "kept" },
    answers: [
      { text: "wrong", correct: false },
      { text: "right", correct: true },
    ],
  })),
});
/**
 * The review entry lies among the spare sets without being one, so the edits must pass over it and
 * keep it.
 */
const set = readQuestionSet(
  JSON.stringify({
    passageQuestions: passage("ice", "a", "b"),
    standaloneQuestions: { ...passage("alone", "c"), mainText: "" },
    adminInfoAutoPruned: {
      extraPassage1Questions: passage("extra", "x"),
      alternativePassage2Questions: passage("snow", "s"),
      review: { by: "Ada" },
    },
  }),
)!;
const asked = (changed: QuestionSet | undefined) => changed && examQuestionsOf(changed).map(({ question }) => question);

test("the questions of a file are asked passage by passage, with the passage they are about", () => {
  expect(asked(set)).toEqual(["a", "b", "c"]);
  expect(examQuestionsOf(set)[1]).toMatchObject({
    ...{ correct_answer: "right", wrong_answers: ["wrong"], bankQuestionId: "b" },
    questionSet: { id: "ice", position: 1, stimulus: "About ice" },
  });
  // An empty mainText leaves the key out altogether.
  expect(examQuestionsOf(set)[2]!.questionSet).not.toHaveProperty("stimulus");
  // The first text makes JSON.parse throw; the other two are valid JSON that yields no question.
  expect([readQuestionSet("<html>"), readQuestionSet("{}"), readQuestionSet("[1]")]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

test("texts are changed where they stand, and the rest of the file stays", () => {
  const changed = withPassageText(withQuestionText(set, "ice", "b", "B?"), "snow", "On snow");
  expect(asked(changed)).toEqual(["a", "B?", "c"]);
  expect(changed).toMatchObject({
    passageQuestions: { questions: [{ note: "kept" }, { note: "kept" }] },
    adminInfoAutoPruned: { alternativePassage2Questions: { mainText: "On snow" }, review: { by: "Ada" } },
  });
  // An unknown id gives back the very same object, not a copy.
  expect(withPassageText(set, "nowhere", "x")).toBe(set);
});

test("the alternative passage and back is the same file", () => {
  const swapped = withAlternativePassage(set);
  // The questions of ice are now spare and no longer asked; c stands outside the swap.
  expect(asked(swapped)).toEqual(["s", "c"]);
  expect(asked(withAlternativePassage(swapped))).toEqual(["a", "b", "c"]);
});

test("a question that is moved twice stands at the end of its first passage", () => {
  const once = withMovedQuestion(set, "a", "ice")!;
  expect(asked(once)).toEqual(["b", "c"]);
  // The passage named is now extra, where a went. Its way back puts it behind b, not at its old
  // place.
  expect(asked(withMovedQuestion(once, "a", "extra"))).toEqual(["b", "a", "c"]);
  // The standalone set has no partner in this file.
  expect(withMovedQuestion(set, "c", "alone")).toBeUndefined();
});
