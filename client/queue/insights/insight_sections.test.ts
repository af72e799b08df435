/*
 * Gives raw AI output, some of it broken off, to the readers of timelines and acronyms.
 */
import { expect, test } from "vitest";
import { acronymOf, readAcronymSentences, readTimeline } from "./insight_sections.ts";

test("a timeline shows the events that have come", () => {
  // The last event breaks off as in a reply that is still arriving. The first must come out all
  // the same, its year as a string.
  const output = '```json\n[{"when": 1831, "text": "Described."}, {"when": "ca. 44 BC"}, null, {"text": "Still wri';
  expect(readTimeline(output)[0]).toEqual({ when: "1831", text: "Described." });
  expect(readTimeline("NONE")).toEqual([]);
});

test("only sentences that spell the first letters of the list are shown, three at most", () => {
  const acronym = acronymOf(["Mitochondria", "Ribosome", "3 lipids"]);
  // "big" breaks the letters, and "My room" would be a fourth sentence.
  const output = "* Many Rats\n* Many big rats\n*  Much “rain”\nMore rice\nMy room";
  expect(readAcronymSentences(output, acronym)).toBe("* Many Rats\n* Much “rain”\n* More rice");
});
