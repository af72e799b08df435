/*
 * Checks that withPicked moves repeated picks to the front without duplicates, and that single
 * mode selects just the first.
 */
import { expect, test } from "vitest";
import { withPicked } from "./picked_pdfs.ts";

test.each([
  { allowsSeveral: true, selectedIds: ["c", "a"] },
  { allowsSeveral: false, selectedIds: ["c"] },
])("what is picked again comes to the front, once", ({ allowsSeveral, selectedIds }) => {
  const before = { ids: ["a", "b"], selectedIds: ["a", "b"] };
  expect(withPicked(before, ["c", "a"], allowsSeveral)).toEqual({ ids: ["c", "a", "b"], selectedIds });
});
