/*
 * Checks three things: that questions and answers keep their signs when drawn, that options get a
 * stable order, and that a stored answer is judged as open, right, wrong or ungraded. Drawing is
 * tested through static markup, from which `wordsOf` gets back the readable text. The judging
 * tables start from a whole question and lay a row's fields over it, so a row names just what
 * matters to it.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { isQuestionAnswered } from "../exam/exam_progress.ts";
import { normalizePracticeExamQuestions, resultOf } from "./exam_questions.ts";
import { plainQuestion } from "./plain_question.ts";
import { QuestionText, StudentText } from "./question_text.tsx";

/**
 * Tags go before the signs are decoded. The other way round, a decoded "<" in "4 < 25" would look
 * like the start of a tag and take the words up to the next ">" with it.
 */
const wordsOf = (html: string) =>
  html
    .replace(/<[^>]+>/g, "")
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&#x27;", "'");

test.each(["[0, 1, 2]", "(0, 1, 2)", "- 5 m/s", "2*3*4", "# of moles", "> 10", "[Na+]"])(
  "the option %j reads exactly so",
  (option) => {
    expect(wordsOf(renderToStaticMarkup(<QuestionText isOption>{option}</QuestionText>))).toBe(option);
  },
);

test("a table keeps a formula with its own strokes in one cell, and an exhibit that was never saved is nothing", () => {
  const table = "| x | $|x|$ |\n|---|---|\n| -2 | ? |\n\n![](learn-pdf-image:3)";
  const html = renderToStaticMarkup(<QuestionText>{table}</QuestionText>);
  // Split at the strokes inside `$|x|$`, the head would have four cells. The class after `th`
  // keeps `<thead>` out of the count.
  expect(html.match(/<th[ >]/g)).toHaveLength(2);
  expect(html).not.toContain("learn-pdf-image");
});

test("the words of a student keep their signs, and formulas are drawn", () => {
  const html = renderToStaticMarkup(<StudentText>{"2*3*4 < 25 and $x^2$"}</StudentText>);
  expect(wordsOf(html)).toBe("2*3*4 < 25 and x^2");
  expect(html).toContain("<code>x^2</code>");
});

test("questions that differ only in their formulas are two", () => {
  expect(plainQuestion("**Derive** $x^2$\n\n- now")).toBe("Derive $x^2$ now");
});

test("a question that a model has ended with empty rows without end is read at once", () => {
  const table = "| a | b |\n| --- | :---: |\n| 1 | 2 |";
  // A pattern that tries the long run of line breaks again from each of its places would need time
  // that grows with its square.
  expect(plainQuestion(`${table}${"\n".repeat(20_000)}Why?`)).toBe("a | b 1 | 2 Why?");
});

const choice = (question: string): PracticeExamQuestion => ({
  type: "multiple_choice",
  question,
  correct_answer: "right",
  wrong_answers: ["one", "two", "three"],
});

test("options keep their order while questions are added, and the right one moves from question to question", () => {
  const questions = Array.from({ length: 40 }, (_, n) => choice(`Question ${n}`));
  const all = normalizePracticeExamQuestions(questions);
  // The order of a question's options must not depend on what stands behind it, or options would
  // jump while questions are still being written.
  expect(normalizePracticeExamQuestions(questions.slice(0, 20))).toEqual(all.slice(0, 20));
  const places = all.map(({ answers }) => answers.findIndex(({ isCorrect }) => isCorrect));
  // For the first question `places[-1]` is undefined, which equals no place.
  expect(places.some((place, n) => place === places[n - 1])).toBe(false);
  expect(new Set(places).size).toBe(4);
});

const typed = (fields: Partial<PracticeExamQuestion>): PracticeExamQuestion => ({
  type: "free_response",
  question: "Why does ice float?",
  sample_answer: "Its density is lower.",
  ...fields,
});
/**
 * Has no `studentAnswer`: the rows add it, since a grade counts just for the words it was given
 * for, apart from capitals and spaces.
 */
const grade = { grade: "RIGHT", isRight: true, feedback: "", rightPart: "", wrongPart: "" };

test.each<[string, Partial<PracticeExamQuestion>, string]>([
  ["nothing said", { freeResponseAnswer: " " }, "open"],
  ["given up", { answerRevealed: true }, "wrong"],
  ["the sample, but for capitals and spaces", { freeResponseAnswer: " its  density is\nLOWER." }, "right"],
  ["other words, which nobody has graded", { freeResponseAnswer: "It is light" }, "ungraded"],
  [
    "a grade of these words",
    { freeResponseAnswer: "It is  light", freeResponseGrade: { ...grade, studentAnswer: "it is light" } },
    "right",
  ],
  [
    "a grade of other words",
    { freeResponseAnswer: "It is heavy", freeResponseGrade: { ...grade, studentAnswer: "it is light" } },
    "ungraded",
  ],
])("a typed answer: %s", (_, fields, result) => {
  expect(resultOf(typed(fields), 0)).toBe(result);
});

/**
 * `answer` is a place in `options`, so [1, 0] reads "lower" and "water", and [1, 1] fails with
 * "iron".
 */
const blanks = [
  { options: ["higher", "lower"], answer: 1 },
  { options: ["water", "iron"], answer: 0 },
];

test.each<[string, Partial<PracticeExamQuestion>, string]>([
  ["half of it filled", { examResponse: [1, null] }, "open"],
  ["all of it right", { examResponse: [1, 0] }, "right"],
  ["one blank wrong", { examResponse: [1, 1] }, "wrong"],
  ["given up", { examResponse: [1], answerRevealed: true }, "wrong"],
  // It is asked with its choices then.
  ["more blanks than the sentence has", { examAnswer: { format: "cloze", blanks: [...blanks, ...blanks] } }, "open"],
])("a sentence with blanks: %s", (_, fields, result) => {
  const question = { ...choice("It is ____ than **____**."), examAnswer: { format: "cloze", blanks }, ...fields };
  expect(resultOf(question, 0)).toBe(result);
  // Given up with [1], the question is wrong but was not answered: one blank is still empty.
  expect(isQuestionAnswered(question)).toBe(result !== "open" && !fields.answerRevealed);
});
