/*
 * Tests the parts of making a study plan that need neither a model nor storage: cutting a source
 * into runs, cutting an outline into sections, and reading the replies of models. Inputs are built
 * so that positions and counts can be worked out by hand. Replies are deliberately untidy, with
 * repeated, misplaced or senseless entries, as the readers have to get along with them.
 */
import { expect, test } from "vitest";
import type { LearnPdfChapter } from "#client/records/learning_source.ts";
import { getLearnPdfTextLayerVerdict } from "../source_text/text_layer.ts";
import { readBookmarkEntries, readContentsEntries, windowAround } from "./chapters.ts";
import { cutIntoSections } from "./cut_sections.ts";
import { sampleOfPages } from "./describe_contents.ts";
import { readKeyTopics } from "./key_topics.ts";
import { SourceWords } from "./source_words.ts";
import { nextPart, splitOutlineBulletsByImportance, WORDS_OF_A_RUN } from "./study_plan.ts";

/**
 * Makes a source with the given number of words on each page. The "PAGE" lines do not count as
 * words: 4, 0, 5 and 12 make 21.
 */
const pages = (...wordsOfPages: number[]) =>
  wordsOfPages.map((count, index) => `PAGE ${index + 1}:\n\n${"word ".repeat(count)}`.trim()).join("\n\n");

test("a text is cut behind a page, and within one only when that page is too long", () => {
  const words = new SourceWords(pages(4, 0, 5, 12));
  // The pages end at words 4, 4, 9 and 21. Nine words from the start reach the end of page 3,
  // while eight fall back to word 4. From word 9 the next page has 12 words, more than the five
  // allowed, so it is cut at 14.
  expect([words.count, words.endOfPiece(0, 9), words.endOfPiece(0, 8), words.endOfPiece(9, 5)]).toEqual([21, 9, 4, 14]);
  // The empty second page leaves no heading behind.
  expect(words.textBetween(2, 6)).toBe("PAGE 1:\n\nword word\n\nPAGE 3:\n\nword word");
  // An empty page starts where the next one does, and a page beyond the last starts at the end of
  // the text.
  expect([words.pagesBetween(4, 10), words.startOfPage(2), words.startOfPage(9)]).toEqual([[3, 4], 4, 21]);
  // Text without spaces must not pass for a single word.
  expect(new SourceWords("細胞は膜を持つ").count).toBe(4);
});

test("each run goes on where the last one ended: chapter by chapter, or so many words", () => {
  const words = new SourceWords(pages(...Array.from({ length: 30 }, () => 900)));
  const first = nextPart(words, [], undefined)!;
  // Eleven whole pages of 900 words. The limit of a run is greater, but the run ends with a page.
  expect([first.from, first.to]).toEqual([0, 9900]);
  expect(nextPart(words, [], { consumedWordCount: first.to })).toEqual({ from: 9900, to: 9900 + 9900 });
  expect(nextPart(words, [], { consumedWordCount: words.count })).toBeUndefined();
  expect(WORDS_OF_A_RUN).toBeGreaterThan(first.to);

  const chapter = (chapterIndex: number, start: number, end: number, more = {}): LearnPdfChapter => ({
    ...{ chapterIndex, title: `${chapterIndex}`, startWordOffset: start, endWordOffset: end, ...more },
  });
  const chapters = [
    chapter(0, 900, 9000),
    chapter(1, 9000, 18_000, { dontWantToLearn: true }),
    chapter(2, 18_000, 27_000),
  ];
  // The words before the first chapter are passed over.
  expect(nextPart(words, chapters, undefined)).toMatchObject({ from: 900, to: 9000 });
  // Chapter 0 is read to its end and chapter 1 is not wanted, so chapter 2 follows.
  expect(nextPart(words, chapters, { chapterProgress: { 0: 9000 } })).toMatchObject({ from: 18_000, to: 27_000 });
  expect(nextPart(words, chapters, { chapterProgress: { 0: 9000, 2: 27_000 } })).toBeUndefined();
  // A chapter asked for by its index comes first, although chapter 0 is still unread.
  expect(nextPart(words, chapters, undefined, 2)).toMatchObject({ from: 18_000, to: 27_000 });
});

