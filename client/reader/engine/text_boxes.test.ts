/*
 * Checks on real PDFs, written by one library and read by another, that boxes and letters are
 * found where the text was drawn. `openPage` writes the lines, reads them back and returns the
 * boxes with the font, whose own measurements are the expected values. The last test needs no
 * file.
 */
import { degrees, PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import { getDocument, OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { charPrefixFractions, letterWidthsByFont } from "./letter_widths.ts";
import { type TextRun, textBoxesOf, withPlainLetters } from "./text_boxes.ts";

const SIZE = 20;

/** A page of 300 by 200 points with these lines, each at its angle. */
async function openPage(lines: readonly { text: string; y: number; angle?: number }[]) {
  const file = await PDFDocument.create();
  const font = await file.embedFont(StandardFonts.Helvetica);
  const page = file.addPage([300, 200]);
  for (const { text, y, angle = 0 } of lines) {
    page.drawText(text, { x: 30, y, size: SIZE, font, rotate: degrees(angle) });
  }
  const document = await getDocument({ data: await file.save(), verbosity: 0 }).promise;
  const opened = await document.getPage(1);
  const { items, styles } = await opened.getTextContent();
  const { transform } = opened.getViewport({ scale: 1 });
  return { font, page: opened, items, boxes: textBoxesOf(1, items, styles, transform) };
}

test("each letter of a line is found where it stands", async () => {
  const text = "Will recall";
  const { font, page, items, boxes } = await openPage([{ text, y: 150 }]);
  const [box] = boxes;
  expect(box).toMatchObject({ text, pageNumber: 1, left: 30, height: SIZE });
  // The letters stand on the line that is 50 points below the upper edge.
  expect(box!.top).toBeGreaterThan(50 - SIZE);
  expect(box!.top + box!.height).toBeGreaterThan(50);

  const widths = letterWidthsByFont(await page.getOperatorList(), OPS).get((items[0] as TextRun).fontName);
  // The text has one space, at index 4. When 12 points are added to this width, places 0 to 4 stay
  // and those from 5 on move by the full 12.
  const whole = font.widthOfTextAtSize(text, SIZE);
  // The empty string adds the place where the text ends: 11 characters give 12 places.
  const places = [...text, ""].map((_, i) => font.widthOfTextAtSize(text.slice(0, i), SIZE));
  const find = (width: number) => charPrefixFractions(text, width, SIZE, widths)!.map((part) => part * width);
  for (const [i, place] of find(box!.width).entries()) expect(place).toBeCloseTo(places[i]!, 1);
  // In a justified line the spaces are wider, the letters are not.
  for (const [i, place] of find(whole + 12).entries()) expect(place).toBeCloseTo(places[i]! + (i > 4 ? 12 : 0), 1);
});

test("lines keep their ends, and text on its side has no boxes", async () => {
  const { boxes } = await openPage([
    { text: "First", y: 150 },
    { text: "Second", y: 120 },
    { text: "Aslant", y: 80, angle: 10 },
    { text: "Sideways", y: 40, angle: 90 },
  ]);
  // 10 degrees is below the limit of 20, so "Aslant" has a box, while 90 is above it and has none.
  expect(boxes.map(({ text, hasEOL }) => [text, hasEOL])).toEqual([
    ["First", true],
    ["Second", true],
    ["Aslant", expect.any(Boolean)],
  ]);
});

test("letters in the forms of a word become the letters that people type", () => {
  // NFKC makes a space and U+064B of U+FE70, and the space is dropped, so that the mark follows
  // the "a" directly. The ligature at the end lies below U+FB50, outside the replaced ranges, and
  // stays whole.
  expect(withPlainLetters("\uFEE3\uFEAE\uFEA3 a\uFE70 ﬁ")).toBe("مرح a\u064B ﬁ");
});
