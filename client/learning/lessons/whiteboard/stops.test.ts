/*
 * Checks how slides are grouped into stops, when a stop counts as done, and what the tutor says
 * without a script, all on one lesson fixture whose slides are copied where a test needs other
 * content. Two smaller tests cover label matching and the mascot's eyes.
 */
import { expect, test } from "vitest";
import { readLesson } from "#client/records/lessons/lesson.ts";
import { getCompletionKey, getLessonSlideKey, getReadSlideKey } from "#client/records/lessons/slide_keys.ts";
import { lessonWithCards } from "#client/records/lessons/test_lesson.ts";
import { pupilOffset } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { isLabelMentioned } from "./figure_labels.ts";
import { beatsOf, isLessonStopDone, stopsOf } from "./stops.ts";

const { lesson } = readLesson(lessonWithCards)!;
const { slides } = lesson;

test("A question stands on the board of what it asks about", () => {
  // The check at 2 follows the inline card at 1 and joins its stop; the other slides each begin
  // one.
  expect(stopsOf(slides).map(({ memberIndexes }) => memberIndexes)).toEqual([[0], [1, 2], [3], [4], [5]]);
});

test("A stop is done when all that it asks is answered or skipped", () => {
  // The gap passes over the stop of slide 3, so `review` is that of slide 4.
  const [intro, nucleus, , review] = stopsOf(slides);
  const done = (keys: string[], skipped: string[] = []) =>
    [intro, nucleus, review].map((stop) => isLessonStopDone(stop, slides, new Set(keys), new Set(skipped)));
  expect(done([])).toEqual([false, false, false]);
  // The first stop needs only its read key. The second has two questions, and one answer is not
  // enough.
  expect(done([getReadSlideKey(getLessonSlideKey(slides[0])), getCompletionKey(slides[1])])).toEqual([
    true,
    false,
    false,
  ]);
  expect(done([getCompletionKey(slides[1]), getCompletionKey(slides[2]), getCompletionKey(slides[4])])).toEqual([
    false,
    true,
    true,
  ]);
  // Skipping slide 1, the drawn one, settles its whole stop, though the check at 2 is neither
  // answered nor skipped.
  expect(done([], [getLessonSlideKey(slides[1]), getLessonSlideKey(slides[4])])).toEqual([false, true, true]);
});

test("The tutor reads a slide for which nobody has written its words", () => {
  const slide = {
    ...slides[0],
    markdown: "# A cell\n- is **small**, $x_1$ < 2 * 3*4 and > 1, and [alive](https://a.example)",
  };
  // The heading has no end mark and a list follows, so it gains a full stop. The signs in the
  // formula and in "3*4" survive, and "< 2" is no tag because no letter follows the bracket.
  expect(beatsOf(lesson, slide, true)[0].say).toBe("A cell. is small, $x_1$ < 2 * 3*4 and > 1, and alive");
  const empty = { ...slide, markdown: "" };
  expect(beatsOf(lesson, empty, true)).toEqual([]);
  // With the markdown empty, only the summary of the worked example can supply words.
  const saidOf = (writtenOnServer: boolean, isFinished: boolean) =>
    beatsOf(
      lesson,
      { ...empty, inlineCardData: { workedExampleVideo: { summary: "Half of 8 is 4.", writtenOnServer } } },
      isFinished,
    ).map(({ say }) => say);
  // While the lesson still runs, a video written on the server may yet come, so its summary is
  // held back.
  expect(saidOf(true, false)).toEqual([]);
  expect([saidOf(false, false), saidOf(true, true)]).toEqual([["Half of 8 is 4."], ["Half of 8 is 4."]]);
});

test.each([
  ["contract", "A contraction begins", true],
  ["Sodium ions", "The ion of sodium leaves", true],
  ["Stage 2", "In the second stage", false],
  ["Stage 2", "Stage 2 follows", true],
  ["cat", "A car stops", false],
  ["a b", "a b", false],
])("The label %s in “%s”: %s", (label, sentence, isThere) => {
  expect(isLabelMentioned(label, sentence)).toBe(isThere);
});

test("The eyes look at the pointer", () => {
  // The middle of the box is (10, 5): a pointer at (22, 5) is level with it, hence y is 0.
  expect(pupilOffset({ left: 0, top: 0, width: 20, height: 10 }, 22, 5)).toEqual({ x: 0.4, y: 0 });
  expect(pupilOffset({ left: 0, top: 0, width: 20, height: 10 }, 10, 500).y).toBe(1);
});
