/*
 * Checks `ocrNeedOf` with made-up pages, from half-scanned PDFs to ones with unreadable letters or
 * no pages at all.
 */
import { expect, test } from "vitest";
import { ocrNeedOf } from "./text_layer.ts";

/**
 * 40 words, twice the 20 that count as real content, so pages filled with it don't force
 * recognition.
 */
const page = "word ".repeat(40);
const pages = (written: number, empty: number, text = page) => [
  ...Array(written).fill(text),
  ...Array(empty).fill(" "),
];

// A row without `run` also proves that the key is left out or undefined, since `toEqual` treats
// both alike.
test.each([
  ["5 of 10 pages are scanned", pages(5, 5), false, { hasNoTextLayer: false, run: { forceOcr: false } }],
  ["4 of 10 pages are scanned", pages(6, 4), false, { hasNoTextLayer: false }],
  ["all are scanned", pages(0, 3), false, { hasNoTextLayer: true, run: { forceOcr: true } }],
  ["only stamps are text", pages(5, 5, "Library 12"), false, { hasNoTextLayer: false, run: { forceOcr: true } }],
  [
    "signs without a meaning, told before",
    pages(3, 0, "\uE001\uE002 a"),
    true,
    { hasNoTextLayer: true, run: { forceOcr: true } },
  ],
  ["signs without a meaning, for the first time", pages(3, 0, "\uE001\uE002 a"), false, { hasNoTextLayer: false }],
  ["there are no pages", [], false, { hasNoTextLayer: true }],
])("whether text must be recognised when %s", (_, texts, wasWithoutTextLayer, need) => {
  expect(ocrNeedOf(texts, wasWithoutTextLayer)).toEqual(need);
});
