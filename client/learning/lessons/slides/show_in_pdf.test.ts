/*
 * Checks which page placeOfWords picks for a phrase: whole matches, scattered words and no match.
 */
import { expect, test } from "vitest";
import { placeOfWords } from "./show_in_pdf.ts";

const pages = [
  "A wall holds the cell.",
  "DNA is in the nucleus, and the nucleus holds it.",
  "The nucleus holds the DNA.",
];

// Two pages contain the first phrase whole, and the earlier wins.
test.each([
  ["the nucleus holds", 1],
  ["nucleus holds the DNA", 2],
  ["the cell's wall", 0],
  ["ribosome", 0],
])("The words “%s” are found on page %i", (words, place) => {
  expect(placeOfWords(words, pages)).toBe(place);
});
