/*
 * Checks the cutting and marking of a text, and which notes have a value made of the lines below
 * them.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { textToShow, valueToShow } from "./note_texts.ts";

test("a text is cut to its length, and the words of a query are marked at their places beside a reference", () => {
  const reference = { i: RichTextElementKind.ZIB, _id: "z" } as const;
  const marked = (text: string) => ({ i: RichTextElementKind.TEXT, text, highlight: 3 });
  // The reference counts as one character and " Café au lait" as 13, so 14 ends right behind
  // "lait". "sucre" is cut off before the search and gets no mark, while "cafe" finds "Café".
  expect(
    textToShow([reference, " Café au lait, sans sucre"], { maxLength: 14, searchQuery: "lait cafe sucre" }),
  ).toEqual([reference, " ", marked("Café"), " au ", marked("lait"), "…"]);
});

test("the lines of a property are its value, and those of other notes are not", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("authors\nbook\n  by\n    Ann\n    unseen\n    Bob\n  note\n    line", {
    authors: { applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } },
    by: { key: [{ i: RichTextElementKind.ZIB, _id: "authors" }] },
    unseen: { is_not_shown_in_editor: true },
  });
  // "by" is a property because its key refers to "authors", which is tagged as a slot.
  expect([valueToShow(zib("by"), {}).join(""), valueToShow(zib("note"), {})]).toEqual([" → Ann Bob ", []]);
});
