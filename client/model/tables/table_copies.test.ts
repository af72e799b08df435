/*
 * Checks what copies of a table take along and what they leave alone, and also how tables are
 * resized, retyped and converted from their older form. Most tests start from openDocument, change
 * the outline with the model's own methods, make a copy and then look at the notes of both tables.
 * Copies get new ids, so rows and columns are matched by their names. Data of a table has to be
 * loaded before getTableData or cellsOfRow can answer from memory.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { EmbeddedSearchKind, FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { createBlankTable, createTableOfTag } from "./new_tables.ts";
import { convertPre119TagTableToStandalone, linesBesideTable, standsInItsTag } from "./old_tables.ts";
import { forgetRemovedRows, writeCells } from "./row_writing.ts";
import { copyTableInto, duplicateTable } from "./table_copies.ts";
import { cellsOfRow, getTableData, loadTableData, rowsOfTable, textsOfTable } from "./table_data.ts";
import { cellsOfColumn, duplicateTableColumn, orderColumns, resizeSimpleTable, setColumnType } from "./table_edits.ts";

// Errors written to the console are swallowed in these tests, so one that explains a failure shows
// only when the spy is taken out.
beforeEach(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

/**
 * The table stands below "doc", next to "line", and has three columns: the tag for the names and
 * two properties. Its first row is Emma with Austen in columns[1]; the rows after it stay blank.
 */
async function openDocument(isSimple: boolean) {
  const zib = await openOutline("doc\n  line");
  const table = await createBlankTable(zib("doc"), 0, isSimple);
  await loadTableData(table);
  const { tag, columns } = getTableData(table)!;
  const [rowId] = rowsOfTable(table);
  await writeCells(table, [
    { rowId: rowId!, columnId: tag._id, text: ["Emma"] },
    { rowId: rowId!, columnId: columns[1]!._id, text: ["Austen"] },
  ]);
  return { zib, table: table.refind()!, tag, columns };
}

/**
 * Resolves to the rows that the table includes, not to a single one, so callers pick theirs by key
 * or position.
 */
const firstRow = (table: ZibObject) => table.refind()!.directlyIncludedZibAsync();
/**
 * The name comes first, then the cells from the oldest to the newest, which need not be the order
 * of the columns. The children of the row must be in memory.
 */
const textsOf = (row: ZibObject) => [row.key, ...[...cellsOfRow(row).cells.values()].map(({ value }) => value)];

test.each([true, false])("a copy with contents has notes of its own (simple: %s)", async (isSimple) => {
  const { zib, table, tag } = await openDocument(isSimple);
  const copy = await duplicateTable(table, "contents");
  await loadTableData(copy);
  const data = getTableData(copy)!;
  expect(data.tag._id).not.toBe(tag._id);
  const emma = (await firstRow(copy)).find(({ key }) => key?.[0] === "Emma")!;
  expect(textsOf(emma)).toEqual([["Emma"], ["Austen"]]);
  // The cell names the column of the copy.
  expect([...cellsOfRow(emma).cells.keys()]).toEqual([data.columns[1]!._id]);
  // Renaming the row in the copy must not reach the original, which would happen if both tables
  // showed the same note.
  await emma.update({ [ZibFieldKeys.KEY]: ["Persuasion"] });
  expect(zib(rowsOfTable(table)[0]!).key).toEqual(["Emma"]);
});

