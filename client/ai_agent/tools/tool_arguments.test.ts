/*
 * Tests the helpers that turn loosely written tool arguments into exact values: day texts into
 * times, table cells into rows under their columns, and queries into quoted sentences under their
 * page marks.
 */
import { expect, test } from "vitest";
import { describeDayTaken, parseDateBound } from "./date_bounds.ts";
import { findQuotes } from "./find_quotes.ts";
import { matchCellsToColumns, rowsOfTable, tableArguments } from "./table_arguments.ts";

/**
 * Tuesday, 10 March 2026, 15:00 local time, as months count from 0. A day without a year is taken
 * from the past: "5 May" would still lie ahead in 2026, so it begins in 2025, while "2 March"
 * stays in 2026.
 */
const now = new Date(2026, 2, 10, 15);
test.each([
  ["2024-05-01", new Date(2024, 4, 1)],
  ["2024-05-01T10:00:00Z", new Date(Date.UTC(2024, 4, 1, 10))],
  ["3 days ago", new Date(2026, 2, 7)],
  ["5 May", new Date(2025, 4, 5)],
  ["2 March", new Date(2026, 2, 2)],
  ["Friday", new Date(2026, 2, 6)],
  ["two weeks ago", new Date(2026, 1, 24)],
  ["noon", undefined],
  ["hello", undefined],
])("%s begins at %s", async (text, start) => {
  expect(await parseDateBound(text, "start", now)).toBe(start?.getTime());
});

test("the page of a weekday is that of the coming one, and the model hears of the last", async () => {
  // With "near", "friday" becomes the 13th, three days ahead, where the table above gets the 6th
  // for the same word without it.
  const take = async (text: string) =>
    describeDayTaken(text, new Date((await parseDateBound(text, "start", now, "near"))!), now);
  expect(await take("friday")).toBe("Friday, 2026-03-13. The last Friday was 2026-03-06.");
  expect(await take("2 March")).toBe("Monday, 2026-03-02");
});

test("cells find their columns by the closest name, and a row without one has its own name in the first", () => {
  const columns = [{ name: "Test" }, { name: "Result (mmol/l)" }];
  const given = {
    title: "Blood",
    columns,
    rows: ["K", { name: "Na", cells: { "result mmol/l": "140", other: "x" } }, { cells: { test: " Ca ", name: "no" } }],
  };
  const { rows } = tableArguments.parse(given);
  expect(rowsOfTable(columns, rows)).toEqual([
    ["Test", "Result (mmol/l)"],
    ["K", ""],
    ["Na", "140"],
    ["Ca", ""],
  ]);
  // "TERM " and "term" both fit the one column, and the earlier one keeps it, so "B" stands and
  // "C" is dropped.
  expect(matchCellsToColumns({ Name: "A", "TERM ": "B", term: "C", "+": "D" }, ["Term"])).toEqual({ Term: "B" });
  // The two expected issues must be the only ones, so the empty text in row 0 raises none. Row 1
  // fails because its name is blank and its one cell belongs to the second column.
  const refused = { ...given, title: undefined, rows: ["", { name: " ", cells: { "result mmol/l": "140" } }] };
  expect(tableArguments.safeParse(refused).error?.issues).toMatchObject([
    { path: ["title"], message: "Provide id or title." },
    { path: ["rows", 1], message: "Each row must include a name or primary-column cell value." },
  ]);
});

test("quotes are the sentences that share most words with a query, with their pages", () => {
  const text =
    "PAGE 1:\nThe pump moves sodium out. It rains.\nPAGE 2:\nSodium is a metal. A pump needs ATP to move sodium.";
  expect(findQuotes(text, ["sodium pump"])).toBe(
    "PAGE 1:\nThe pump moves sodium out.\nPAGE 2:\nSodium is a metal.\nA pump needs ATP to move sodium.",
  );
  // A word that the text lacks and a query of mere punctuation both yield an empty text, not an
  // error.
  expect(findQuotes(text, ["glucose", "!"])).toBe("");
});
