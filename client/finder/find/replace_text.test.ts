import { expect, test } from "vitest";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { replaceText } from "./replace_text.ts";

const bold = (text: string) => ({ i: RichTextElementKind.TEXT, text, b: true }) as const;
const reference = { i: RichTextElementKind.ZIB, _id: "z" } as const;

test.each<[string, RichText, string, RichText]>([
  ["every place, whatever its case", ["Cell by cell"], "ion", ["ion by ion"]],
  ["literally", ["one cell"], "$& $1", ["one $& $1"]],
  ["in the format of the first letter", ["a ", bold("ce"), "ll"], "x", ["a ", bold("x")]],
  ["never inside a reference", ["cell ", reference, " cell"], "x", ["x ", reference, " x"]],
  ["no part of a sign", ["Straße, cell"], "x", ["Straße, x"]],
  ["with nothing", ["a cell"], "", ["a "]],
])("replaces %s", (_, text, replacement, expected) => {
  expect(replaceText(text, "cell", replacement)).toEqual(expected);
});
