/*
 * Checks the bounds of what addresses of learning pages may hold: six sources of 100 characters
 * pass, while a seventh, an empty one or one character more is refused.
 */
import { expect, test } from "vitest";
import { readIndex, readOralExam, readSourceSection } from "./learning_parameters.ts";

const id = "a".repeat(100);

test.each([
  [[id, id, id, id, id, id], true],
  [[id, id, id, id, id, id, id], false],
  [["a", "", "b"], false],
  [[`${id}a`], false],
  [[], false],
])("an oral exam about %j", (sources, isValid) => {
  // The third case arrives as "a,,b".
  expect(readOralExam({ sources: sources.join() }) !== undefined).toBe(isValid);
});

test("other parameters of learning pages", () => {
  expect(readSourceSection({ zibId: id, sectionId: "1" })).toEqual({ zibId: id, sectionId: "1" });
  expect(readSourceSection({ zibId: `${id}a`, sectionId: "1" })).toBeUndefined();
  expect(["3", "abc", undefined].map(readIndex)).toEqual([3, 0, 0]);
});
