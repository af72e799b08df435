/*
 * Pins down how outlines are read, numbered, filtered and linked back to pages and notes. Most
 * tests feed in a small outline and compare the exact result; one generates outlines to check that
 * the separate ways of counting bullets agree.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import * as outline from "./numbered_outline.ts";
import { isPagesBulletLine, isSourceBulletLine, normalizeHeaderKey } from "./outline_lines.ts";
import { readPageReference } from "./page_reference.ts";

const lines = (...all: string[]) => all.join("\n");

// Ranges are written out and both kinds of dash are accepted. A backward range, the plain word
// "Pages" and a word that merely ends in "pages" give no reference at all.
test.each([
  ["PAGES 3, 4-6 and 9", [3, 4, 5, 6, 9], undefined],
  ["Páginas: [12]", [12], undefined],
  ["PAGES pp. 3–4, p. 7", [3, 4, 7], undefined],
  ["Cells divide (pages 2 and 3).", [2, 3], "Cells divide."],
  ["PAGES 9-3", undefined, undefined],
  ["Pages are swapped to disk", undefined, undefined],
  ["Webpages 3", undefined, undefined],
])("a page reference: %s", (text, pageNumbers, content) => {
  // Without page numbers the whole result has to be undefined. Where the content is undefined,
  // `toEqual` also accepts a result that lacks the property.
  expect(readPageReference(text)).toEqual(pageNumbers && { pageNumbers, content });
});

test.each([
  ["- Pages are swapped to disk", false],
  ["- PAGES of the file", true],
  ["  * pages 3-4", true],
  ["- See pages 3-4 on mitosis", false],
  ["PAGES 3", false],
])("whether a bullet only names pages: %s", (line, expected) => {
  expect(isPagesBulletLine(line)).toBe(expected);
});

test("pages go to the heading above them, and a title keeps a number of its own", () => {
  // The 9 stands above the first heading and belongs to nobody. The 7 goes with its "## PAGES"
  // block. "## Rest" ends that block but opens no list of its own, so its 3 and 4 go to
  // "Reuptake", where 3 is already known.
  const text = lines(
    "- PAGES 9",
    "# 5-HT receptors",
    "- PAGES 1",
    "- Serotonin binds here",
    "- Pages are swapped to disk",
    "# 2 - Reuptake",
    "- Stops it (PAGES 2, 3)",
    "## PAGES",
    "- 7",
    "## Rest",
    "- PAGES 3 and 4",
  );
  const { outlineWithoutPages, ...found } = outline.stripPagesBulletsFromOutline(text);
  expect(found).toEqual({ rawH1Titles: ["5-HT receptors", "Reuptake"], pageNumbersByRawH1Index: [[1], [2, 3, 4]] });
  expect(outlineWithoutPages.split("\n")).toHaveLength(6);
  expect(outline.numberH1SectionsInOutline(outlineWithoutPages, 4)).toContain("# 4 - 5-HT receptors\n");
  expect(outline.numberH1SectionsInOutline(outlineWithoutPages, 4)).toContain("# 5 - Reuptake\n");
  expect(normalizeHeaderKey("##  7 - **Cell**  Biology ")).toBe("cell biology");
  expect(normalizeHeaderKey("# 1914 - 1918: The war")).toBe("1914 - 1918: the war");
});

test("pages below a heading of their own become a line of the section above, which nobody counts", () => {
  // The pages are written when "# B" closes the block, so they stay in section A. The last block
  // is empty and leaves nothing behind, not even its heading.
  const text = lines("# A", "- one", "## PAGES", "- 3", "- 5-6", "# B", "- two", "# PAGES");
  const written = outline.writePagesBlocksAsLines(text);
  expect(written).toBe(lines("# A", "- one", "- PAGES 3, 5-6", "# B", "- two"));
  expect(outline.extractBulletTextsForImportantInfoFilter(written)).toEqual(["one", "two"]);
});

test("the filter keeps whole branches above what matters, with their pages when asked", () => {
  const text = lines(
    "# A",
    "- PAGES 1",
    "- one",
    "  goes on",
    "",
    "# B",
    "- PAGES 2",
    "## C",
    "- two",
    "  more",
    "- BULLETS 4",
  );
  expect(outline.filterOutlineToImportantInfo(text, new Set([2]))).toBe(lines("# B", "## C", "- two", "  more"));
  // "PAGES 2" stands above "## C" but is held back until a bullet is kept, so it comes out after
  // both headings. "PAGES 1" is dropped when "# B" begins.
  expect(outline.filterOutlineToImportantInfoWithPages(text, new Set([2]))).toBe(
    lines("# B", "## C", "- PAGES 2", "- two", "  more", "- BULLETS 4"),
  );
  expect(outline.extractBulletTextsForImportantInfoFilter(text)).toEqual(["one goes on", "two more"]);
});

test("each bullet that is counted has a text, whatever the outline looks like", () => {
  const line = fc.oneof(
    fc.constantFrom(
      "",
      "# H",
      "## 3 - H",
      "- a",
      "  * b",
      "- PAGES 3",
      "- pages 3",
      "- Pages fall",
      "- ---",
      "more",
      "- BULLETS 2",
      "- Bullets fly",
    ),
    fc.string(),
  );
  fc.assert(
    fc.property(fc.array(line), (all) => {
      const text = all.join("\n");
      const count = outline.countBulletsInOutline(text);
      // The choice of what matters names bullets by their position, so one text too many or too
      // few would shift all later numbers.
      expect(outline.extractBulletTextsForImportantInfoFilter(text)).toHaveLength(count);
      const everything = new Set(Array.from({ length: count }, (_, i) => i + 1));
      expect(outline.countBulletsInOutline(outline.filterOutlineToImportantInfo(text, everything))).toBe(count);
      expect(outline.countBulletsInOutline(outline.filterOutlineToImportantInfoWithPages(text, everything))).toBe(
        count,
      );
    }),
  );
});

test("numbers that prompts cite: explicit ones stay, and lines that name pages have none", () => {
  // 5-7 gives 5, 6 and 7, and the second 5 adds nothing. 9-8 is empty, and 1-20000 is skipped
  // whole because it spans 10,000 or more.
  expect(outline.getLeadingOutlineBulletNumbers("- [3, 5 - 7, 5, 9-8, 1-20000] x")).toEqual([3, 5, 6, 7]);
  const text = lines("# 1 - A", "- a", "* b", "- PAGES 2", "  - [7] c", "- ...", "- d");
  expect(outline.addSequentialBulletNumbersToOutline(text)).toBe(
    lines("# 1 - A", "- [1] a", "* b", "- PAGES 2", "  - [7] c", "- [2] ...", "- [3] d"),
  );
  // Here the explicit [7] is part of the text and takes number 2, while "..." has no text and
  // drops out. Above it is the other way round: [7] takes no number and "..." gets 2.
  expect(outline.buildNumberedOutlineForLinking(text.split("\n"))).toBe(
    lines("# 1 - A", "1 a", "* b", "2 [7] c", "3 d"),
  );
});

test("notes that an outline was written from are found by its citations", () => {
  const text = lines("# 1 - A", "- a [1, 2]", "- b – **BULLETS**: 3", "# 2 - B", "- BULLETS 2-4", "- Bullets are fast");
  const ids = new Map([1, 2, 3, 4].map((number) => [number, [`n${number}`]]));
  expect([...outline.buildH1SourceZibIdsMap(text, ids)]).toEqual([
    [1, ["n1", "n2", "n3"]],
    [2, ["n2", "n4"]],
  ]);
  // Lines that only cite go entirely, while citations at the end of a bullet are cut off. "Bullets
  // are fast" names no number and stays.
  expect(outline.stripLearnPdfSourceBulletNumberAnnotationsFromOutline(text)).toBe(
    lines("# 1 - A", "- a", "- b", "# 2 - B", "- Bullets are fast"),
  );
  expect(isSourceBulletLine("- Bullets are fast")).toBe(false);
});

test("sections that remain find their pages, also when two have one title", () => {
  // The search goes on behind the last title found, so the second "A" gets page 3 and not 1. "X"
  // is not found, gets no pages and does not move the search.
  const pages = outline.mapPageNumbersToFilteredH1Sections(["A", "B", "A"], [[1], [2], [3]], ["A", "X", "A"], 5);
  expect([...pages]).toEqual([
    [5, [1]],
    [6, []],
    [7, [3]],
  ]);
});

test("pieces of a text know their pages, wherever it was cut", () => {
  const text = "PAGE 3:\n\nOn PAGE 9: nothing.\n\nPAGE 4:\n\nfour\n\nPAGE 5:\n\nfive";
  // The first cut falls inside "PAGE 9", which is no mark because it does not begin a line. The
  // last inner cut splits the mark of page 5, which then counts for the piece that holds its end.
  // The middle piece begins on page 3, so it carries that page before its own 4.
  const cuts = [0, 15, text.indexOf("PAGE 5") + 4, text.length];
  const chunks = cuts.slice(1).map((end, i) => text.slice(cuts[i], end));
  expect(outline.getLearnPdfChunkPageNumbers(text, chunks)).toEqual([[3], [3, 4], [5]]);
});
