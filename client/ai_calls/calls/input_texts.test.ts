/*
 * Checks how outlines are split into batches of questions, which batches are hurried, and how a
 * text is cut to a token budget.
 */
import { expect, test } from "vitest";
import { getAiSpeedMode, shrinkTextToTokenBudget, splitOutlineIntoQuestionBatches } from "./input_texts.ts";

const bullets = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, n) => `- b${from + n}`);

test("an outline is split at bullets, and each part has its headings", () => {
  const outline = ["# H1", ...bullets(0, 1), "", "## H2", ...bullets(2, 4), "# H3", ...bullets(5, 11)].join("\n");
  // Batches of 1, 2, 3 and 4 questions over 12 bullets begin at bullets 0, 1, 4 and 7, in
  // proportion to the questions before them: 3 / 10 * 12 is 3.6, rounded to 4.
  expect(splitOutlineIntoQuestionBatches(outline, 10)).toEqual([
    { questionCount: 1, outline: ["# H1", "- b0"].join("\n") },
    { questionCount: 2, outline: ["# H1", "- b1", "## H2", ...bullets(2, 3)].join("\n") },
    { questionCount: 3, outline: ["# H1", "## H2", "- b4", "# H3", ...bullets(5, 6)].join("\n") },
    { questionCount: 4, outline: ["# H3", ...bullets(7, 11)].join("\n") },
  ]);
});

// Sizes grow by one up to 6, in at most 8 batches and no more than there are bullets. What is left
// is handed out from the last batch backwards, sparing the first: for 3 bullets and 10 questions,
// 1, 2, 3 leaves 4 and becomes 1, 4, 5.
test.each([
  [40, 25, [1, 2, 3, 4, 5, 6, 4]],
  [40, 40, [1, 3, 4, 5, 6, 7, 7, 7]],
  [3, 10, [1, 4, 5]],
  [0, 10, [10]],
  [5, 0, [0]],
])("of %i bullets, %i questions come in batches of %j", (count, questions, sizes) => {
  const batches = splitOutlineIntoQuestionBatches(["# H", ...bullets(1, count)].join("\n"), questions);
  expect(batches.map(({ questionCount }) => questionCount)).toEqual(sizes);
  expect(batches.every(({ outline }) => outline.includes("- b") || count === 0)).toBe(true);
});

test("only the first batches are hurried", () => {
  const modes = [1, 2, 3, 4].map((count) => Array.from({ length: count }, (_, n) => getAiSpeedMode(n, count)));
  expect(modes.map((of) => of.filter((mode) => mode === "fast").length)).toEqual([0, 1, 2, 2]);
});

test("a text is cut until it fits", () => {
  const countTokens = (text: string) => text.length * 0.3;
  // 10,000 letters count as 3000 tokens, so one cut keeps 10,000 * 1000 * 0.95 / 3000, rounded
  // down to 3166. These count as 949.8 and fit.
  expect(shrinkTextToTokenBudget("a".repeat(10_000), 1000, countTokens)).toHaveLength(3166);
  expect(shrinkTextToTokenBudget("short", 1000, countTokens)).toBe("short");
});