test("sections are whole headings, with their pages, and numbers that go on", () => {
  const heading = (title: string, bullets: number, page: number) =>
    [`# ${title}`, `- PAGES ${page}`, ...Array.from({ length: bullets }, (_, i) => `- ${title} ${i}`)].join("\n");
  const outline = [
    "- Before all",
    heading("5-HT", 10, 1),
    heading("Left out", 2, 2),
    heading("C", 14, 3),
    heading("D", 20, 4),
  ].join("\n");
  // Bullets are numbered through the outline without the lines for pages: 1 stands before all, 2
  // to 11 below "5-HT", and 12 and 13 are all that "Left out" has.
  const isKept = (number: number) => number !== 12 && number !== 13;
  const keptBullets = new Set(Array.from({ length: 47 }, (_, i) => i + 1).filter(isKept));
  const sections = cutIntoSections(
    { outline, title: "Brain", keptBullets, firstH1Number: 7, startWord: 120 },
    1,
    "run",
  );
  // A heading without kept bullets vanishes and uses up no number, so C is 9. The first three
  // headings have 1 + 10 + 14 = 25 bullets, which fills a section, and D opens the next. "5-HT"
  // must keep its digit, which is no numbering.
  expect(
    sections.map(({ sectionId, title, includedH1Sections, pageNumbers }) => [
      sectionId,
      title,
      includedH1Sections,
      pageNumbers,
    ]),
  ).toEqual([
    ["120-run-1", "Brain, 5-HT, C", [7, 8, 9], [1, 3]],
    ["120-run-2", "D", [10], [4]],
  ]);
  expect(sections[1]!.outlineTextWithPages.slice(0, 2)).toEqual(["# D", "- PAGES 4"]);
});

test("a model that begins with the second level makes sections all the same", () => {
  // With no heading of the first level, every heading loses one sign, so B stays below A.
  const outline = "## A\n- one\n### B\n- two\n## C\n- three";
  const [section] = cutIntoSections(
    { outline, title: "T", keptBullets: new Set([1, 2, 3]), firstH1Number: 1, startWord: 0 },
    1,
  );
  expect(section!.outlineText).toEqual(["# A", "- one", "## B", "- two", "# C", "- three"]);
});

test("of typed notes, a section knows from which lines it was written, and no longer names them", () => {
  // Two numberings meet here: the brackets cite lines of the notes, while `keptBullets` counts the
  // bullets of the outline, where "It is wet" is the third.
  const outline = ["# Ice [1]", "- It floats [2]", "- It is cold [3, 4]", "# Rain", "- It is wet - BULLETS 5"].join(
    "\n",
  );
  const zibIdsByBulletNumber = new Map([1, 2, 3, 4, 5].map((number) => [number, [`zib${number}`]]));
  const cut = { outline, title: "Weather", firstH1Number: 1, startWord: 0, zibIdsByBulletNumber };
  const [section, ...others] = cutIntoSections({ ...cut, keptBullets: new Set([1, 3]) }, 1);
  expect(others).toEqual([]);
  expect(section!.outlineText).toEqual(["# Ice", "- It floats", "# Rain", "- It is wet"]);
  expect(section!.sourceZibIds).toEqual(["zib1", "zib2", "zib5"]);
});

test("a bullet has the greater of two importances", () => {
  // Number 3 is both high and medium and stays high, 2 is both medium and low and stays medium.
  // What is no number is dropped, and low ones are not kept.
  const split = splitOutlineBulletsByImportance({ high: [3, 1, "3"], medium: [3, 2], low: [2, 5, "x"] });
  expect(split).toEqual({
    keepBulletNumbers: [1, 2, 3],
    highBulletNumbers: [1, 3],
    mediumBulletNumbers: [2],
    lowBulletNumbers: [5],
  });
});

