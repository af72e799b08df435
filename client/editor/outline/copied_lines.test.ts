/*
 * Checks what copied lines become: a tree read from plain text and written back as a list, nested
 * HTML for other programs, and lines read from a clipboard value of unknown shape.
 */
import { expect, test } from "vitest";
import { linesFromText, linesToHtml, linesToText, readLines } from "./copied_lines.ts";

// Indents are only compared with those of the lines still open: in the second case 0, 2, 6, 2, 0
// give the depths 0, 1, 2, 1, 0, as d closes c and b first.
test.each<[name: string, text: string, copied: string | undefined]>([
  ["one line belongs into a line", "only words", undefined],
  ["levels by any indentation", "a\n  b\n      c\n  d\ne", "- a\n    - b\n        - c\n    - d\n- e"],
  ["tabs, list signs and empty rows", "* a\n\n\t• b\r\n- c", "- a\n    - b\n- c"],
  ["a text that begins further right", "    a\n  b", "- a\n- b"],
])("pasted text: %s", (_, text, copied) => {
  const lines = linesFromText(text);
  expect(lines && linesToText(lines)).toBe(copied);
});

test("other programs get a nested list, in which nothing of the text is markup", () => {
  const lines = [{ key: ["a < b"], value: ["c"], children: [{ key: ["d"], children: [] }] }];
  expect(linesToHtml(lines)).toMatch(/^<ul><li>a &#60; b.*c<ul><li>d<\/li><\/ul><\/li><\/ul>$/);
});

test("what is no line in the clipboard is left out", () => {
  const foreign = [{ key: "text" }, null, { key: ["a"], children: [{ value: [] }], more: 1 }, { key: ["b"], value: 3 }];
  expect(readLines(foreign)).toEqual([
    { key: ["a"], children: [] },
    { key: ["b"], children: [] },
  ]);
});
