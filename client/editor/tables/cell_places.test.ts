/*
 * Covers the arithmetic of table cells on a grid of three by three: ranges, steps, filling a
 * selection, and the way of cells to tab-separated text and back. The grid holds plain ids, so no
 * notes or server are needed.
 */
import { expect, test } from "vitest";
import { fillSelection, nextInOrder, rangeBetween, stepFrom } from "./cell_places.ts";
import { parseTabSeparatedRows, textOfCells } from "./editing/cell_text.ts";

const grid = { rows: ["1", "2", "3"], columns: ["a", "b", "c"] };
/**
 * Written as in a spreadsheet: `c1` is column c, row 1.
 */
const at = (place: string) => ({ rowId: place[1]!, columnId: place[0]! });

test("a rectangle is the same from whichever corner it is drawn, and none when a corner is gone", () => {
  // Indexes count from 0 and include both ends: rows 1 to 3 are 0 to 2, columns b to c are 1 to 2.
  const range = { top: 0, left: 1, bottom: 2, right: 2 };
  expect([rangeBetween(grid, at("c1"), at("b3")), rangeBetween(grid, at("b3"), at("c1"))]).toEqual([range, range]);
  expect(rangeBetween(grid, at("a1"), at("a4"))).toBeUndefined();
});

test("arrow keys end at the edge, and Tab goes on in the next row", () => {
  expect([stepFrom(grid, at("b2"), 1, 0), stepFrom(grid, at("b3"), 1, 0)]).toEqual([at("b3"), undefined]);
  expect([nextInOrder(grid, at("c1"), 1), nextInOrder(grid, at("a2"), -1)]).toEqual([at("a2"), at("c1")]);
  expect(nextInOrder(grid, at("c3"), 1)).toBeUndefined();
});

// Two rows do not divide a height of 3, so the last block stays two by two instead of being cut
// off.
test.each([
  ["one cell", ["x"], 2, 3, ["xxx", "xxx"]],
  ["a row", ["ab"], 2, 4, ["abab", "abab"]],
  ["a block that does not go into it without a rest", ["ab", "cd"], 3, 3, ["ab", "cd"]],
])("a selection is filled with %s", (_, block, height, width, expected) => {
  const filled = fillSelection(
    block.map((row) => [...row]),
    height,
    width,
  );
  expect(filled.map((row) => row.join(""))).toEqual(expected);
});

test("cells come back from a spreadsheet's text as they went into it", () => {
  const cells = [
    ["plain", "two\nlines", 'with "quotes"'],
    ["", "tab\there", "5' 3\""],
  ];
  expect(parseTabSeparatedRows(textOfCells(cells))).toEqual(cells);
  // The quote before `open` is never closed, so it stays as a letter and the line break still ends
  // the row. Rows of 2, 1 and 3 cells are all filled up to 3.
  expect(parseTabSeparatedRows('a\t"open\r\nb\r\nc\t\td')).toEqual([
    ["a", '"open', ""],
    ["b", "", ""],
    ["c", "", "d"],
  ]);
});
