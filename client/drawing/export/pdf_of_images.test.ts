/*
 * Builds a PDF of two pages and follows its cross-reference table back to the objects, as a reader
 * of the file would.
 */
import { expect, test } from "vitest";
import { pdfOfImages } from "./pdf_of_images.ts";

test("every object stands where the table of the file says", async () => {
  const page = { jpeg: new Uint8Array([0xff, 0xd8, 0, 200, 0xff, 0xd9]), imageWidth: 2, imageHeight: 1 };
  const blob = pdfOfImages([
    { ...page, width: 612, height: 792 },
    { ...page, width: 100, height: 50 },
  ]);
  // In latin1 each byte is one character, so byte offsets serve as string indices even across the
  // JPEG bytes.
  const text = Buffer.from(await blob.arrayBuffer()).toString("latin1");
  const start = Number(/startxref\n(\d+)/.exec(text)![1]);
  expect(text.slice(start, start + 4)).toBe("xref");
  const offsets = [...text.slice(start).matchAll(/(\d{10}) 00000 n/g)].map(([, offset]) => Number(offset));
  expect(offsets.map((offset) => text.slice(offset, offset + 7))).toEqual(offsets.map((_, i) => `${i + 1} 0 obj`));
  // Catalog and page tree, then three objects for each of two pages: 2 + 2 × 3.
  expect(offsets).toHaveLength(8);
  expect(text).toContain("/MediaBox [0 0 612.00 792.00]");
});