test("a copied table comes as it was, though cells were emptied, rows removed and lines written since", async () => {
  const { zib, table, tag, columns } = await openDocument(false);
  await setColumnType(columns[1]!, FieldType.SINGLE_SELECT);
  const [emma, persuasion] = rowsOfTable(table);
  // What was on the clipboard before the changes below. Only the first entry carries columnIds,
  // and the cells of the others are matched to them by position. "Persuasion" was never written
  // into the document: it exists only in this text.
  const rows = [
    { isHeader: true, cells: textsOfTable(table)[0]!, columnIds: columns.map(({ _id }) => _id) },
    { id: emma!, cells: [["Emma"], ["Austen"], []] },
    { id: persuasion!, cells: [["Persuasion"], ["Austen"], []] },
  ];
  // Now three copied cells differ from the table: the author of Emma, which is emptied here, and
  // the name and author of the row removed below. The empty third cells equal what is there and
  // are not written.
  await writeCells(table, [{ rowId: emma!, columnId: columns[1]!._id, text: [] }]);
  await createChildZib(zib(emma!), { key: ["read"] });
  await zib(persuasion!).remove("test");

  const copy = await createChildZib(zib("doc"));
  expect(await copyTableInto(copy, table.refind()!, rows)).toBe(true);
  await loadTableData(copy);
  const author = getTableData(copy)!.columns[1]!;
  expect([author._id === columns[1]!._id, author[ZibFieldKeys.FIELD_TYPE]]).toEqual([false, FieldType.SINGLE_SELECT]);
  const [option] = await author.childrenZibAsync();
  const filled = (await firstRow(copy)).filter(({ key }) => key?.length);
  const authors = filled.map((row) => cellsOfRow(row).cells.get(author._id)?.value);
  expect(filled.map(({ key }) => key)).toEqual([["Emma"], ["Persuasion"]]);
  // Both rows must point to one option. The copied cells hold the plain word "Austen", which has
  // to be turned into an option of the new column, and a second option of that name would break
  // this.
  expect(authors).toEqual([1, 2].map(() => [expect.objectContaining({ _id: option!._id })]));
  expect((await filled[0]!.childrenZibAsync()).map(({ key }) => key)).toContainEqual(["read"]);

  // With a copied column gone, copyTableInto answers false before it writes anything. The tag is
  // still there, so the missing column alone is the cause.
  await columns[1]!.remove("test");
  expect(tag.refind()).toBeDefined();
  expect(await copyTableInto(await createChildZib(zib("doc")), table.refind()!, rows)).toBe(false);
});

test("a row that a filter hides since the table was copied keeps its back and the lines in its cells", async () => {
  const { zib, table, tag, columns } = await openDocument(false);
  const [emma, above] = rowsOfTable(table).map(zib);
  // Emma now stands below another row, not directly below the tag, so she is found only by looking
  // through all her ancestors.
  await emma!.setParent(above!);
  await emma!.update({ [ZibFieldKeys.VALUE]: ["a novel"] });
  const cell = (await emma!.getSlotChildAsync(columns[1]!._id))!;
  await createChildZib(cell, { key: ["Jane"] });
  await loadTableData(table);
  // The first line of texts holds the column names and is cut off, which makes index i fit
  // rowsOfTable. With no header among the copied rows, the first row has to carry the columnIds.
  const [first, ...others] = textsOfTable(table)
    .slice(1)
    .map((cells, i) => ({ id: rowsOfTable(table)[i]!, cells }));
  await forgetRemovedRows(table, [emma!._id], { areOnlyUntagged: true });
  const copy = await createChildZib(zib("doc"));
  const copied = [{ ...first!, columnIds: columns.map(({ _id }) => _id) }, ...others];
  expect(await copyTableInto(copy, table.refind()!, copied)).toBe(true);
  // The tag of the copy is looked up by its name among the children, joined to a string because
  // keys are arrays.
  const [tagOfCopy] = (await copy.childrenZibAsync()).filter(({ key }) => key?.join() === tag.key?.join());
  const row = (await tagOfCopy!.allDescendantsAsync()).find(({ value }) => value?.[0] === "a novel")!;
  expect(row.key).toEqual(["Emma"]);
  expect((await row.allDescendantsAsync()).map(({ key }) => key)).toContainEqual(["Jane"]);
});

