import { expect, test } from "vitest";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { withOtherWords } from "./kept_marks.ts";

const bold = (text: string) => ({ i: RichTextElementKind.TEXT, text, [RichTextMark.BOLD]: true }) as const;
const image = { i: RichTextElementKind.IMAGE, url: "%LOCAL_FILE%a.png" } as const;
const formula = { i: RichTextElementKind.LATEX, text: "x^2" } as const;

test.each<[string, RichText, string, RichText]>([
  ["the same words", ["Ions ", bold("move")], "Ions move", ["Ions ", bold("move")]],
  ["a plain word", ["The cat sit on ", bold("mats")], "The cat sits on mats", ["The cat sits on ", bold("mats")]],
  ["a word of another script", ["Это ", bold("молоко")], "Это мясо", ["Это мясо"]],
  ["a word in bold", ["A ", bold("big red"), " cell"], "A big blue cell", ["A ", bold("big "), "blue cell"]],
  ["a word before the first", [bold("Cells"), " live"], "All Cells live", ["All ", bold("Cells"), " live"]],
  ["everything", [bold("Old")], "New", ["New"]],
  ["words at the end", ["One"], "One more", ["One more"]],
  ["words around a formula", ["With ", formula, " its"], "With x^2 it is", ["With ", formula, " it is"]],
  ["words at a picture", ["See", image, " here"], "See it here", ["See", image, " it here"]],
  ["a formula away", ["With ", formula], "With nothing", ["With nothing"]],
])("a line with %s changed", (_, before, words, after) => {
  expect(withOtherWords(before, words, "kb")).toEqual(after);
});
