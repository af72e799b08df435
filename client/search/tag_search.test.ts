import { expect, test } from "vitest";
import type { SearchHit } from "./search_hits.ts";
import { tagsFirst } from "./tag_search.ts";

test("who looks for a tag finds it before notes that only have its name in theirs", () => {
  const hits = [
    { type: "zib", text: "Open questions", isTag: false },
    { type: "new", text: "question" },
    { type: "zib", text: "Questionnaire", isTag: true },
    { type: "zib", text: "question", isTag: true },
  ] as unknown as SearchHit[];
  const order = (query: string, count: number) => tagsFirst(hits, query, count).map(({ text }) => text);
  expect(order("question", 3)).toEqual(["question", "Questionnaire", "Open questions", "question"]);
  expect(order("ques", 1)).toEqual(["Questionnaire", "question"]);
});
