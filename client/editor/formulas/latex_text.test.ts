/*
 * Checks the test for chemistry at the end of a text and the escaping for style sheets.
 */
import { expect, test } from "vitest";
import { isChemistryLatex, normalizeLatexBackslashes } from "./latex_text.ts";

test.each([
  ["H_2O \\ce{H2O}", true],
  ["\\CE{H2O}", true],
  ["\\ce{H2O} is water", false],
  ["\\ce{H2O\n}", false],
])("%j ends with chemistry: %s", (text, isChemistry) => {
  expect(isChemistryLatex(text)).toBe(isChemistry);
});

// At most three backslashes before a name become two, so of four the first stays and three result.
test.each([
  ["\\frac{a}{b}", "\\\\frac{a}{b}"],
  ["\\\\\\\\frac", "\\\\\\frac"],
  ["\n\\pi\n+\\{1\\}", "\\A \\\\pi+\\{1\\}"],
])("%j is written as %j in a style sheet", (text, written) => {
  expect(normalizeLatexBackslashes(text)).toBe(written);
});
