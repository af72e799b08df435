/*
 * Checks what `typeset` answers for formulas that cannot be read, and that its limit on macros
 * spares ordinary ones.
 */
import { expect, test } from "vitest";
import { typeset } from "./typesetter.ts";

test.each([
  ["\\frac{s}{", "“}” is missing."],
  ["{a", "“}” is missing."],
  ["a}", "“}” cannot stand here."],
  ["x^", "Something is missing after “^”."],
  ["\\fraction", "There is no command “\\fraction”."],
])("why %s cannot be read is said without the words of the parser", (source, problem) => {
  expect(typeset(source, false)).toEqual({ problem });
});

test("a few letters that stand for millions are refused at once, and ordinary commands of one's own are not", () => {
  // The body measures 1001, so `limitsFor` allows 30 expansions, while the 400 calls would write
  // 400,000 letters.
  const bomb = `\\def\\a{${"x".repeat(1000)}}${"\\a".repeat(400)}`;
  expect(typeset(bomb, false)).toHaveProperty("problem");
  expect(typeset("\\def\\R{\\mathbb{R}} \\R^2 \\implies \\R \\ne \\R^3", false)).toHaveProperty("html");
});
