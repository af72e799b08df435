/*
 * Makes the same random splices and height changes in an `OutlineLayout` and in a plain array,
 * then compares them. Nothing is asked in between, so one late pass over the tops must cover all
 * changes.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { createNode } from "../tree/editor_tree_node.ts";
import { OutlineLayout } from "./outline_layout.ts";

const change = fc.record({
  row: fc.nat(200),
  removed: fc.nat(5),
  heights: fc.array(fc.integer({ min: 0, max: 90 }), { maxLength: 100 }),
  setRow: fc.nat(200),
  setHeight: fc.integer({ min: 1, max: 90 }),
});

test("tops are the sums of the heights above, and every height leads back to its row", () => {
  fc.assert(
    fc.property(fc.array(change, { minLength: 1, maxLength: 12 }), (changes) => {
      // Rows without a measured height take the estimate, so the id carries the height.
      const layout = new OutlineLayout((node) => Number(node.zibId));
      const expected: number[] = [];
      for (const { row, removed, heights, setRow, setHeight } of changes) {
        // `splice` doesn't check its range: with 3 rows, row 200 becomes 3 and appends.
        const at = Math.min(row, expected.length);
        const count = Math.min(removed, expected.length - at);
        const inserted = heights.map((height) => createNode("", "zib", String(height), ""));
        layout.splice({ row: at, removed: count, inserted });
        expected.splice(at, count, ...heights);
        if (setRow < expected.length) {
          layout.setHeight(setRow, setHeight);
          expected[setRow] = setHeight;
        }
      }
      let top = 0;
      for (const [row, height] of expected.entries()) {
        expect(layout.top(row)).toBe(top);
        // A row of height 0 has no middle of its own to ask for.
        if (height > 0) expect(layout.rowAt(top + height / 2)).toBe(row);
        top += height;
      }
      expect(layout.totalHeight).toBe(top);
    }),
  );
});
