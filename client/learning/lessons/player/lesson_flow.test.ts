/*
 * Checks the pure functions that decide which slides a lesson shows, where the student goes on and
 * which figures are wanted. The fixtures build a slide from a kind and a block id, which doubles
 * as its title, so that expectations can name slides by their blocks. Several tests share the six
 * slides in `slides` and rely on their positions; others build short lists of their own. Progress
 * starts from `noLessonProgress` and gets its keys from the same helpers that the tested functions
 * use.
 */
import { describe, expect, test } from "vitest";
import type { LessonSlide, LessonSlideKind } from "#client/records/lessons/lesson.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { getCompletionKey, getLessonSlideKey, getPracticeSlideKey } from "#client/records/lessons/slide_keys.ts";
import {
  findLessonResumePoint,
  getInlineCardFigureWindow,
  getLessonSlideVisualStatus,
  insertPdfCoverageSlides,
  makeAddedSlide,
  nextIndex,
  withAddedSlides,
  withSkipped,
} from "./lesson_flow.ts";

/**
 * `more` is spread last, so it can replace the empty markdown as well as add a field.
 */
const slide = (kind: LessonSlideKind, blockId: string, more: Partial<LessonSlide> = {}): LessonSlide => ({
  kind,
  blockId,
  title: blockId,
  markdown: "",
  ...more,
});
const check = (blockId: string) =>
  slide("check", blockId, {
    check: { type: "application_response", question: blockId, referenceAnswer: "", explanation: undefined },
  });

/**
 * The expected numbers below are positions in this list. The exercises stand at 1, 3 and 4; the
 * text at 2 and the end at 5 ask for nothing.
 */
const slides = [
  slide("intro", "start"),
  slide("inline-card", "a"),
  slide("background-knowledge", "text"),
  check("b"),
  slide("inline-card", "c"),
  slide("lesson-complete", "end"),
];
/**
 * The keys follow the order of `slides`, not that of the arguments.
 */
const doneOf = (...blockIds: string[]) => ({
  ...noLessonProgress,
  completedSlideKeys: slides.filter(({ blockId }) => blockIds.includes(blockId!)).map(getCompletionKey),
});

describe("where a lesson goes on", () => {
  // With only "a" done the lesson resumes at 2, though the open exercise is at 3: the text between
  // them leads up to it. With only "b" done, "a" is met first and ends the search. With all done
  // there is no open exercise, so "Next" on the intro leads to 1 and not to the end at 5.
  test.each([
    ["nothing is done", [], { resumeIndex: 1, unfinishedIndex: 1 }, 1],
    ["the first exercise is done", ["a"], { resumeIndex: 2, unfinishedIndex: 3 }, 2],
    ["two are done", ["a", "b"], { resumeIndex: 4, unfinishedIndex: 4 }, 4],
    ["a later one is done", ["b"], { resumeIndex: 1, unfinishedIndex: 1 }, 1],
    ["all are done", ["a", "b", "c"], { resumeIndex: 5 }, 1],
  ])("when %s", (_, done, point, afterIntro) => {
    expect(findLessonResumePoint(slides, doneOf(...done), 1)).toEqual(point);
    expect(nextIndex(slides, doneOf(...done), 0)).toBe(afterIntro);
  });

  test("a skipped exercise counts as done, and one that was asked for is in nobody's way", () => {
    const refresher = slide("inline-card", "again", { backgroundRefresher: { termId: "t" } });
    const withRefresher = [slides[0], slides[1], refresher, slides[4]];
    const progress = { ...noLessonProgress, skippedSlideIds: [getLessonSlideKey(slides[1])] };
    // The skipped slide at 1 moves the resume point to 2. The refresher there is passed over,
    // which moves it on to 3, the first slide that is still open.
    expect(findLessonResumePoint(withRefresher, progress, 1)).toEqual({ resumeIndex: 3, unfinishedIndex: 3 });
  });
});

describe("skipping", () => {
  // The second point belongs to no block, so it stays whatever is skipped.
  const points = [
    { text: "A", blockId: "a" },
    { text: "all", blockId: undefined },
  ];
  const lesson = {
    slides: [
      slide("inline-card", "a"),
      slide("inline-card", "other"),
      slide("repeat-back", "own-words", { repeatBackData: { points } }),
      slide("inline-card-review", "review"),
      slide("lesson-complete", "end"),
    ],
  };
  // Everything counts as done, so that whatever a skip opens again shows up as a missing key.
  const all = { ...noLessonProgress, completedSlideKeys: lesson.slides.map(getCompletionKey) };
  const key = (index: number) => getLessonSlideKey(lesson.slides[index]);

  test("what was to be said of it opens that exercise and the reviews again", () => {
    const after = withSkipped(lesson, all, key(0), true);
    expect(after.skippedSlideIds).toEqual([key(0)]);
    // Skipping "a" takes the point "A" away and leaves one of two. The changed points open
    // "own-words" at 2, and that opens the review at 3. The key of "a" itself stays.
    expect(all.completedSlideKeys.filter((done) => !after.completedSlideKeys.includes(done))).toEqual(
      [key(2), key(3)].map(getPracticeSlideKey),
    );
    expect(withSkipped(lesson, after, key(0), false).skippedSlideIds).toEqual([]);
  });

  test("a slide of which nothing is to be said changes nothing else", () => {
    expect(withSkipped(lesson, all, key(1), true).completedSlideKeys).toEqual(all.completedSlideKeys);
  });

  test("the end can't be skipped, nor what isn't there", () => {
    // Taking back goes through the same lookup, so an unknown key throws there too.
    expect(() => withSkipped(lesson, all, key(4), true)).toThrow("This page cannot be skipped.");
    expect(() => withSkipped(lesson, all, "nothing", false)).toThrow("This page cannot be skipped.");
  });
});

