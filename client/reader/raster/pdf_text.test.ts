/*
 * Checks how PDF text is cleaned and sampled, and how the text of a page is kept or asked for
 * again after a failure.
 */
import { expect, test } from "vitest";
import type { TextBox } from "../engine/pdf_types.ts";
import { cleanPdfText, getTextOnPage, makePdfTextSample } from "./pdf_text.ts";

test("words that were parted are whole again", () => {
  // Pairs of blanks are halved in a single pass: five blanks are two pairs and one more, which
  // leaves three.
  const cases = [
    ["exam- ple and exam-\nple", "example and example"],
    ["a-b", "a-b"],
    [
      "pre- and postoperative, Vor- und Nachteile, Debian- System",
      "pre- and postoperative, Vor- und Nachteile, Debian-System",
    ],
    ["- x - 1, 10-\n12", "- x - 1, 10-\n12"],
    ["a     b", "a   b"],
    ["  a  b ", "a b"],
  ] as const;
  for (const [text, cleaned] of cases) expect(cleanPdfText(text)).toBe(cleaned);
  expect(cleanPdfText(" a ", false)).toBe(" a ");
  expect(makePdfTextSample("PAGE 1:\nHello\n\nPAGE 2:\nWorld")).toBe("Hello World");
});

test("a page is read once, and one that cannot be read is tried again", async () => {
  // The first read throws and gives an empty text. The two calls that follow at the same time
  // share the second read, so the count ends at 2.
  let reads = 0;
  const line = (text: string, hasEOL: boolean) => ({ text, hasEOL }) as TextBox;
  const pdf = {
    async getTextBoxesOnPage([pageNumber]: readonly number[]) {
      if (++reads === 1) throw new Error("damaged");
      return [
        { pageNumber: pageNumber!, textBoxes: [line("The exam-", true), line("ple", false), line(" ends.", true)] },
      ];
    },
  };
  expect(await getTextOnPage(pdf, 3)).toBe("");
  expect(await Promise.all([getTextOnPage(pdf, 3), getTextOnPage(pdf, 3)])).toEqual(Array(2).fill("The example ends."));
  expect(reads).toBe(2);
});
