/*
 * Checks how the verdicts of single lines become the one verdict, the missing words and the note
 * that the tutor is told.
 */
import { expect, test } from "vitest";
import { gradingOf } from "./told_grading.ts";

const paris = { correct: "Paris", typed: "paris", verdict: "match-typos" } as const;
const rome = { correct: "Rome", typed: "Rom", verdict: "mismatch" } as const;
const half = { ...rome, ai: { choice: "PARTIAL", remark: "Missing: the year" } };

// One wrong line of two makes the whole partial. The last row has an empty correct text, so
// nothing is listed as missing.
test.each([
  [[paris], { verdict: "match-typos" }],
  [[rome], { verdict: "mismatch" }],
  [[half], { verdict: "partial", note: "Missing: the year" }],
  [[paris, { ...rome, typed: "" }], { verdict: "partial", missing: "Rome" }],
  [[paris, { ...rome, correct: "", typed: "" }], { verdict: "partial" }],
])("of %j the tutor is told %j", (lines, told) => {
  expect(gradingOf({ lines, aiGradeUnavailable: false })).toEqual(told);
});

test("what nobody could judge is no mistake", () => {
  expect(gradingOf({ lines: [rome], aiGradeUnavailable: true }).verdict).toBe("unclear");
});
