/*
 * Checks the prefetching of a lesson's spoken lines against a stub voice that records what it is
 * asked for and how many requests overlap.
 */
import { expect, test } from "vitest";
import { lessonVoice } from "#client/learning/lessons/needs.ts";
import { readLesson } from "#client/records/lessons/lesson.ts";
import { provide } from "#libs/shared/service.ts";
import { prefetchLessonMedia } from "./lesson_media.ts";

test("the first words of a lesson are fetched in order, two at a time and once, also when some fail", async () => {
  const begun: string[] = [];
  let atOnce = 0;
  let most = 0;
  provide(lessonVoice, {
    async prepare(text) {
      begun.push(text);
      most = Math.max(most, ++atOnce);
      // Gives up the thread while the request still counts as running. Without this wait each call
      // would end before the next began, and `most` would stay at 1.
      await new Promise((resolve) => setTimeout(resolve));
      atOnce--;
      if (text === "One.") throw new Error("no voice");
    },
  });
  const slides = ["One.", "Two.", "Three.", "Two.", "Four."].map((markdown, i) => ({
    ...{ kind: "intro", blockId: `${i}`, section: 0, title: markdown, markdown },
  }));
  const { lesson } = readLesson({ generationId: "g", slides })!;
  await prefetchLessonMedia({ lesson, pageImages: {} });
  // The second call must add nothing, not even "One.", which failed: a line counts as asked before
  // its result is known.
  await prefetchLessonMedia({ lesson, pageImages: {} });
  expect(begun).toEqual(["One.", "Two.", "Three.", "Four."]);
  expect(most).toBe(2);
});
