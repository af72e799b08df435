/*
 * Checks `toggledMark` by marking letters 10 to 20 over different earlier marks, where any overlap
 * of the same kind and question means taking away.
 */
import { expect, test } from "vitest";
import { type TextMark, toggledMark } from "./text_marks.ts";

/**
 * The kind that is toggled in each case, and the one `mark` gives unless told otherwise.
 */
const highlight = { type: "highlight", mode: "study" } as const;
/**
 * `more` is spread last, so it can replace the kind.
 */
const mark = (start: number, end: number, more: Partial<TextMark> = {}): TextMark => ({
  ...{ start, end, ...highlight },
  ...more,
});

test.each<[string, TextMark[], TextMark[]]>([
  ["new words", [mark(0, 4)], [mark(0, 4), mark(10, 20)]],
  ["words within a mark", [mark(5, 30)], [mark(5, 10), mark(20, 30)]],
  ["words around a mark", [mark(12, 15)], []],
  ["the end of one and the beginning of another", [mark(8, 12), mark(18, 22)], [mark(8, 10), mark(20, 22)]],
  [
    "words with marks of another mode, kind and question",
    [mark(10, 20, { mode: "test" }), mark(10, 20, { type: "strikethrough" }), mark(10, 20, { questionId: "q2" })],
    [
      mark(10, 20, { mode: "test" }),
      mark(10, 20, { type: "strikethrough" }),
      mark(10, 20, { questionId: "q2" }),
      mark(10, 20),
    ],
  ],
])("marking %s", (_, before, after) => {
  // The order counts too: a new mark is expected after those that were there.
  expect(toggledMark(before, { start: 10, end: 20 }, highlight)).toEqual(after);
});
