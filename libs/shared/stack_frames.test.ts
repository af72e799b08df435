/*
 * Checks how stack lines in the "at name (place)" and "name@place" forms become frames, and how
 * whole traces are cut to their frames.
 */
import { expect, test } from "vitest";
import { parseStackFrame, parseStackFrames } from "./stack_frames.ts";

// The query goes before the file name is matched, and notes.json yields nothing because only
// script extensions count.
test.each([
  ["    at save (app://js/a b/main-1a.js?v=1:10:20)", { fileName: "main-1a.js", line: 10, column: 20 }],
  ["run@app://js/worker.ts:3:4", { fileName: "worker.ts", line: 3, column: 4 }],
  ["at main.mjs:3:4", { fileName: "main.mjs", line: 3, column: 4 }],
  ["    at load (app://js/notes.json:1:2)", undefined],
  ["    at new Promise (<anonymous>)", undefined],
])("%s", (line, frame) => {
  expect(parseStackFrame(line)).toEqual(frame);
});

test("the heading of an error is no frame, even when it ends like one", () => {
  const stack = "TypeError: main.js:9:9\n    at main.js:1:1\n    at main.js:2:2";
  expect(parseStackFrames(stack)?.map((frame) => frame.line)).toEqual([1, 2]);
  // The skip counts the heading too: 2 drops it and the first frame.
  expect(parseStackFrames(stack, 2)?.map((frame) => frame.line)).toEqual([2]);
  expect(parseStackFrames("Error: x")).toBeUndefined();
});
