/*
 * Checks which cards `knowledgeCardsOf` gives for the "repeat-back" slide of a sample lesson, and
 * with which status. Both tests share the slides picked below and pass in changed copies of the
 * progress or the lesson, so neither alters what the other sees.
 */
import { expect, test } from "vitest";
import { readLesson } from "#client/records/lessons/lesson.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { lessonWithCards } from "#client/records/lessons/test_lesson.ts";
import { knowledgeCardsOf } from "./kept_clusters.ts";

const { lesson } = readLesson(lessonWithCards)!;
const nucleus = lesson.slides[1];
const ownWords = lesson.slides.find(({ kind }) => kind === "repeat-back")!;

// With no change the lesson's own choice holds. A skipped slide, or a stored `false` for its idea,
// each filters the cluster out, though the written cards stay in the lesson.
test.each([
  [{}, ["The nucleus"]],
  [{ skippedSlideIds: [getLessonSlideKey(nucleus)] }, []],
  [{ makeCardsByIdeaId: { [nucleus.inlineCardData!.idea!.id!]: false } }, []],
])("With %j the explained part becomes the cards %j", (changes, titles) => {
  const found = knowledgeCardsOf(ownWords, lesson, { ...noLessonProgress, ...changes });
  expect(found?.clusters.map(({ title }) => title)).toEqual(titles);
});

test("Cards that somebody has asked for again count before those that failed", () => {
  const failed = { status: "failed", errorMessage: "No credits", clusters: [] };
  const { b5 } = lesson.knowledgeCardsByKey;
  const statusOf = (changes: object) => knowledgeCardsOf(ownWords, { ...lesson, ...changes }, noLessonProgress)?.status;
  expect(statusOf({ knowledgeCardsByKey: { b5: failed } })).toBe("failed");
  expect(statusOf({ knowledgeCardsByKey: { b5: failed }, requestedKnowledgeCardsByKey: { b5 } })).toBe("done");
  // No cards written for the block gives undefined, unlike the empty lists above, where cards
  // exist but none is wanted.
  expect(statusOf({ knowledgeCardsByKey: {} })).toBeUndefined();
});
