import { expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { textToShow } from "./note_texts.ts";

test("a text is cut to its length, and the words of a query are marked at their places beside a reference", () => {
  const reference = { i: RichTextElementKind.ZIB, _id: "z" } as const;
  const marked = (text: string) => ({ i: RichTextElementKind.TEXT, text, highlight: 3 });
  expect(
    textToShow([reference, " Café au lait, sans sucre"], { maxLength: 14, searchQuery: "lait cafe sucre" }),
  ).toEqual([reference, " ", marked("Café"), " au ", marked("lait"), "…"]);
});
