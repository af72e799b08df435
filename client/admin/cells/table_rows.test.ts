/*
 * Checks search and sorting together: each case gives a query and a sorting, and expects the names
 * in order.
 */
import { expect, test } from "vitest";
import { chosenRows, type Sorting } from "./table_rows.ts";

/**
 * Compared as text, 100 would come before 9. Alan has no notes and must come last in both
 * directions.
 */
const rows = [
  { name: "Ada", notes: 9 },
  { name: "Grace", notes: 100 },
  { name: "Alan", notes: undefined },
];
const columns = [
  { key: "name", value: (row: (typeof rows)[0]) => row.name },
  { key: "notes", value: (row: (typeof rows)[0]) => row.notes },
];

// "a 100" finds Grace through two columns: "a" is in her name and "100" in her notes.
test.each<[string, Sorting | undefined, string]>([
  ["", undefined, "Ada Grace Alan"],
  ["", { key: "notes", isAscending: false }, "Grace Ada Alan"],
  ["", { key: "notes", isAscending: true }, "Ada Grace Alan"],
  ["A", { key: "name", isAscending: false }, "Grace Alan Ada"],
  ["a 100", undefined, "Grace"],
])("rows with '%s', sorted by %o", (query, sorting, expected) => {
  expect(
    chosenRows(rows, columns, query, sorting)
      .map(({ name }) => name)
      .join(" "),
  ).toBe(expected);
});
