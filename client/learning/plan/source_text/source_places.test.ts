/*
 * Checks how speech and articles are cut into numbered places, and how a sentence is traced back
 * to the second of its line.
 */
import { expect, test } from "vitest";
import { momentOfSentence, placesOfArticle, placesOfSpeech, startOfSpokenPlace } from "./source_places.ts";

const lines = [
  { seconds: 5, text: "Welcome. Today we look" },
  { seconds: 61.5, text: "at pumps. They move ions." },
  { seconds: 119, text: "They need energy." },
  { seconds: 7210, text: "Goodbye." },
];

// Second 119 is still in minute 1, so page 2; second 7210 is in minute 120, so page 121.
test("the number of a place in a recording says when it begins", () => {
  const places = placesOfSpeech(lines);
  expect(places).toEqual([
    { page: 1, text: "Welcome. Today we look" },
    { page: 2, text: "at pumps. They move ions.\nThey need energy." },
    { page: 121, text: "Goodbye." },
  ]);
  expect(places.map(({ page }) => startOfSpokenPlace(page))).toEqual([0, 60_000, 7_200_000]);
});

// Blanks don't count in the search, and a sentence of blanks alone finds nothing.
test.each([
  ["Today we look at pumps.", 5],
  ["They move  ions.", 61.5],
  ["Goodbye.", 7210],
  ["Nobody has said this.", undefined],
  [" ", undefined],
])("%j is said at second %s", (sentence, seconds) => {
  expect(momentOfSentence(lines, sentence)).toBe(seconds);
});

test("an article is cut between its paragraphs, and nothing of it is lost", () => {
  // Lengths grow 300, 601, 902: the third paragraph passes 800, so each place holds three.
  const paragraphs = Array.from({ length: 9 }, (_, n) => `${n}`.repeat(300));
  const places = placesOfArticle(paragraphs.join("\n"));
  expect(places.map(({ page }) => page)).toEqual([1, 2, 3]);
  expect(places.map(({ text }) => text).join("\n")).toBe(paragraphs.join("\n"));
});
