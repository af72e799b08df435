/*
 * Pins down which replies of a model become card text and which give null.
 */
import { expect, test } from "vitest";
import { readCompletion, readItems } from "./complete_back.ts";

// Marker words count only in capitals, so "ANSWER: ATP" gives null while "The answer: ATP" stays.
test.each([
  ["paris", "Paris"],
  ["It pumps\nions.", "It pumps ions."],
  ["About 1000000 people", "About 1000000 people"],
  ["The answer: ATP", "The answer: ATP"],
  ["I'm sorry, I cannot tell.", null],
  ["ANSWER: ATP", null],
  ["NONE", null],
  ["", null],
])("“%s” as the back of a card", (output, back) => {
  expect(readCompletion(output)).toBe(back);
});

// One item that is no answer makes the whole list null.
test.each([
  ["1. nucleus\n2. ribosome", ["Nucleus", "Ribosome"]],
  ["- nucleus\n\n- ribosome", ["Nucleus", "Ribosome"]],
  ["24. Dezember\n25. Dezember", ["24. Dezember", "25. Dezember"]],
  ["- NONE", null],
])("%j as a list of answers", (output, items) => {
  expect(readItems(output)).toEqual(items);
});
