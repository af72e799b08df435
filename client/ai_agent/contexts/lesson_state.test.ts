/*
 * Runs one tracker through a series of updates and checks the text that each gives. A result
 * depends on the state which the call before it left, so the steps hold only in this order.
 */
import { expect, test } from "vitest";
import { InteractiveLessonStateTracker, type LessonState } from "./lesson_state.ts";

const lesson = (currentSlide: Record<string, unknown>): LessonState => ({
  summaryId: "s",
  documentTitle: "Cells",
  interactiveLesson: { slides: [] },
  currentSlide: { id: "1", kind: "chat", index: 0, ...currentSlide },
});

test("the model gets a lesson once, and then only what has changed", () => {
  const tracker = new InteractiveLessonStateTracker();
  // Gives the parsed patches when the first line announces a DIFF, otherwise that line itself.
  const changes = (slide: Record<string, unknown>) => {
    const [line, json] = tracker.update(lesson(slide)).split("\n");
    return line!.includes("DIFF") ? JSON.parse(json!) : line;
  };
  expect(tracker.update(lesson({}))).toBe(
    'INTERACTIVE LESSON STATE:\n{"summaryId":"s","documentTitle":"Cells","mode":"read_click","currentSlide":{"kind":"chat","index":0}}',
  );
  // The id is taken out before states are compared, so a new one alone changes nothing.
  expect(changes({ id: "another" })).toBe("");
  expect(changes({ index: 1 })).toEqual([{ op: "replace", path: "/currentSlide/index", value: 1 }]);
  // In a path "~" turns into "~0" and "/" into "~1".
  expect(changes({ index: 1, "a/~": [1], seen: true })).toEqual([
    { op: "add", path: "/currentSlide/a~1~0", value: [1] },
    { op: "add", path: "/currentSlide/seen", value: true },
  ]);
  expect(changes({ index: 1, "a/~": [1, 2] })).toEqual([
    { op: "replace", path: "/currentSlide/a~1~0", value: [1, 2] },
    { op: "remove", path: "/currentSlide/seen" },
  ]);
  tracker.reset();
  expect(changes({})).toBe("INTERACTIVE LESSON STATE:");
});
