/*
 * Checks how pages are grouped for a recap, shared out among the parts of a lesson and matched
 * with the slides that teach their points. Slides are cut down to the few fields the matching
 * reads, and the matching goes by shared words, so the wording of the samples decides each result.
 */
import { expect, test } from "vitest";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import {
  buildGroupsOf,
  coverPage,
  groupCoveragePages,
  isAboutOneOf,
  isTaughtBySkipped,
  pagesOfPart,
  shortPageList,
  slidesAbout,
} from "./coverage.ts";

const items = (...texts: string[]) => texts.map((text) => ({ text, rects: [] }));

// In the results "t" marks a taught run and "b" a build. In the first row 3 and 4 join as untaught
// neighbours of one kind, while 6 stands apart because 5 is taught. In the second a build joins
// its pages and is taught as soon as one of them is.
test.each([
  [[1, 2, 3, 4, 5, 6], [2, 5], "", [], ["1", "2t", "3,4", "5t", "6"]],
  [[3, 4], [4], "", [[3, 4]], ["3,4tb"]],
  [[1, 2], [], "2", [], ["1", "2"]],
])("The pages %j of which %j were taught stand together as they belong", (pages, taught, other, builds, expected) => {
  const runs = groupCoveragePages(
    pages,
    new Set<number>(taught),
    (page) => (other.includes(String(page)) ? "b" : "a"),
    builds,
  );
  expect(runs.map((run) => `${run.pages}${run.taught ? "t" : ""}${run.build ? "b" : ""}`)).toEqual(expected);
});

// Page 1 comes before anything taught and falls to the part that begins first. Pages 7 and 8 go to
// the second part although 6 belongs to the first: only the first page of each part counts, here 2
// and 4. Page 9 is shown though the list of pages lacks it.
test("Each page of a lesson stands in the recap of one part, also when none has taught it", () => {
  const taught = new Map([
    [0, new Set([2, 6])],
    [1, new Set([4, 9])],
  ]);
  const pages = [1, 2, 3, 4, 5, 6, 7, 8];
  expect([0, 1].map((part) => pagesOfPart(part, pages, taught))).toEqual([
    [1, 2, 3, 6],
    [4, 5, 7, 8, 9],
  ]);
});

test("A point is covered by the slide that has said most of its words", () => {
  const slide = {
    kind: "inline-card",
    blockId: "a",
    title: "The pump",
    markdown: "It moves three sodium ions out of the cell.",
    sourcePageNumbers: [2],
  } as LessonSlide;
  const covered = (page: number) =>
    coverPage(page, items("Pumps move 3 sodium ions", "Sodium ions leave the cell", "Costs one ATP"), [slide]).map(
      ({ slideKeys }) => slideKeys.length,
    );
  expect(covered(2)).toEqual([1, 1, 0]);
  // The same words count for nothing on a page that the slide doesn't name as its source.
  expect(covered(3)).toEqual([0, 0, 0]);
});

// The arrow expects no slide: coverPage wants at least one word to look for, as 0 of 0 would
// otherwise pass the threshold for each slide of the page.
test.each([
  ["細胞核はDNAを保持する", "細胞核にはDNAがある。", "葉は緑色である。", 1],
  ["细胞核含有遗传物质", "遗传物质位于细胞核中。", "叶子是绿色的。", 1],
  ["ATP", "The pump needs ATP for that.", "It moves sodium ions.", 1],
  ["→", "Anything", "Nothing", 0],
])("A line is taught by the slide that says it, in any script and however short: %s", (line, says, other, expected) => {
  const slide = (markdown: string) => ({ kind: "inline-card", title: markdown, markdown, sourcePageNumbers: [1] });
  const slides = [slide(says), slide(other)] as LessonSlide[];
  const [covered] = coverPage(1, items(line), slides);
  expect(covered!.slideKeys).toEqual(expected ? [getLessonSlideKey(slides[0])] : []);
  if (expected) expect([says, other].map((text) => isAboutOneOf(text, [line]))).toEqual([true, false]);
});

test("Of points that were missed the slides are found that teach them, and none for a point of something else", () => {
  const slide = (kind: string, title: string) => ({ kind, title, markdown: "" }) as LessonSlide;
  const slides = [
    slide("intro", "Sodium, potassium, membranes"),
    slide("inline-card", "Membranes"),
    slide("inline-card", "Sodium pumps"),
    slide("check", "Sodium pumps"),
  ];
  // A point that shares no word with a teaching slide has the place -1, which picks no slide.
  expect(slidesAbout(["The pump moves sodium", "Leaves are green"], slides)).toEqual([slides[2]]);
  const isSkipped = (point: string) => isTaughtBySkipped(point, slides, [getLessonSlideKey(slides[2])]);
  // The membrane has a slide of its own that was not skipped, so it doesn't count as left out.
  expect(["The pump moves sodium", "A membrane", "Leaves are green"].map(isSkipped)).toEqual([true, false, false]);
});

test("Pages that say all of the page before them, and more, are one build", () => {
  const pages = [
    { page: 1, items: items("a") },
    { page: 2, items: items("a", "b") },
    { page: 3, items: items("a", "b", "c") },
    { page: 4, items: items("d") },
    { page: 6, items: items("d", "e") },
  ];
  // Page 6 repeats page 4 and adds to it, but page 5 is not there between them, so they are no
  // build. Groups of one page are dropped.
  expect(buildGroupsOf(pages)).toEqual([[1, 2, 3]]);
  expect(shortPageList([7, 3, 6, 5, 5])).toBe("3, 5–7");
});
