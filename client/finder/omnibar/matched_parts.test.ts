/*
 * Pins down how matches are cut out of a text, shown here in brackets, and where the excerpt of a
 * long text begins.
 */
import { expect, test } from "vitest";
import { excerpt, findMatchedParts } from "./matched_parts.ts";

test.each([
  ["Überfluss und Übel", "ub", "[Üb]erfluss und [Üb]el"],
  ["photo, telephoto", "photo", "[photo], telephoto"],
  ["C++ (modern)", "c++ (", "[C++] [(]modern)"],
  ["他是数学家", "数学", "他是[数学]家"],
  ["nothing here", "", "nothing here"],
])("%s for %s", (text, query, expected) => {
  const parts = findMatchedParts(text, query);
  expect(parts.map((part) => (part.isMatch ? `[${part.text}]` : part.text)).join("")).toBe(expected);
});

// The match starts at 250. The search for a blank begins at 210 and finds one at 214, so seven
// words remain before it.
test("a long text is shown from shortly before the match", () => {
  const long = `${"word ".repeat(50)}needle in the text`;
  expect(excerpt(long, "needle")).toMatch(/^…(word ){7,8}needle in the text$/);
});

// From 360 on there is either no blank or only one behind the match, so the excerpt starts at the
// match itself, at 400.
test.each(["数学家", "数学家 and more"])("a match far into a text without blanks is shown: %s", (end) => {
  expect(excerpt("他".repeat(400) + end, "数学")).toBe(`…${end}`);
});
