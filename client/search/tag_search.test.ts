/*
 * Pins the order in which `tagsFirst` puts one fixed list of hits: by how well the name matches
 * the query, with tags ahead of other notes at each step.
 */
import { expect, test } from "vitest";
import type { SearchHit } from "./search_hits.ts";
import { tagsFirst } from "./tag_search.ts";

const note = (text: string, isTag = false) => ({ type: "zib", text, valueText: "", path: [], isTag });
const hits = [
  note("Open questions"),
  { type: "new", text: "question" },
  note("Questionnaire", true),
  note("Question"),
  note("question", true),
  note("Exam", true),
] as unknown as SearchHit[];

// The offer of type "new" closes every expected list, because `count` limits only the notes.
test.each([
  ["question", 5, ["question", "Question", "Questionnaire", "Open questions", "Exam", "question"]],
  ["ques", 1, ["Questionnaire", "question"]],
  ["open questions exam", 2, ["Questionnaire", "question", "question"]],
])("who looks for the tag %j finds what has this name, then tags with all the words", (query, count, found) => {
  expect(tagsFirst(hits, query, count).map(({ text }) => text)).toEqual(found);
});
