/*
 * Checks that naming rows by their first column leaves no trace of that column in the table's own
 * query. A simple table with one row and two cells gets a filter and a sort on its first visible
 * column, then nameRows is run on it. Afterwards both have to be empty, since the column they
 * point to is gone.
 */
import { expect, test, vi } from "vitest";
import { textOfFilter } from "#client/editor/query_builder/portal_query.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createSimpleTableFromRows } from "#client/model/tables/new_tables.ts";
import { getTableData, loadTableData } from "#client/model/tables/table_data.ts";
import { setTableSort } from "#client/model/tables/table_edits.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { TextMatcherType } from "#client/records/search_query.ts";
import { SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { nameRows } from "./names.ts";

test("a table whose rows are named by their first column no longer filters and sorts by that", async () => {
  registerBuiltInPowerups([]);
  vi.spyOn(console, "error").mockImplementation(() => {});
  const zib = await openOutline("other");
  const table = await createSimpleTableFromRows([{ cells: ["a", "b"] }], zib("other").owner);
  await loadTableData(table);
  // The id has to be noted now, as the column no longer exists after nameRows.
  const { _id: columnId } = getTableData(table)!.visible[0]!;
  const exps = { exp: "Expression", refType: "Text", matcherType: TextMatcherType.Contains, text: "a" } as const;
  await table.setSearchFilter(textOfFilter({ exp: "GetSlot", slotZibId: columnId, exps }));
  await setTableSort(table, [{ id: "sort", zibId: columnId, order: SortDirection.ASCENDING }]);
  expect(await nameRows(table)).toBe(true);
  const filter = table.getPowerupPropertyAsRichText(
    BuiltInPowerupCode.SearchPortal,
    PowerupSlotCodes.SearchPortal.Filter,
  );
  // A filter that is missing and one that is empty count as the same here. The sort is read from
  // the note as found anew.
  expect([filter ?? [], table.refind()![ZibFieldKeys.TABLE_SORT]]).toEqual([[], []]);
});
