/*
 * Runs `replaceText` over a table of cases that all look for "cell", and compares the rich text
 * that comes out, formats and clozes included.
 */
import { expect, test } from "vitest";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { replaceText } from "./replace_text.ts";

const bold = (text: string) => ({ i: RichTextElementKind.TEXT, text, b: true }) as const;
const cloze = (text: string) => ({ i: RichTextElementKind.TEXT, text, cId: "c1" }) as const;
const reference = { i: RichTextElementKind.ZIB, _id: "z" } as const;

// Each row holds the end of the title, the text, the replacement and the result. In the first
// cloze row the match swallows all of "c1", so its format wins over the bold first letter. In the
// next one "s" keeps "c1" alive outside the match, so the plain first letter decides.
test.each<[string, RichText, string, RichText]>([
  ["every place, and keeps the capital of a sentence", ["Cell by cell"], "ion", ["Ion by ion"]],
  ["as it was typed in place of a word in capitals", ["CELL"], "ion", ["ion"]],
  ["as it was typed where it has a capital itself", ["Cell by cell"], "iPad", ["iPad by iPad"]],
  ["literally", ["one cell"], "$& $1", ["one $& $1"]],
  ["in the format of the first letter", ["a ", bold("ce"), "ll"], "x", ["a ", bold("x")]],
  [
    "with the cloze that lies in the match",
    ["one ", bold("c"), cloze("ell"), " more"],
    "x",
    ["one ", cloze("x"), " more"],
  ],
  ["beside a cloze that reaches further", ["one c", cloze("ells")], "x", ["one x", cloze("s")]],
  ["never inside a reference", ["cell ", reference, " cell"], "x", ["x ", reference, " x"]],
  ["no part of a sign", ["Straße, cell"], "x", ["Straße, x"]],
  ["with nothing", ["a cell"], "", ["a "]],
])("replaces %s", (_, text, replacement, expected) => {
  expect(replaceText(text, "cell", replacement)).toEqual(expected);
});