test("rows of other documents are copied once, with their values for the new columns", async () => {
  const { zib, table, tag, columns } = await openDocument(false);
  const [emma] = (await firstRow(table)).filter(({ key }) => key?.[0] === "Emma");
  await emma!.setParent(zib("doc"));
  // The line becomes a row below the row Emma, and both stand outside the tag. Copying Emma brings
  // the line along, so it must not be copied again as a row of its own.
  await zib("line").setParent(emma);
  await zib("line").addTypeParent(tag);
  await table.refind()!.runSearchPortalQuery({ forceRun: true });
  const count = rowsOfTable(table.refind()!).length;

  const copy = await duplicateTable(table.refind()!, "contents");
  await loadTableData(copy);
  const rows = await firstRow(copy);
  expect(rows).toHaveLength(count);
  const copied = rows.find(({ key }) => key?.[0] === "Emma")!;
  // The copied cell has to name the new column. If it still named the old one, cellsOfColumn would
  // also find two cells for the original instead of one.
  expect([...cellsOfRow(copied).cells.keys()]).toEqual([getTableData(copy)!.columns[1]!._id]);
  expect(await cellsOfColumn(zib(columns[1]!._id))).toHaveLength(1);
  expect(rowsOfTable(table.refind()!)).toHaveLength(count);
});

test("a row that stands in something private is private in the copy, and so is a private column", async () => {
  const { zib, table, tag, columns } = await openDocument(false);
  const secret = await createChildZib(zib("doc"), { key: ["secret"] });
  await secret.setIsPrivate(true);
  const [emma] = (await firstRow(table)).filter(({ key }) => key?.[0] === "Emma");
  await emma!.setParent(secret);
  const copy = await duplicateTable(table.refind()!, "contents");
  const rows = await firstRow(copy);
  const isPrivate = (row: ZibObject) => row.getHasAncestorWithPrivatePowerup();
  // Only Emma stood in something private. The copy stands in the open, so her copy needs the mark
  // itself, while the other rows must not get it.
  expect(rows.filter(isPrivate).map(({ key }) => key)).toEqual([["Emma"]]);

  await columns[1]!.setIsPrivate(true);
  await loadTableData(table);
  expect((await duplicateTableColumn(table, columns[1]!)).getDirectlyHasPrivatePowerup()).toBe(true);
  expect(isPrivate(tag)).toBe(false);
});

test("a copy has the columns in the order of the original, and names its own template", async () => {
  const { table, tag, columns } = await openDocument(false);
  const [name, first, second] = columns;
  await orderColumns(table, [name!, second!, first!]);
  const template = await createChildZib(tag, { key: ["template"] });
  await tag.setAutoActivateTemplateForTag(template._id);
  const copy = await duplicateTable(table, "structure");
  await loadTableData(copy);
  const data = getTableData(copy)!;
  expect(data.columns.slice(1).map(({ key }) => key)).toEqual([second!.key, first!.key]);
  // Searching the whole tag as text catches the old template's id in whichever field it might be
  // left.
  expect(JSON.stringify(data.tag)).not.toContain(template._id);
});

test("the copy of a row that is the page of a day is none: that day would take it in", async () => {
  const { table } = await openDocument(false);
  const [row] = await firstRow(table);
  await row!.setPowerupPropertyAsEnum("d", "d", "2027-03-09");
  const copy = await duplicateTable(table, "contents");
  const [copied] = await firstRow(copy);
  expect([copied!.key, copied!.hasPowerup("d"), copied!.getPowerupProperty("d", "d")]).toEqual([
    row!.key,
    false,
    undefined,
  ]);
});

test("a copy of the columns has no rows, and another view has the same ones", async () => {
  const { table, tag } = await openDocument(false);
  const copy = await duplicateTable(table, "structure");
  await loadTableData(copy);
  // The three columns are the tag and its two properties.
  expect([rowsOfTable(copy), getTableData(copy)!.columns.length]).toEqual([[], 3]);
  const view = await duplicateTable(table, "view");
  await loadTableData(view);
  expect([rowsOfTable(view), getTableData(view)!.tag._id]).toEqual([rowsOfTable(table), tag._id]);
});

