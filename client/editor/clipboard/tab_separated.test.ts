/*
 * Checks that rows of unequal length come out equally wide.
 */
import { expect, test } from "vitest";
import { parseTabSeparatedRows } from "./tab_separated.ts";

test("short rows are filled up, and empty cells stay", () => {
  // The longest row has three cells, so "d" gets two empty ones.
  expect(parseTabSeparatedRows("a\t\tc\r\nd")).toEqual([
    ["a", "", "c"],
    ["d", "", ""],
  ]);
});
