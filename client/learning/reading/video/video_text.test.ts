/*
 * Checks how an outline becomes sections, how sections become ranges between pauses, and which
 * pause a playing position reaches. The first two share one small video of 12 cues and 4
 * sentences.
 */
import { expect, test } from "vitest";
import { makeCues, readNumberedSentences } from "./sentences.ts";
import { computeAllSectionRanges, findReachedTrigger, pauseControls, readVideoOutline } from "./video_sections.ts";

/** Three cues to a sentence, each of 20 seconds: whoever mixes up both countings pauses at a third of the time. */
const cues = makeCues(Array.from({ length: 12 }, (_, i) => ({ start: 20 * i, end: 20 * i + 5, text: `cue ${i}` })));
/**
 * The number before a sentence is its last cue, counted from 1: cues 1 to 3 make sentence 0, cues
 * 4 to 6 sentence 1.
 */
const numbered =
  "[3] Cells have a membrane.\n[6] It lets water through.\n[9] The nucleus holds the DNA.\n[12] It has pores.";
const text = { cues, sentences: readNumberedSentences(numbered, cues.length) };
const sections = readVideoOutline(
  "# Membrane\n- Lets water through [3, 6]\n- Keeps salt out [6]\n# Nucleus [9]\n- The nucleus holds it [90]",
  text,
);

// `[3, 6]` cites sentences 0 and 1, and the first counts. There is no cue 90, so that bullet is
// placed by its words, at sentence 2.
test("sections name sentences, though the outline cites cues", () => {
  expect(sections).toMatchObject([
    {
      ...{ title: "Membrane", smallestSentenceNumberInSection: 0, biggestSentenceNumberInSection: 1 },
      bullets: [
        { text: "Lets water through", sentence: 0 },
        { text: "Keeps salt out", sentence: 1 },
      ],
    },
    {
      ...{ title: "Nucleus", smallestSentenceNumberInSection: 2, biggestSentenceNumberInSection: 3 },
      bullets: [{ text: "The nucleus holds it", sentence: 2 }],
    },
  ]);
});

// Two bullets make 4 cards, and the first section ends after more than 60 seconds: enough for
// "frequently", too few cards for 8. The second section closes a range merely because it is the
// last.
test.each([
  ["frequently", [1, 1]],
  ["occasionally", [2]],
  ["never", [2]],
] as const)("the video pauses %s", (frequency, sizes) => {
  const ranges = computeAllSectionRanges(sections, text, pauseControls[frequency]);
  expect(ranges.map((range) => range.sections.length)).toEqual(sizes);
});

test("a jump to shortly before a pause plays on, and the next pause comes", () => {
  const triggers = [60, 120].map((timestamp) => ({ timestamp, action() {} }));
  // From 58, the pause at 60 is 2 seconds away, within the buffer of 3, and the one at 120 is 62
  // away. A start from 0 brings the first pause back.
  const played = { duration: 200, lastFired: -1, lastSeekedTo: 58 };
  expect(findReachedTrigger(triggers, { ...played, seconds: 61 })).toBe(-1);
  expect(findReachedTrigger(triggers, { ...played, seconds: 120 })).toBe(1);
  expect(findReachedTrigger(triggers, { ...played, lastSeekedTo: 0, seconds: 61 })).toBe(0);
});