test("chapters: pages never go back, and what has no sense is left out", () => {
  const entry = (title: unknown, page: unknown) => ({ title, startPage: page, printedStartPage: page });
  const entries = [entry(" A ", 3), entry("A", 3), entry("B", 2), entry("C", 5), entry("", 6), entry("D", 2.5)];
  const output = JSON.stringify({ entries });
  // The second A is a repetition, B goes back to page 2, one entry has no title, and 2.5 is no
  // page.
  expect(readBookmarkEntries(output).map(({ title, startPage }) => [title, startPage])).toEqual([
    ["A", 3],
    ["C", 5],
  ]);
  // Here an entry with a title stays even when its page makes no sense, and only the page is left
  // out. The repeated A stays too.
  expect(readContentsEntries(output).map(({ printedStartPage }) => printedStartPage)).toEqual([
    3,
    3,
    undefined,
    5,
    undefined,
  ]);
  // A reply that is no JSON gives an empty list and does not throw.
  expect(readBookmarkEntries("no idea")).toEqual([]);
});

// The part begins 2000 signs before the table, but not before the text does. The second case is
// cut at the most allowed, the third at the end of the text.
test.each([
  [100_000, 103_000, 98_000, 20_000],
  [1000, 61_000, 0, 40_000],
  [199_000, 199_500, 197_000, 3000],
])("the part of a text around its table of contents, from %i to %i", (start, end, from, length) => {
  // Every ten signs spell their own offset, so a part occurs just once and `indexOf` tells where
  // it was taken from.
  const text = Array.from({ length: 20_000 }, (_, i) => String(i * 10).padStart(10, ".")).join("");
  const part = windowAround(text, { start, end }, { most: 40_000, mostWithout: 40_000 });
  expect([text.indexOf(part), part.length]).toEqual([from, length]);
});

test("key topics are read from what a model makes of a list", () => {
  const output =
    "1. Osmosis — Water moves\n- osmosis: again\nDiffusion: Things spread\nnothing\n* Self-assembly - It builds itself\n**Redox reaction** - Electrons move\n- **Ions:** They have a charge";
  // Five of seven lines remain: "nothing" has no definition, and the second osmosis differs only
  // in case.
  expect(readKeyTopics(output).map(({ term, definition }) => `${term}|${definition}`)).toEqual([
    "Osmosis|Water moves",
    "Diffusion|Things spread",
    "Self-assembly|It builds itself",
    "Redox reaction|Electrons move",
    "Ions|They have a charge",
  ]);
});

// Signs from the private use area are no proof of unreadable text: as bullets before real words
// they are fine, but not when the words consist of them. U+FFFD stands where a character could not
// be decoded.
test.each([
  ["The cell has a membrane. $x^2 \\le 4$", "CONTENT"],
  ["細胞は膜を持つ。 Клетка имеет мембрану.", "CONTENT"],
  ["\uF0B7 Cells\n\uF0B7 Membranes\n\uF0B7 Ions", "CONTENT"],
  ["\uE001\uE002\uE003 \uE004\uE005 \uE006\uE007\uE008", "UNREADABLE"],
  ["T\uFFFDe c\uFFFDll h\uFFFDs \uFFFD m\uFFFDmbr\uFFFDne", "UNREADABLE"],
])("whether a PDF's text can be read: %s", (text, verdict) => {
  expect(getLearnPdfTextLayerVerdict(text)).toBe(verdict);
});

// Ten pages share 40,000 letters less 18 for the separators, which makes 3998 each. Of 1000 pages
// 392 are taken, with 100 letters each.
test.each([
  [10, 10, 3998],
  [1000, 392, 100],
])("%s pages are described by the beginnings of %s", (pageCount, taken, letters) => {
  const texts = Array.from({ length: pageCount }, (_, n) => `${n} `.padEnd(5000, "x"));
  const pieces = sampleOfPages(texts).split("\n\n");
  // The set leaves one length only if all pieces are equally long.
  expect([pieces.length, ...new Set(pieces.map(({ length }) => length))]).toEqual([taken, letters]);
  // Each text begins with its own index, which shows that the first and the last page were taken.
  expect([pieces[0], pieces.at(-1)].map((piece) => Number.parseInt(piece!, 10))).toEqual([0, pageCount - 1]);
});
