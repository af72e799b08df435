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
