import { expect, test } from "vitest";
import { citedSentence, numberSentences, partsOfSourceSummary } from "./cited_sentences.ts";

test("a summary leads back to the sentences that it cites", () => {
  const sentences = numberSentences("Cells live.  They\ndivide! And die.");
  expect(sentences.textWithSentenceNumbers).toBe("[1] Cells live.\n[2] They divide!\n[3] And die.");
  expect([0, 2, 4].map((number) => citedSentence(sentences, number))).toEqual([undefined, "They divide!", undefined]);
  expect(partsOfSourceSummary("Before\n# Life [2]\n- They divide [2, 3] and [x] die\n## End", "c")).toEqual([
    { level: 0, markdown: "Before\n" },
    { header: "Life", level: 1, markdown: "- They divide<c>2</c> and [x] die\n", firstCitation: 2 },
    { header: "End", level: 2, markdown: "" },
  ]);
});
