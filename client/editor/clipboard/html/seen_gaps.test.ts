/*
 * Lets a row grow word by word and checks where the plain text puts blanks back.
 */
import { expect, test } from "vitest";
import type { RichTextItem } from "#client/records/rich_text.ts";
import { SeenGaps } from "./seen_gaps.ts";

const formula: RichTextItem = { i: "x", text: "x" };

test.each<[plain: string, row: RichTextItem[], rest: string]>([
  ["Salt\n0.5 g", ["Salt"], " 0.5 g"],
  ["PRICE\t12.50\n\n4", ["Price"], " 12.50 4"],
  // Of two places, the first one counts.
  ["34 and 3 4", ["3"], "4"],
  ["is 13 4, 3 4", ["3"], " 4"],
  ["H2O, H 2", ["H"], "2O"],
  ["other words", ["Salt"], "0.5 g"],
  ["a b", [formula, "a"], "b"],
  ["a b", ["a "], "b"],
  [`a b${" ".repeat(50_000)}`, ["a"], "b"],
])("in %j, what follows %j is %j", (plain, row, rest) => {
  const gaps = new SeenGaps(plain);
  const written = [...row];
  // Only digits at the end are split off, so " 12.50 4" asks twice, and the second search starts
  // from the place that the first one found.
  for (const word of rest.trim().split(/ (?=\d+$)/)) written.push(gaps.isBetween(written, word) ? ` ${word}` : word);
  expect(written.slice(row.length).join("")).toBe(rest);
});
