/*
 * Checks that a suggestion is read only in its expected form, and that its columns are made once
 * even when two calls overlap. It runs against a blank table in a small outline.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { createBlankTable } from "./new_tables.ts";
import { addSuggestedColumns, suggestedColumnsOf } from "./suggested_columns.ts";

beforeEach(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

test("suggested columns come once, and nothing comes of a suggestion in another form", async () => {
  const zib = await openOutline("doc");
  const table = await createBlankTable(zib("doc"), 0, false);
  const suggest = (columns: unknown) => table.update({ [ZibFieldKeys.AI_DATA]: { TABLE_COLUMNS: { columns } } });
  await suggest("Author");
  // A string where an array is expected fails the schema, so nothing is read at all.
  expect(suggestedColumnsOf(table.refind()!)).toBeUndefined();
  await suggest([{ name: "Genre", type: "multi_select", options_for_select: ["Novel", "Drama"] }, { name: "Author" }]);
  const suggested = suggestedColumnsOf(table.refind()!)!;
  // Both calls get the same suggestion before either has finished; the second has to find the
  // columns of the first.
  await Promise.all([addSuggestedColumns(table, suggested), addSuggestedColumns(table, suggested)]);
  const columns = await table.getTagForSearchPortal()!.slotsOfThisTagAsync();
  // The first two came with the blank table. "Author" was suggested without a type and becomes a
  // text column.
  expect(columns.map((column) => column.getKeyAsString())).toEqual(["Column 1", "Column 2", "Genre", "Author"]);
  const [genre, author] = columns.slice(2);
  expect([genre![ZibFieldKeys.FIELD_TYPE], author![ZibFieldKeys.FIELD_TYPE]]).toEqual([
    FieldType.MULTI_SELECT,
    FieldType.TEXT,
  ]);
  const options = genre!.childrenZibLazy();
  // Two options, two different colors.
  expect(new Set(options.map((option) => option.getHighlightColor())).size).toBe(2);
});
