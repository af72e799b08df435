/*
 * Checks how loose pieces of text become the points of a page, and which lines count as the name
 * of a drawing.
 */
import { expect, test } from "vitest";
import { figureCaptionOn, linesOfWords, readPdfPageItems } from "./page_items.ts";

const word = (text: string, left: number, top: number) => ({ text, left, top, width: 0.1, height: 0.02 });

// "hold ions" is 0.001 lower than "They" and joins its line; "apart" is 0.03 lower, more than half
// the height, and starts a second one. "ab" is too short.
test("The points of a page begin at its marks; what stands around them is no point", () => {
  const words = [
    word("Membranes", 0.1, 0.1),
    word("• They", 0.1, 0.2),
    word("hold ions", 0.25, 0.201),
    word("apart", 0.12, 0.23),
    word("• ab", 0.1, 0.3),
    word("3) They let water through", 0.1, 0.4),
    word("Page 7 of 20", 0.8, 0.95),
  ];
  const items = readPdfPageItems(words);
  expect(items.map(({ text }) => text)).toEqual(["They hold ions apart", "They let water through"]);
  const [across] = items[0]!.rects[0]!.slice(2);
  expect(items[0]!.rects).toHaveLength(2);
  // The joined line runs from 0.1 to 0.25 + 0.1 = 0.35.
  expect(across).toBeCloseTo(0.25);
});

test("Without marks each line is one, twelve at most", () => {
  const lines = Array.from({ length: 14 }, (_, i) => word(`Line ${i} says`, 0.1, i / 20));
  expect(readPdfPageItems(lines).map(({ text }) => text)).toEqual(lines.slice(0, 12).map(({ text }) => text));
});

// A number has to follow the word directly, which "figured out 3" fails.
test.each([
  ["Figure 3.2 The pump", true],
  ["Abb. 4: Die Zelle", true],
  ["We figured out 3 things", false],
])("%s names a drawing: %s", (text, isOne) => {
  expect(figureCaptionOn(linesOfWords([word(text, 0, 0)])) !== undefined).toBe(isOne);
});
