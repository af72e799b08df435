/*
 * Checks that readPhrases strips numbers, quotes and bold marks, and drops the two-letter line.
 */
import { expect, test } from "vitest";
import { readPhrases } from "./slide_highlights.ts";

test("Of a reply the phrases stay, without its marks", () => {
  expect(readPhrases('1. "holds the DNA"\n- it\n**inside the cell**\n')).toEqual(["holds the DNA", "inside the cell"]);
});
