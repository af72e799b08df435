/*
 * Pins down what a section recommends next, when its topics ask to be repeated, how many sections
 * the rest of a source is expected to bring, and how card scores become mastery of topics. The
 * cases share small builders that make a section from one outline and set the same fields on all
 * its topics.
 */
import { expect, test } from "vitest";
import type { LearnPdfSection, TopicProgressNode } from "#client/records/learning_source.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { changeTopics, listTopics, topicTreeOf } from "../state/topic_tree.ts";
import { withCardMastery } from "./card_mastery.ts";
import { countSectionsLeft, estimateMoreSections, progressOfSection, type QuizOfSection } from "./section_progress.ts";

const { AGAIN, GOOD } = RepetitionScore;
/**
 * Two topics: A owns bullet 1, B owns bullets 2 and 3. The expected counts and the bullet numbers
 * of the cards below rest on this.
 */
const outlineText = ["# A", "- one", "# B", "- two", "- three"];
/**
 * Reading is done by default, so cases start behind it unless they replace `progress`.
 */
const section = (more: Partial<LearnPdfSection> = {}) =>
  ({ sectionId: "s", outlineText, progress: { didOpenRead: true }, ...more }) as LearnPdfSection;
const topics = (fields: Partial<TopicProgressNode>) => ({
  topicProgressTree: changeTopics(topicTreeOf({ outlineText }), (topic) => ({ ...topic, ...fields })),
});
/**
 * Out of 10 questions, 4 make a quiz that is begun, while 10 make one that no longer holds the
 * section back.
 */
const quiz = (finishedQuestions: number): QuizOfSection => ({
  practiceExamId: "q",
  finishedQuestions,
  totalQuestions: 10,
});

test.each([
  ["reading comes first", section({ progress: {} as never }), {}, "read"],
  ["then the cards", section(), {}, "flashcards"],
  [
    "cards that are due again come back",
    section(topics({ flashcard_mastery: "got_right" })),
    { dueCount: 2 },
    "flashcards",
  ],
  ["then the quiz", section(topics({ flashcard_mastery: "got_right" })), {}, "quiz"],
  ["without flashcards the quiz follows at once", section(), { hasFlashcardFeatures: false }, "quiz"],
  [
    "a half-done quiz goes on although all is mastered",
    section(topics({ flashcard_mastery: "got_right", quiz_mastery: "got_right" })),
    { quiz: quiz(4) },
    "quiz",
  ],
  [
    "nothing is left",
    section(topics({ flashcard_mastery: "got_right", quiz_mastery: "got_right" })),
    { quiz: quiz(10) },
    undefined,
  ],
  ["a section without wanted topics asks for nothing", section(topics({ skipped: true })), {}, undefined],
])("what comes next in a section: %s", (_, given, facts, expected) => {
  expect(progressOfSection(given, { hasFlashcardFeatures: true, ...facts }).recommended).toBe(expected);
});

test("topics that went wrong ask for attention until all of them were read", () => {
  const toRepeat = (fields: Partial<TopicProgressNode>) =>
    progressOfSection(section(topics(fields)), { hasFlashcardFeatures: true }).topicsToRepeat.length;
  // Both topics are wrong, hence 2. The list empties only when every wrong topic was read.
  expect([toRepeat({ quiz_mastery: "got_wrong" }), toRepeat({ quiz_mastery: "got_wrong", didRead: true })]).toEqual([
    2, 0,
  ]);
});

// First row: 4 sections from 10,000 words make 8 from the 20,000 left. In the last row the front
// matter uses up all analysed words, so the rate falls back to 4 in 15,000, and 5.33 is rounded up
// to 6.
test.each([
  [30_000, 10_000, 4, 0, 8],
  [30_000, 30_000, 4, 0, 0],
  [30_000, 10_000, 0, 0, 0],
  [30_000, 10_000, 4, 10_000, 6],
])(
  "how many sections the rest will bring: %i words, %i of them analysed",
  (total, consumed, sections, front, expected) => {
    const words = { totalWordCount: total, consumedWordCount: consumed, existingSectionCount: sections };
    expect(estimateMoreSections({ ...words, frontMatterWordCount: front })).toBe(expected);
  },
);

test("a chapter that nobody wants to learn is no rest of the plan", () => {
  const chapter = (chapterIndex: number, more = {}) => ({
    ...{ chapterIndex, title: `${chapterIndex}`, startWordOffset: 10_000 * chapterIndex },
    ...{ endWordOffset: 10_000 * (chapterIndex + 1), ...more },
  });
  // Chapter 0 is worked through to its end at word 10,000, so it adds nothing to the rest.
  const worked = { totalWordCount: 30_000, consumedWordCount: 10_000, chapterProgress: { 0: 10_000 } };
  const restWith = (...chapters: ReturnType<typeof chapter>[]) => countSectionsLeft({ ...worked, chapters }, 4);
  const leftOut = { dontWantToLearn: true };
  expect(restWith()).toBe(8);
  // Only the 10,000 words of chapter 2 are left, at 4 sections for each 10,000.
  expect(restWith(chapter(0), chapter(1, leftOut), chapter(2))).toBe(4);
  expect(restWith(chapter(0), chapter(1, leftOut), chapter(2, leftOut))).toBe(0);
});

test("cards tell of the topic whose bullets they were made of, and the rest goes with all of them", () => {
  const masteryAfter = (...cards: [bullet: number, lastScore?: number][]) => {
    const tree = withCardMastery(
      { outlineText },
      cards.map(([number, lastScore]) => ({ bulletNumbers: [number], lastScore })),
    );
    return tree && listTopics(tree).map(({ topic }) => topic.flashcard_mastery);
  };
  // The card for bullet 3 has no score yet, and B is still wrong because of bullet 2.
  expect(masteryAfter([1, GOOD], [2, AGAIN], [3])).toEqual(["got_right", "got_wrong"]);
  // No card was made of A, so it takes the result that all the cards share.
  expect(masteryAfter([2, GOOD], [3, GOOD])).toEqual(["got_right", "got_right"]);
  // Without a single score there is no tree to return.
  expect(masteryAfter([1], [2])).toBeUndefined();
});
