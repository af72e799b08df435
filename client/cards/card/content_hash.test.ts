/*
 * Hashes two rich texts per row and checks whether the hashes agree, since their equality is what
 * tells that a side of a card still says the same.
 */
import { expect, test } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import { hashRichTextContent } from "./content_hash.ts";

test.each([
  ["formatting", ["Paris"], ["Pa", "", { i: "m", text: "ris", b: true }], true],
  ["the size of an image", [{ i: "i", url: "a" }], [{ i: "i", url: "a", width: 9 }], true],
  ["another image", [{ i: "i", url: "a" }], [{ i: "i", url: "b" }], false],
  ["a formula in place of a text", ["x"], [{ i: "x", text: "x" }], false],
  ["letters that differ in their high byte", ["\u0141"], ["\u0241"], false],
] as [string, RichText, RichText, boolean][])("%s", (_, one, other, isSame) => {
  expect(hashRichTextContent(one) === hashRichTextContent(other)).toBe(isSame);
});
