/*
 * Runs the table operations of zibs against a small outline kept in the test: two portals, table
 * and other, query the same tag, and only table has that tag as its child. A test calls a setter
 * on one zib and reads the result from another, so what is under test is mostly which state
 * belongs to the tag and which to a single portal. The last test builds its table from plain texts
 * instead, and then copies it into a second portal.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { HideColumn, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { createSimpleTableFromRows } from "./new_tables.ts";
import { getTableData } from "./table_data.ts";

const { CardCluster, SearchPortal, Slot, UsedAsTag } = BuiltInPowerupCode;
const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
/**
 * A reference as it stands inside rich text; in the key of a cell it names the column that the
 * cell belongs to.
 */
const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const row = () => ({ type_parents: { tag: { t: true } } });

beforeEach(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

async function openTable() {
  // The cells of r1 stand in the reverse order of the columns: c1 belongs to q and has a line
  // below it, c2 belongs to p. r2 has no cells.
  const outline = "table\n  tag\n    p\n    q\nother\nr1\n  c1\n    line\n  c2\nr2";
  const zib = await openOutline(outline, {
    tag: having(UsedAsTag),
    p: having(Slot),
    q: having(Slot),
    r1: row(),
    r2: row(),
    c1: { key: [to("q")] },
    c2: { key: [to("p")] },
  });
  for (const id of ["table", "other"]) {
    await zib(id).setViewType(SearchPortalViewType.TABLE);
    await zib(id).setPowerupProperty(SearchPortal, PowerupSlotCodes.SearchPortal.Query, ["query: #", to("tag")]);
  }
  return zib;
}

test("tables of a tag share the order of its columns, and a column that is not named has none", async () => {
  const zib = await openTable();
  await zib("table").setSearchPortalColumnOrder({ q: { f: "a0" }, p: { f: "a1" } });
  expect(zib("other").getTableColumnOrder()).toEqual({ q: { f: "a0" }, p: { f: "a1" } });
  // Set on the tag this time, and read from other again. q is left out, so it loses its place, and
  // p starts over at a0.
  await zib("tag").setColumnOrderInTable([zib("p")]);
  expect(zib("other").getTableColumnOrder()).toEqual({ p: { f: "a0" } });
});

test("the column of names is shown and hidden", async () => {
  const zib = await openTable();
  await zib("table").updateHiddenColumns([{ zibId: "p", type: HideColumn.HIDE }]);
  await zib("table").setShowHeaderColumn(false);
  // The column of names is listed under the id of the tag itself.
  expect(zib("table").getTableHiddenColumns()).toEqual([{ zibId: "tag", type: HideColumn.HIDE }]);
  await zib("table").setShowHeaderColumn(true);
  expect(zib("table").getTableHiddenColumns()).toEqual([]);
});

test("a column that is hidden while it is empty is shown from its first value on", async () => {
  const zib = await openTable();
  await zib("r1").addToPortal("table", { placeAmongItems: true });
  await zib("table").updateHiddenColumns([{ zibId: "p", type: HideColumn.HIDE_IF_EMPTY }]);
  // Reads the table anew at each call, so the result for the empty cell has to be kept in before
  // until the cell is filled.
  const isShown = () => getTableData(zib("table"))!.visible.includes(zib("p"));
  await zib("c2").update({ value: [] });
  const before = isShown();
  await zib("c2").update({ value: ["first"] });
  expect([before, isShown()]).toEqual([false, true]);
});

test("only the table around a tag can be one card; its columns then make cards, and none when it stops", async () => {
  const zib = await openTable();
  // A missing direction may be null or undefined; toEqual tells these apart inside an array, so
  // both become undefined.
  const cards = () => ["p", "q"].map((id) => zib(id).generate_cards_for_column ?? undefined);
  await zib("other").setTableTestShowEntireTable("show_entire_table");
  expect([zib("other").hasPowerup(CardCluster), cards()]).toEqual([false, [undefined, undefined]]);
  await zib("table").setTableTestShowEntireTable("show_entire_table");
  expect([zib("table").hasPowerup(CardCluster), cards()]).toEqual([true, ["forward", "forward"]]);
  expect(zib("c1").getFlashcardDirection()).toBe("front");
  await zib("table").setTableTestShowEntireTable("none");
  expect([zib("table").hasPowerup(CardCluster), cards()]).toEqual([false, [undefined, undefined]]);
  // Both portals show the tag, yet the cell leads to the one that holds it, also after the card is
  // gone.
  expect((await zib("c1").getAssociatedTableForTableCell())?._id).toBe("table");
});

test("a card of the whole table shows each row with its cells in the order of the columns", async () => {
  const zib = await openTable();
  for (const id of ["r1", "r2"]) await zib(id).addToPortal("other", { placeAmongItems: true });
  await zib("other").setSearchPortalColumnOrder({ p: { f: "a0" }, q: { f: "a1" } });
  // Collapsing counts within the portal other. c1 stays open there, so its line is expected right
  // after it.
  for (const id of ["c1", "c2"])
    await zib(id)
      .portalContext("other")
      .setIsCollapsed(id === "c2");
  const ids = idsOf(await zib("other").allDescendantsAsyncForTableCluster(zib("other")))!;
  // Starts at r1 wherever it stands, so the order of the rows is left open. Four ids are r1, its
  // cells c2 and c1, and the line; the fifth is for r2.
  const ofFirstRow = ids.slice(ids.indexOf("r1"), ids.indexOf("r1") + 4);
  expect([ofFirstRow, ids.length]).toEqual([["r1", "c2", "c1", "line"], 5]);
});

test("a row was edited when a line in one of its cells was", async () => {
  const zib = await openTable();
  const before = (await zib("r1").getTableRowLastUpdatedTimeAsync())!;
  // A second past the latest time of the row, so the line is surely the newest without any
  // waiting.
  await zib("line").update({ "key,u": before + 1000 });
  expect(await zib("r1").getTableRowLastUpdatedTimeAsync()).toBe(before + 1000);
});

test("a table made from texts, and a copy of it with rows and columns of its own", async () => {
  const zib = await openOutline("copy", { copy: { type: 4 } });
  const rows = [{ isHeader: true, cells: ["Name", "Age"] }, { cells: ["Ann", "7"] }, { cells: ["Bob", ""] }];
  const table = await createSimpleTableFromRows(rows, zib("copy").owner);
  await zib("copy").copyOtherPortal(table);

  // Checks the structure of a portal on the way to its texts. The tag has to be a child of the
  // portal asked about, so table and copy cannot pass with one shared tag.
  const textsOf = async (portal: ZibObject) => {
    const tag = (await portal.getTagForSearchPortalAsync())!;
    const columns = await tag.slotsOfThisTagAsync();
    expect([tag.isTagStoredInTable(), tag.parent]).toEqual([true, portal._id]);
    // The tag comes first in the order, as the column of names, and the slots follow.
    expect(Object.keys(portal.getTableColumnOrder())).toEqual([tag, ...columns].map(({ _id }) => _id));
    const shown = await portal.directlyIncludedZibSortedAsync();
    expect(shown.every((row) => row.typeParentsInclude(tag._id))).toBe(true);
    return [columns.map(({ key }) => key), ...shown.map((row) => columns.map(({ _id }) => row.getSlotValue(_id)))];
  };
  // The header row turned into the columns and is no row. The empty age of Bob is read as
  // undefined, not as an empty text.
  const expected = [
    [["Name"], ["Age"]],
    [["Ann"], ["7"]],
    [["Bob"], undefined],
  ];
  expect([await textsOf(table), await textsOf(zib("copy"))]).toEqual([expected, expected]);
});