test("a simple table that is made smaller keeps every row and column that holds something", async () => {
  const { table, zib } = await openDocument(true);
  // The row of column names counts as one, hence the added 1; hidden columns do not count.
  const size = () => [rowsOfTable(table.refind()!).length + 1, getTableData(table.refind()!)!.visible.length];
  await resizeSimpleTable(table, { rows: 6, columns: 5 });
  expect(size()).toEqual([6, 5]);
  await resizeSimpleTable(table, { rows: 1, columns: 1 });
  // Asked for 1 by 1, the table stops at 2 by 2: the names and the row Emma, the first column and
  // the one with Austen.
  expect(size()).toEqual([2, 2]);

  await resizeSimpleTable(table, { rows: 4, columns: 3 });
  await setColumnType(getTableData(table.refind()!)!.visible[2]!, FieldType.DEFINITION);
  // A definition is stored on the row itself, not in a cell. It has to keep both its row and the
  // definition column, which gives 3 by 3 below.
  await zib(rowsOfTable(table.refind()!)[1]!).update({ [ZibFieldKeys.VALUE]: ["a definition"] });
  await resizeSimpleTable(table, { rows: 1, columns: 1 });
  expect(size()).toEqual([3, 3]);
});

test("a table of an older version takes in the tag below which it stood, unless that has lines besides", async () => {
  const { zib, tag } = await openDocument(false);
  await tag.setParent(zib("doc"));
  const table = await createTableOfTag(tag, 0, tag);
  await table.update({ [ZibFieldKeys.EMBEDDED_SEARCH_ID]: EmbeddedSearchKind.TYPE_CHILD });
  // The tag already has rows and columns below it, and these do not count as lines besides the
  // table.
  expect(await linesBesideTable(table)).toEqual([]);
  await zib("line").setParent(tag);
  expect(await linesBesideTable(table)).toHaveLength(1);

  expect(await standsInItsTag(table)).toBe(true);
  await convertPre119TagTableToStandalone(table, { home: zib("doc") });
  // The nesting is turned round: the tag held the table before, and now the table stands in "doc"
  // and holds the tag.
  expect([zib(table._id).parent, zib(tag._id).parent]).toEqual(["doc", table._id]);
});

test("a copy of an older table shows its own rows", async () => {
  const { zib, tag } = await openDocument(false);
  await tag.setParent(zib("doc"));
  const table = await createTableOfTag(tag, 0, tag);
  await table.update({ [ZibFieldKeys.EMBEDDED_SEARCH_ID]: EmbeddedSearchKind.TYPE_CHILD });
  // Counted before copying, because the copy is put behind the table and so below this same tag.
  const before = (await tag.allDescendantsAsync()).length;
  const copy = await duplicateTable(zib(table._id), "contents");
  await loadTableData(copy);
  const tagOfCopy = getTableData(zib(copy._id))!.tag;
  expect(tagOfCopy.parent).toBe(copy._id);
  expect((await tagOfCopy.typeChildrenZibAsync()).map(({ parent }) => parent)).toEqual(Array(3).fill(tagOfCopy._id));
  expect((await copy.allDescendantsAsync()).length).toBe(before);
});

test("who only looks at another type of a column finds the options as they were", async () => {
  const { table, columns, zib } = await openDocument(false);
  const [column, rowId] = [columns[1]!, rowsOfTable(table)[0]!];
  await setColumnType(column, FieldType.MULTI_SELECT);
  // A function, so that the cell is read anew after each change of type.
  const optionOf = () => cellsOfRow(zib(rowId)).cells.get(column._id)!.value;
  const before = optionOf();
  await setColumnType(zib(column._id), FieldType.TEXT);
  await setColumnType(zib(column._id), FieldType.MULTI_SELECT);
  expect(optionOf()).toEqual(before);
  // Equal values alone would not show a second, unused option left behind by the way back from
  // text.
  expect(zib(column._id).childrenZibLazy()).toHaveLength(1);
});
