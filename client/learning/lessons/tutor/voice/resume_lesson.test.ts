/*
 * Runs whole utterances through asksToContinue: some only ask to go on, others merely agree or
 * contain such words in a longer sentence.
 */
import { expect, test } from "vitest";
import { asksToContinue } from "./resume_lesson.ts";

test.each([
  ["Keep going!", true],
  ["Sure, thanks, carry on", true],
  ["could you pick the lesson back up?", true],
  ["Let’s continue where we left off now", true],
  ["OK, continue to the questions", true],
  ["resume my video", true],
  ["continue reading chapter two", false],
  ["can we go on a trip", false],
  ["yes", false],
])("%s", (utterance, isMeant) => {
  expect(asksToContinue(utterance)).toBe(isMeant);
});
