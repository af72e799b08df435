/*
 * Checks the parsers of graded texts and the local comparison on plain strings, with no model
 * called: half-sent replies, replies without sections and answers that need no AI.
 */
import { expect, test } from "vitest";
import { decideLocally, parseAnswerExplanation, parseGradeResult } from "./grade_texts.ts";

test("while a grade comes letter by letter, a right answer is never wrong", () => {
  const output = "<GRADE>RIGHT_WITH_TYPOS</GRADE><TEXT>Only a letter.</TEXT>";
  // Parses each prefix, from one character to the whole, as a stream would deliver it.
  const seen = [...output].map((_, n) => parseGradeResult(output.slice(0, n + 1)).isRight);
  expect(new Set(seen)).toEqual(new Set([undefined, true]));
  // Cutting 12 characters takes the closing tag (7) and "tter." (5), so text from an unclosed tag
  // is still shown.
  expect(parseGradeResult(output.slice(0, -12)).textToDisplay).toBe("Only a le");
  expect(parseGradeResult("<GRADE>WRONG_CONCEPT</GRADE>").isRight).toBe(false);
});

test.each([
  ["<MISSING>the membrane\n- the wall\n</MISSING><NOTE></NOTE>", false, { missing: ["the membrane", "the wall"] }],
  ["<MISSING>the mem", true, { missing: ["the mem"] }],
  ["You forgot the wall.", true, { missing: [] }],
  ["You forgot.", false, { missing: [], malformed: { category: "no-sections", detail: "You forgot." } }],
])("the explanation %j (partial: %s) says %j", (output, isPartial, expected) => {
  expect(parseAnswerExplanation(output, {}, isPartial)).toEqual({ note: undefined, facets: {}, ...expected });
});

// Two empty texts are equal too, yet they give no decision.
test.each([
  [" paris ", "Paris", "COMPLETE"],
  ["", "", undefined],
  ["Lyon", "Paris", undefined],
])("%j for %j needs no AI: %s", (student_answer, correct_answer, choice) => {
  expect(decideLocally({ student_answer, correct_answer })?.choice).toBe(choice);
});
