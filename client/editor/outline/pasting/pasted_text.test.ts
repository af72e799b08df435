/*
 * Checks two ways of reshaping pasted text: joining the broken rows of a printed page, and turning
 * rows into nested lines.
 */
import { expect, test } from "vitest";
import { plainLines, withoutPrintedBreaks } from "./pasted_text.ts";

test.each([
  [
    "A sol-\nvent of Jean- \n  Antoine for pre-\nand long- \nterm\nuse",
    "A solvent of Jean-Antoine for pre- and longterm use",
  ],
  ["a sol-\nvent:\n• b\nc\n2. d\n\ne\nf", "a solvent:\n• b c\n2. d\n\ne f"],
  ["a sol-\nvent is well- known", "a solvent is well- known"],
  ["Roses are red,\nviolets are blue -\nso", "Roses are red,\nviolets are blue -\nso"],
  ["Müller-\nLüdenscheidt\nHauptstraße 1", "Müller-\nLüdenscheidt\nHauptstraße 1"],
])("%j in one bullet", (text, words) => {
  expect(withoutPrintedBreaks(text)).toBe(words);
});

// Both rows of the first text split into two cells, so the tab before "salt" adds no level.
// "dough" has one cell against two, so there tabs count as indents.
test.each([
  ["rows of a table, whose first cell may be empty", "200 g\tflour\n\tsalt", []],
  ["lines that tabs bring further in", "dough\n\t200 g flour\n\tsalt", ["200 g flour", "salt"]],
])("as plain text: %s", (_, text, below) => {
  expect(plainLines(text)[0]!.children.flatMap(({ key }) => key)).toEqual(below);
});
