/*
 * Checks the search for the page of a cited sentence and the search for its place within one text.
 * Both try an exact match first and then take the nearest sentence within a limit, so the cases
 * pair exact texts with changed ones and try the limit, ties and the range of pages.
 */
import { expect, test } from "vitest";
import { closestSentence, findPagesForSentences } from "./sentence_finder.ts";

const pages = (...texts: [page: number, text: string][]) => {
  const byPage = new Map(texts);
  return Array.from({ length: 60 }, (_, i) => ({ page: i + 1, text: byPage.get(i + 1) ?? "" }));
};

// Ten letters allow 0.6 * 10 = 6 edits, not 7. Hint 1 searches pages 1 to 21; hint 50 begins at
// index 29, which is page 30.
test.each([
  [
    "on two pages",
    [
      [3, "It is so. No."],
      [9, "It is so."],
    ],
    "It is so.",
    undefined,
    9,
  ],
  ["a little different", [[3, "The pump moves three ions."]], "The pump moved 3 ions.", undefined, 3],
  ["too different, 7 of 10 letters", [[3, "abcDEFGHIJ"]], "abcdefghij", undefined, undefined],
  ["just alike enough, 6 of 10 letters", [[3, "abcdEFGHIJ"]], "abcdefghij", undefined, 3],
  [
    "the nearest, and of two the earlier page",
    [
      [2, "abcdefgxxx"],
      [3, "abcdefghix"],
      [4, "abcdefghiy"],
    ],
    "abcdefghij",
    1,
    3,
  ],
  ["last page around the hint", [[21, "abcdefghiX"]], "abcdefghij", 1, 21],
  ["beyond the hint", [[22, "abcdefghiX"]], "abcdefghij", 1, undefined],
  ["first page around a later hint", [[30, "abcdefghiX"]], "abcdefghij", 50, 30],
  ["without a hint only the first 40", [[41, "abcdefghiX"]], "abcdefghij", undefined, undefined],
  ["empty", [[1, "a"]], "", undefined, undefined],
] satisfies [string, [number, string][], string, number | undefined, number | undefined][])(
  "the page of a sentence: %s",
  (_, texts, sentence, hint, page) => {
    expect(findPagesForSentences(pages(...texts), [sentence], hint)).toEqual([page]);
  },
);

test("all pages are searched when asked", () => {
  const options = { fuzzySearchAllPages: true };
  expect(findPagesForSentences(pages([55, "abcdefghiX"]), ["abcdefghij"], 1, options)).toEqual([55]);
});

test("of two that are the same, the context tells which is meant", () => {
  const text = "Salt: it moves. Sugar: it moves. Water: it moves.";
  const start = (context: { contextBefore?: string; contextAfter?: string }) =>
    closestSentence(text, "it moves.", context)?.start;
  // Without context all places differ by 0 and the first wins. "Water" follows the second place
  // exactly, which begins at 23.
  expect([start({}), start({ contextBefore: "and Sugar:" }), start({ contextAfter: "Water" })]).toEqual([6, 23, 23]);
});

test("a cited part of a sentence is found exactly, a changed one as a whole", () => {
  const text = "One here. The pump moves ions. Last.";
  const cut = (sentence: string) => {
    const range = closestSentence(text, sentence);
    return range && text.slice(range.start, range.end);
  };
  expect(cut("pump moves")).toBe("pump moves");
  // A changed sentence gets the range of the whole sentence, with the blank behind it; an exact
  // part ends at its own last letter.
  expect(cut("The pumps move ions.")).toBe("The pump moves ions. ");
  expect(cut("Nothing of the kind stands there")).toBeUndefined();
});
