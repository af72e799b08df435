/*
 * Runs `readLesson` on the smallest lesson, and on copies with broken parts, to fix what is kept,
 * dropped or counted. A slide that can't be read raises `unreadable`, a wrong optional field only
 * disappears, and a lesson without `generationId` gives nothing at all. The last test holds the
 * reader to returning the same objects for unchanged input.
 */
import { expect, test } from "vitest";
import { readLesson } from "./lesson.ts";
import { smallestLesson } from "./test_lesson.ts";

test("A lesson is read as it was written", () => {
  const { lesson, unreadable } = readLesson(smallestLesson)!;
  expect(lesson.slides.map(({ kind, title }) => [kind, title])).toEqual([
    ["intro", "The cell"],
    ["inline-card", "The nucleus"],
    ["check", "Check"],
    ["lesson-complete", "Done"],
  ]);
  expect(lesson.slides[1].inlineCardData?.structure?.items[0].fields[0].answer).toBe("The nucleus");
  expect(lesson.videoScriptsBySlideId.b2?.beats[0].actions.map(({ action }) => action.type)).toEqual([
    "figure",
    "show",
    "write",
  ]);
  expect(unreadable).toBe(0);
});

test("What a model got wrong is left out, and the rest shows", () => {
  const [intro, card] = smallestLesson.slides;
  const read = (slides: unknown) => {
    const found = readLesson({ ...smallestLesson, slides })!;
    return [found.lesson.slides.map(({ title }) => title), found.unreadable];
  };
  // Five entries go in and two can be read, so 5 - 2 = 3 are counted.
  expect(read([intro, { kind: "hologram", title: "?" }, "text", { title: "no kind" }, card])).toEqual([
    ["The cell", "The nucleus"],
    3,
  ]);
  expect(read([{ kind: "check", title: "No question" }, intro])).toEqual([["The cell"], 1]);
  expect(read([{ ...card, svg: 12, sourcePageNumbers: "all" }])).toEqual([["The nucleus"], 0]);
  // Something else than a list counts as one unreadable slide, however long it is.
  expect(read("slides")).toEqual([[], 1]);
  expect(readLesson({ slides: [intro] })).toBeUndefined();
});

test("Slides that have not changed stay the same objects", () => {
  const before = readLesson(smallestLesson)!.lesson.slides;
  // The spread makes a new list around the same slide objects, and these are the keys of the
  // reader's `WeakMap`. Cloned slides would be read anew.
  const grown = { ...smallestLesson, slides: [...smallestLesson.slides, { kind: "intro", title: "More" }] };
  expect(
    readLesson(grown)!
      .lesson.slides.slice(0, 4)
      .every((slide, i) => slide === before[i]),
  ).toBe(true);
});