test("Each section's pages are shown behind its last slide", () => {
  // Section 0 comes back after section 1. Its recap therefore has to wait until behind "2", while
  // that of section 1 follows "1" directly. No slide teaches section 7, so it gets none.
  const [a, b, c] = [0, 1, 0].map((section, i) => slide("inline-card", String(i), { section }));
  const shown = insertPdfCoverageSlides([slides[0], a, b, c, slides[5]], [0, 1, 7]);
  expect(shown.map(({ blockId }) => blockId)).toEqual([
    "start",
    "0",
    "1",
    "pdf-coverage:1",
    "2",
    "pdf-coverage:0",
    "end",
  ]);
});

// The order of the checks matters: a question is ready although it is pending, and a text that may
// be read already is ready although its figure is missing.
test.each<[string, Partial<LessonSlide>, object, string]>([
  ["a question", { kind: "check", isPending: true }, {}, "ready"],
  ["an announced slide", { isPending: true }, {}, "writing"],
  ["a growing text", { isStreaming: true, markdown: "a" }, {}, "writing"],
  [
    "a growing text that may be read already",
    { isStreaming: true, markdown: "a" },
    { showTextBeforeDiagrams: true },
    "ready",
  ],
  ["a figure being drawn", { svgPending: true }, {}, "drawing"],
  ["a figure nobody has begun", {}, {}, "picture"],
  ["the same after the run's end", { svgPending: true }, { mainVisualsSettled: true }, "ready"],
  ["a figure that is there", { svg: "<svg/>" }, {}, "ready"],
  ["a time line", { inlineCardData: { idea: { id: "i", kind: "timeline" } } }, {}, "ready"],
])("What %s waits for", (_, given, options, status) => {
  // The empty object means that no figure was asked for, which counts as "picture".
  expect(getLessonSlideVisualStatus({ ...slide("inline-card", "a"), ...given }, {}, options)).toBe(status);
});

describe("a slide that the tutor adds", () => {
  const recap = slide("pdf-coverage", "recap");
  // The recap is at 5 and the end at 6. Asked for on either, a new slide goes behind "c" at 4, so
  // it stands at 5.
  const shown = [...slides.slice(0, -1), recap, slides.at(-1)!];
  test.each([
    ["where the student is", 1, 2],
    ["on a recap of the pages", 5, 5],
    ["at the end", 6, 5],
  ])("stands behind what was taught: asked for %s", (_, place, index) => {
    const content = { title: "New", markdown: "More", madeAt: 1 };
    const first = makeAddedSlide(shown, place, { id: "first", ...content });
    expect(first.index).toBe(index);
    const withFirst = withAddedSlides(slides, [first.added]);
    const second = makeAddedSlide(withFirst, index, { id: "second", ...content });
    // Asked for one place earlier, this one shares its anchor with the first and precedes it
    // because it is newer. The second hangs on the first itself and so stays right behind it.
    const later = makeAddedSlide(withFirst, index - 1, { id: "later", ...content, madeAt: 2 });
    const all = withAddedSlides(
      slides,
      [first, second, later].map(({ added }) => added),
    );
    expect(all.slice(index, index + 3).map(({ blockId }) => blockId)).toEqual(["later", "first", "second"]);
    expect(getLessonSlideKey(all[index + 1])).toBe(first.key);
  });
});

test("A figure is wanted for the page on screen and the next two that have one, as long as one is missing", () => {
  const drawn = slide("inline-card", "drawn", { svg: "<svg/>" });
  const pages = [drawn, check("b"), slide("inline-card", "a"), drawn, slide("inline-card", "far")];
  expect(getInlineCardFigureWindow(pages, 0, {})).toEqual({ slideIds: ["drawn", "a", "drawn"], isMissing: true });
  // A finished request without a drawing drops "a" from the window, so "far" moves up as the
  // second one ahead and is the one still missing.
  expect(getInlineCardFigureWindow(pages, 0, { a: { status: "done" } })).toEqual({
    slideIds: ["drawn", "drawn", "far"],
    isMissing: true,
  });
  expect(getInlineCardFigureWindow(pages.slice(0, 2), 0, {}).isMissing).toBe(false);
});
