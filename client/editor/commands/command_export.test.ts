/*
 * Checks that commas and quotes inside a value are escaped and do not shift the cells after it.
 */
import { expect, test } from "vitest";
import { getAllCommandsCSV } from "./command_export.ts";

test("a value with commas and quotes stays one cell", () => {
  const csv = getAllCommandsCSV([{ id: "x", name: 'The "x"', category: "a, b", quickCode: "x", keywords: "" }]);
  expect(csv.split("\n")[1]).toBe('"The ""x""",x,,"",,,"",,,,,,"a, b",,,');
});
