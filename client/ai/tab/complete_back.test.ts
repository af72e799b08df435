import { expect, test } from "vitest";
import { readCompletion } from "./complete_back.ts";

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
