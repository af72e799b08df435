/*
 * Checks which words of a sentence are marked as wrong, and how pattern marks are cut out of a
 * text.
 */
import { expect, test } from "vitest";
import { findUnmatchedWords, splitLanguageMarks } from "./language_words.ts";

// In the third row only two words can match in order; "la celda" is kept, so "es" and "roja" are
// wrong.
test.each([
  ["the the cell", "the cell", ["the"]],
  ["La celda es rojo.", "la celda es roja", ["rojo."]],
  ["es roja la celda", "la celda es roja", ["es", "roja"]],
  ["yo – como pan", "como pan", ["yo"]],
  ["", "como", []],
])("words that are not in the right answer: %s", (given, reference, wrong) => {
  const marked = findUnmatchedWords(given, reference).filter(({ isWrong }) => isWrong);
  expect(marked.map(({ text }) => text)).toEqual(wrong);
});

test("marks of a pattern are no part of its text", () => {
  expect(splitLanguageMarks("[[yo]] habl{o} y [[tú]]")).toEqual([
    { text: "yo", role: "trigger" },
    { text: " habl" },
    { text: "o", role: "form" },
    { text: " y " },
    { text: "tú", role: "trigger" },
  ]);
});
