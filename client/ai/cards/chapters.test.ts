/*
 * Checks how pages are divided into sections: by a table of contents, by titles found within a
 * page, by a plan with gaps, and by plain blocks of pages.
 */
import { expect, test } from "vitest";
import type { CardSection } from "./card_run.ts";
import { type Chapter, type ContentsEntry, chaptersOfContents, sectionsOfPages, withOtherPages } from "./chapters.ts";

/**
 * Each page's text is its own number, so a section's text tells which pages it got.
 */
const texts = Array.from({ length: 30 }, (_, i) => `p${i + 1}`);
/**
 * Shortens joined pages to the first and the last: "p1\np2\np3\np4" becomes "p1-p4", and a single
 * page stays as it is.
 */
const shown = ({ title, text, children }: CardSection): unknown =>
  children ? { [title]: children.map(shown) } : `${title}: ${text.replace(/\n.*\n/s, "-").replace("\n", "-")}`;
const entry = (title: string, page?: number, entries: ContentsEntry[] = []): ContentsEntry => ({
  title,
  page,
  entries,
});

test("a book falls into its chapters, long ones into their parts or into blocks of pages, and no page is lost", () => {
  // Cells runs from 5 to 14, ten pages and so more than the eight allowed, and falls into its
  // entries. Pumps and Gates begin on the same page and are joined.
  const long = entry("Cells", 5, [entry("Walls", 7), entry("Pumps", 10), entry("Gates", 10)]);
  // "Nowhere" has no page and "Index" leads back from 15 to 2, so both are skipped. Leaves has 15
  // pages but no entries, which gives blocks of 8 and 7.
  const book = entry("The book", 1, [long, entry("Nowhere"), entry("Leaves", 15), entry("Index", 2), entry("End", 30)]);
  expect(sectionsOfPages(texts, chaptersOfContents([book], 30)).map(shown)).toEqual([
    "(Introduction): p1-p4",
    { Cells: ["(Introduction): p5-p6", "Walls: p7-p9", "Pumps · Gates: p10-p14"] },
    { Leaves: ["Pages 15 to 22: p15-p22", "Pages 23 to 29: p23-p29"] },
    "End: p30",
  ]);
});

test.each([
  ["They end here.", "2.1 Pumps They move ions"],
  ["Pumps are no walls. So they end (see 3)", "PUMPS 2 of them move ions"],
  ["They end here", "Pumps\nThey move ions"],
  ["", "Here pumps come. Pumps move ions"],
])("of a page with %j above %j the first part belongs to the chapter before", (above, below) => {
  // Page 3 holds the end of one chapter and the start of the next. In the second row the first
  // "Pumps" is passed over because a lowercase word follows; in the last row no place qualifies,
  // so the whole page stays with Pumps.
  const pages = ["Cells", "Walls", `${above}${above.endsWith("here") ? "\n" : " "}${below}`.trim(), "More pumps"];
  const chapters = [
    { title: "Cells", pages: [1, 2] },
    { title: "Pumps", pages: [3, 4] },
  ];
  expect(sectionsOfPages(pages, chapters).map(({ text }) => text)).toEqual([
    ["Cells", "Walls", ...(above ? [above] : [])].join("\n"),
    `${below}\nMore pumps`,
  ]);
});

test("beside the sections of a plan stand the pages that it has not come to", () => {
  // Cells would cover pages 1 to 6 but loses 5 and 6 to the plan.
  const planned = [{ title: "Planned", pages: [5, 6] }];
  const contents = chaptersOfContents([entry("Cells", 1), entry("Leaves", 7)], 9);
  const shownIn = (chapters: readonly Chapter[]) => chapters.map(({ title, pages }) => `${title}: ${pages}`);
  expect(shownIn(withOtherPages(planned, contents, 9))).toEqual(["Cells: 1,2,3,4", "Planned: 5,6", "Leaves: 7,8,9"]);
  expect(shownIn(withOtherPages(planned, [], 9))).toEqual([
    "Pages 1 to 4: 1,2,3,4",
    "Planned: 5,6",
    "Pages 7 to 9: 7,8,9",
  ]);
});

test("without chapters there are blocks of pages, and none of empty ones", () => {
  // Blocks are cut before empty ones are dropped, so the first left begins at page 9.
  const scanned = texts.map((text, i) => (i < 8 ? "" : text));
  expect(sectionsOfPages(scanned, []).map(({ title }) => title)).toEqual([
    "Pages 9 to 16",
    "Pages 17 to 24",
    "Pages 25 to 30",
  ]);
});
