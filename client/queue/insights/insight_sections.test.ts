import { expect, test } from "vitest";
import { acronymOf, readEtymology, readMnemonics, readTimeline } from "./insight_sections.ts";

test("a timeline shows the events that have come", () => {
  const output = '```json\n[{"when": 1831, "text": "Described."}, {"when": "ca. 44 BC"}, null, {"text": "Still wri';
  expect(readTimeline(output)[0]).toEqual({ when: "1831", text: "Described." });
  expect(readTimeline("NONE")).toEqual([]);
});

test.each([
  [
    "**TERM:** photosynthesis\n**photo** _light_\n**synthesis** _putting together_\nMade by light",
    "Made by light\n\n**photo** _light_\n\n**synthesis** _putting together_",
  ],
  ["TERM: nucleus\nA little nut", "A little nut"],
  ["TERM: nucleus", ""],
  ["NONE", ""],
])("the origin of a word: %j", (output, expected) => {
  expect(readEtymology(output)).toBe(expected);
});

test("only sentences that spell the first letters of the list are shown, three at most", () => {
  const acronym = acronymOf(["Mitochondria", "Ribosome", "3 lipids"]);
  const output = "* Many Rats\n* Many big rats\n*  Much “rain”\nMore rice\nMy room";
  expect(readMnemonics(output, acronym)).toBe("* Many Rats\n* Much “rain”\n* More rice");
});
