/*
 * Checks that two active views, one of them released twice, and a released inactive one leave a
 * count of 1.
 */
import { expect, test } from "vitest";
import { countOpenView, openFolderViewCount } from "./open_views.ts";

test("a view takes back only what it has added, however often it is released", () => {
  const [first, , inactive] = [true, true, false].map((isActive) => countOpenView(openFolderViewCount, isActive));
  for (const release of [first, first, inactive]) release();
  expect(openFolderViewCount.get()).toBe(1);
});
