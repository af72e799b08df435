/*
 * Checks that a summary's key and the slug of its pane can each be made from the other without
 * loss, and that the parser takes older spellings of a key and turns down other text.
 */
import { expect, test } from "vitest";
import { buildLearnSummaryPageKey, paneOfSummary, parseLearnSummaryPageKey, summaryKeyOfPane } from "./summary_keys.ts";

const headers = ["Cells", "5-HT receptors", "Walls"];

// In the first row the topics match the headers whatever their case or heading marks, and their
// places come out in header order: "# walls" and "CELLS" give 2 and 0, written i0-2. A topic that
// matches no header leaves the focus out.
test.each([
  [{ sectionId: "120-my5-3", includedH1Sections: [3, 4] }, ["# walls", "CELLS"], "w120-3-4-i0-2"],
  [{ sectionId: "120-my5-3", includedH1Sections: [] }, [], "w120"],
  [{ sectionId: "old", includedH1Sections: [12] }, ["none of them"], "12"],
  [{ sectionId: "all2", includedH1Sections: [1] }, ["5-HT receptors"], "all2-i1"],
])("the summary of %j with the topics %j stands in the pane %s", (section, topics, slug) => {
  const key = buildLearnSummaryPageKey("Zib.1", { ...section, headers }, topics);
  expect(paneOfSummary(key)).toEqual({ zibId: "Zib.1", slug });
  expect(summaryKeyOfPane("Zib.1", slug)).toBe(key);
});

test("keys are read in their older forms too, and others are none", () => {
  expect(parseLearnSummaryPageKey("v2|a%20b|w120.3%2C4|i:0,2")).toEqual({
    zibId: "a b",
    startWordOffset: 120,
    includedH1Sections: [3, 4],
    focusedTopicHeaderIndices: [0, 2],
    focusedTopics: [],
  });
  expect(parseLearnSummaryPageKey("v2|a|3|Cells%01Walls")?.focusedTopics).toEqual(["Cells", "Walls"]);
  expect(parseLearnSummaryPageKey("v1|a|3|")).toBeUndefined();
  expect(summaryKeyOfPane("a", "a-title-of-a-document")).toBeUndefined();
});
