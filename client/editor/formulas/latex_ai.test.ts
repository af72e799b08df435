/*
 * Checks that signs and fences around an AI answer are removed, and that "None" or broken source
 * gives null.
 */
import { expect, test } from "vitest";
import { cleanAiLatexAnswer } from "./latex_ai.ts";

test.each([
  [" $$x^2$$ ", "x^2"],
  ["\\(a+b\\)", "a+b"],
  ["```latex\n\\ce{H2O}\n```", "\\ce{H2O}"],
  ["None", null],
  ["\\frac{a}{", null],
  ["$$", ""],
])("the answer %j is the formula %j", async (answer, formula) => {
  expect(await cleanAiLatexAnswer(answer)).toBe(formula);
});
