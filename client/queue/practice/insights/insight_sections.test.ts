/*
 * Checks the pure helpers of the insight sections on model output that is cut off, malformed or
 * miscounted.
 */
import { expect, test } from "vitest";
import {
  acronymOf,
  dayOfEvent,
  offeredInsightSections,
  readAcronymSentences,
  readTimeline,
} from "./insight_sections.ts";

test("a timeline shows the events that have come", () => {
  const output = '```json\n[{"when": 1831, "text": "Described."}, {"when": "ca. 44 BC"}, null, {"text": "Still wri';
  // The last object is broken off in mid-string, as in a reply that is still arriving. The entry
  // without text and the null must be skipped without an error.
  expect(readTimeline(output)[0]).toEqual({ when: "1831", text: "Described." });
  expect(readTimeline("NONE")).toEqual([]);
  expect(dayOfEvent("ca. July 4, 1776 – 1783-09-03", "D.M.YYYY")).toBe("ca. 4.7.1776 – 3.9.1783");
});

test.each([
  ["Paris", ["Why True", "Broader Context", "Historical Timeline", "Etymology", "Near Misses", "Image"]],
  ["", ["Historical Timeline", "Near Misses", "Image"]],
])("the AI is asked about an answer only where it has words: %j", (answer, offered) => {
  const sections = offeredInsightSections({ question: "Capital of France", answer, ancestors: [] });
  expect(sections.filter((each) => each !== "Explanation")).toEqual(offered);
});

test("only sentences that spell the first letters of the list are shown, three at most", () => {
  // "3 lipids" adds no letter, so the acronym is "MR". "Many big rats" spells MBR and is dropped;
  // "My room" fits, but comes fourth.
  const acronym = acronymOf(["Mitochondria", "Ribosome", "3 lipids"]);
  const output = "* Many Rats\n* Many big rats\n*  Much “rain”\nMore rice\nMy room";
  expect(readAcronymSentences(output, acronym)).toBe("* Many Rats\n* Much “rain”\n* More rice");
});
