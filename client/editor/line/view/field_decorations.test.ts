/*
 * Checks invalidTextDecorations by cutting the marked stretches back out of the text, so each row
 * lists words instead of offsets.
 */
import { expect, test } from "vitest";
import type { FieldType } from "#client/records/stored_codes.ts";
import { textItem } from "../items/items.ts";
import { invalidTextDecorations } from "./field_decorations.ts";

test.each<[FieldType, string, string[]]>([
  ["number", "-1,200.5 kg or 3", ["kg", "or"]],
  ["number", "€ 12.50, 12'500, 12’500, −5 and –5", ["and"]],
  ["url", "see example.org now", ["see ", " now"]],
  ["url", "https://a.example/w?v=1#t=2&x=%20 http://localhost:3000", []],
  ["url", "word", ["word"]],
  ["url", "", []],
  ["text", "anything", []],
])("a %s field marks in %j: %j", (fieldType, text, marked) => {
  const decorations = invalidTextDecorations([textItem(text)], fieldType);
  // A decoration of a whole item has no startOffset and would give false here, which fails the
  // row.
  expect(decorations.map((each) => "startOffset" in each && text.slice(each.startOffset, each.endOffset))).toEqual(
    marked,
  );
});

test("a date is a reference, and words beside it are none", () => {
  // Path 0 is blank and path 1 is the reference, so only the words at path 2 are marked.
  const items = [textItem(""), { i: "q", _id: "day", elementId: "a" } as const, textItem(" soon")];
  expect(invalidTextDecorations(items, "date")).toEqual([{ path: 2, decoration: "invalid_text" }]);
});
