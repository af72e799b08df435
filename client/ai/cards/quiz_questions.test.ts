/*
 * Checks which questions are read from whole, growing and unusable quiz replies.
 */
import { expect, test } from "vitest";
import { parseUnifiedQuizQuestions } from "./quiz_questions.ts";

/**
 * The answers differ on purpose in tag case, quotes, spaces around the equals sign and the case of
 * "true". "Wall" has no attribute at all and must count as wrong.
 */
const item = `<item><question>Where is the DNA?</question><choices><Answer correct = 'TRUE'>Nucleus</Answer>
  <answer>Wall</answer><answer correct="false">Membrane</answer></choices><explanation>It holds it.</explanation></item>`;
const read = {
  type: "multiple_choice",
  question: "Where is the DNA?",
  answers: ["Nucleus"],
  distractors: ["Wall", "Membrane"],
  explanation: "It holds it.",
};

test.each<[string, string, unknown[]]>([
  ["a whole quiz", `<quiz>${item}</quiz>`, [read]],
  ["one that grows", `<quiz>${item}<item><question>What`, [read]],
  ["one without its outer tag", item, [read]],
  ["nothing to ask", "<quiz> NONE </quiz>", []],
  ["prose", "Sorry, I cannot.", []],
  ["a question without wrong answers", '<item><question>A?</question><answer correct="true">B</answer></item>', []],
])("the questions of %s", (_, reply, questions) => {
  expect(parseUnifiedQuizQuestions(reply)).toEqual(questions);
});
