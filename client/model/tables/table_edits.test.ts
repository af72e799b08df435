/*
 * Checks what table edits leave behind by running them against real notes and reading back what
 * cells, rows and options then hold. openTable builds a table of three rows and three columns next
 * to a note called "other", and returns functions that look up its parts anew at each call. The
 * tests read the result as lines of text, as on screen, or directly from the cells where
 * references, copies or order matter. A step often undoes the one before it, because much of what
 * is checked is that a change of type, sort or name can be taken back without loss. Columns are
 * counted with the tag's own column in first place, although that one is hidden in a new table.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { FieldType, GenerateCards, SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { removeZibs } from "../removal/removal.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { toDayText } from "../todos/calendar_days.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { dayInText } from "./day_in_text.ts";
import { createSimpleTableFromRows } from "./new_tables.ts";
import { orderRows, writeCells } from "./row_writing.ts";
import { cellsOfRow, getTableData, loadTableData, rowsOfTable } from "./table_data.ts";
import {
  addTableColumn,
  addTableRows,
  cellsOfColumn,
  duplicateTableColumn,
  nameRowsByFirstColumn,
  orderColumns,
  removeTableColumn,
  setColumnType,
  setTableSort,
  valueFromText,
} from "./table_edits.ts";
import { autofillOptionBudget, cellsWithOption, optionsForCells, removeOption, renameOption } from "./table_options.ts";
import { mergeTwinCells } from "./twin_cells.ts";

// console.error does nothing during the tests, so a fault that is only logged neither shows in the
// output nor fails a test.
beforeEach(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

/** Rows a b c, d e f and g h i below the header 1 2 3. */
async function openTable() {
  // The note "other" stands outside the table. Tests use it as a sentence that refers to cells, or
  // as a far-away row.
  const zib = await openOutline("other");
  // Each string is spread into letters, so "abc" gives the cells a, b and c. The first string
  // becomes the header.
  const rows = ["123", "abc", "def", "ghi"].map((cells, i) => ({ isHeader: i === 0, cells: [...cells] }));
  const made = await createSimpleTableFromRows(rows, zib("other").owner);
  // Later lookups call getTableData without waiting for it and rely on a result, so the data have
  // to be loaded first.
  await loadTableData(made);
  // Looked up again at each call, so that a test sees the table as it is after its last change.
  const table = () => made.refind()!;
  // Finds by the first piece of the name and takes the first match in column order. A test that
  // renames or removes a column, or reads it afterwards, keeps its id instead. Beside a copy of
  // the same name this still finds the original, since a copy stands behind it.
  const column = (name: string) => getTableData(table())!.columns.find(({ key }) => key?.[0] === name)!;
  // Counts among the rows shown at the moment of the call. After rows are added, sorted, merged or
  // hidden, the same number may mean another row, which is why some tests keep the rows they began
  // with.
  const row = (at: number) => zib(rowsOfTable(table())[at]!);
  // Only plain words are spelled out. A reference, an image or a formatted piece becomes one "@".
  const textOf = (richText: ZibObject["key"]) =>
    richText?.map((item) => (typeof item === "string" ? item : "@")).join("");
  /** As on screen. */
  const texts = () => {
    // The names of the rows belong to the tag's column and are left out even when it is visible.
    // Cells are joined by one space and an empty cell gives an empty string, so two spaces in a
    // row mean an empty cell between two others.
    const { tag, visible } = getTableData(table())!;
    const slots = visible.filter(({ _id }) => _id !== tag._id);
    const cells = rowsOfTable(table()).map((id) => slots.map(({ _id }) => cellsOfRow(zib(id)).cells.get(_id)?.value));
    return [slots.map(({ key }) => textOf(key)), ...cells.map((line) => line.map((text) => textOf(text) ?? ""))].map(
      (line) => line.join(" "),
    );
  };
  /** Of one column, from its first row on. */
  const cellsIn = (columnId: string) => ({
    // The first text goes to row 0, the second to row 1 and so on, as plain words like typed ones.
    write: (...written: string[]) =>
      writeCells(
        table(),
        written.map((text, at) => ({ rowId: row(at)._id, columnId, text: [text] })),
      ),
    // Reads the stored rich text, so references to options can be compared by their ids.
    values: () => [0, 1, 2].map((at) => row(at).getSlotValue(columnId)),
  });
  return { table, cellsIn, column, row, texts, zib };
}

test("columns and rows move to the place that was asked for, also past hidden ones", async () => {
  const { table, column, texts } = await openTable();
  const [first, second, third] = [column("1"), column("2"), column("3")];
  // The present entries are passed along, since the tag's column is hidden by one of them and
  // would appear otherwise.
  await table().updateHiddenColumns([...table().getTableHiddenColumns(), { zibId: second._id, type: "hide" }]);
  // The hidden column is placed between 1 and the end of the list too. Its place must not shift
  // the visible ones: 3, 1, 2 without 2 is "3 1".
  await orderColumns(table(), [getTableData(table())!.tag, third, first, second]);
  const [a, d, g] = rowsOfTable(table());
  await orderRows(table(), [g!, a!, d!]);
  expect(texts()).toEqual(["3 1", "i g", "c a", "f d"]);
});

test("an order that was made by hand comes back when the last sort goes, also behind a filter", async () => {
  const { table, row } = await openTable();
  const [a, d, g] = [row(0)._id, row(1)._id, row(2)._id];
  // Only the number of entries matters for keeping places, so the ids need not belong to real
  // columns.
  const sortBy = (...columns: string[]) =>
    setTableSort(
      table(),
      columns.map((zibId) => ({ id: zibId, zibId, order: SortDirection.ASCENDING })),
    );
  // A row's entry holds its place under "d", under "w" while a filter hides it, and under "o" the
  // place it had before the sort.
  const included = (id: string, part: string) => fieldPath(ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB, id, part);
  const keyOf = (id: string) => table()[ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]![id]!;
  await orderRows(table(), [d, g, a]);
  // The first sort copies the places of d, g, a into "o".
  await sortBy("one");
  // Moves the rows as a sort would. Only "d" changes, and "o" still holds the order made by hand.
  await orderRows(table(), [a, d, g]);
  // From one sort to another nothing is copied. If it were, the sorted order a, d, g would replace
  // the one made by hand.
  await sortBy("one", "two");
  // This row comes during the sort and has no former place, so it has to end up behind the three
  // others, though it is added at the top.
  const [added] = await addTableRows(table(), 0);
  // As a filter leaves it.
  await table().update({ [included(d, "d")]: false, [included(d, "w")]: keyOf(d).d });
  // Without entries the former places are written back: for g and a into "d", for the hidden row
  // into "w", where it keeps waiting.
  await sortBy();
  expect(rowsOfTable(table())).toEqual([g, a, added!._id]);
  // The filter lets the row in again with the place that waited in "w", and it stands first, as it
  // did before the sort.
  await table().update({ [included(d, "d")]: keyOf(d).w, [included(d, "w")]: undefined });
  expect(rowsOfTable(table())).toEqual([d, g, a, added!._id]);

  // Nothing is left of them for tables that were sorted before places were kept.
  await orderRows(table(), [a, g, d]);
  // Writes the sort directly, past setTableSort, so no places are copied. When it ends there is
  // nothing to restore and the present order holds. Had an "o" been left from the first part, d
  // would come first here.
  await table().update({ [ZibFieldKeys.TABLE_SORT]: [{ id: "1", zibId: "one", order: SortDirection.ASCENDING }] });
  await sortBy();
  expect(rowsOfTable(table())).toEqual([a, g, d, added!._id]);
});

test("the rows of a pasted table are named by their first cells, unless these hold lines", async () => {
  const { table, column, texts } = await openTable();
  const [cell] = await cellsOfColumn(column("1"));
  // One cell with something below it is enough to stop the naming of all rows, as the line could
  // not go into a name.
  const line = await createChildZib(cell!, { key: ["line"] });
  await nameRowsByFirstColumn(table());
  expect(texts()[0]).toBe("1 2 3");
  await removeZibs([line], RemoveReason.TEST);
  // Now the names come from the cells a, d, g. The column is removed and its title goes to the
  // tag, so only "2 3" is left in the header.
  await nameRowsByFirstColumn(table());
  const names = (await table().directlyIncludedZibSortedAsync()).map(({ key }) => key);
  expect([names, texts()]).toEqual([
    [["a"], ["d"], ["g"]],
    ["2 3", "b c", "e f", "h i"],
  ]);
});

test("a sentence says who stands in a row without a name, and goes on when the row gets one or goes", async () => {
  const { table, column, row, zib } = await openTable();
  // Two cells are from the column that will turn into names, the third is from one that stays. The
  // first two references have to move to the rows, the third must not.
  const named = [
    await row(0).getSlotChildAsync(column("1")._id),
    await row(1).getSlotChildAsync(column("1")._id),
    await row(2).getSlotChildAsync(column("3")._id),
  ];
  const text = named.flatMap((cell) => [...RichTextStore.createRichTextWithSingleReference(cell!), " "]);
  await zib("other").update({ [ZibFieldKeys.KEY]: text });
  const sentence = () => RichTextStore.toString(zib("other").key, { knowledgeBaseId: zib("other").owner }).trim();
  expect(sentence()).toBe("a d i");
  await nameRowsByFirstColumn(table());
  // The sentence follows this new name only if its reference points to the row by now and no
  // longer to the removed cell.
  await row(0).update({ [ZibFieldKeys.KEY]: ["Anna"] });
  // What stands in a column of a named row is called like the column.
  expect(sentence()).toBe("Anna d 3");
  // Without a name for the row, the cell is called by its own text again, and this text outlasts
  // the removal of the row.
  await row(2).update({ [ZibFieldKeys.KEY]: [] });
  await removeZibs([row(2)], RemoveReason.TEST);
  expect(sentence()).toMatch(/^Anna d .*i$/);
});

test("values stand above what is written in a row, in the order of the columns, whichever was filled in first", async () => {
  const { table, column } = await openTable();
  const [note] = await addTableRows(table(), 3);
  // Written before there is any cell, so the values cannot come to stand above it merely by being
  // made first.
  await createChildZib(note!, { key: ["written"] });
  const ids = ["1", "2", "3"].map((name) => column(name)._id);
  // The order of filling in is 3, 1, 2, and it goes through both ways of writing, writeCells and
  // setSlotValue.
  await writeCells(table(), [{ rowId: note!._id, columnId: ids[2]!, text: ["c"] }]);
  await note!.setSlotValue(ids[0]!, ["a"]);
  await writeCells(table(), [{ rowId: note!._id, columnId: ids[1]!, text: ["b"] }]);
  // A cell shows its value. An ordinary line has none and shows its own words.
  expect(note!.childrenZibLazy().map(({ key, value }) => value?.[0] ?? key?.[0])).toEqual(["a", "b", "c", "written"]);
});

test("a copied table has the widths of its original, also where nobody had drawn any", async () => {
  const zib = await openOutline("other");
  const rows = [{ cells: ["a", "b"], widths: [300, null] }];
  const made = await createSimpleTableFromRows(rows, zib("other").owner);
  // The column without a drawn width gets no entry at all, not one with an empty width.
  expect(Object.values(made.refind()![ZibFieldKeys.TABLE_WIDTH] ?? {})).toEqual([{ w: 300 }]);
});

test("a row that a filter hides gets its name too", async () => {
  const { table, row, texts } = await openTable();
  const [first, second, third] = [row(0), row(1), row(2)];
  // The row leaves the table's list but keeps its tag, and through the tag nameRowsByFirstColumn
  // finds it. If it were passed over, its "g" would be lost with the removed column.
  const { [third._id]: _, ...included } = table()[ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]!;
  await table().update({ [ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]: included });
  expect(rowsOfTable(table())).toEqual([first._id, second._id]);
  await nameRowsByFirstColumn(table());
  expect(texts()).toEqual(["2 3", "b c", "e f"]);
  expect([first, second, third].map((each) => each.refind()!.key)).toEqual([["a"], ["d"], ["g"]]);
});

test("a first column with options stays, since they would go with it", async () => {
  const { table, column, texts } = await openTable();
  await setColumnType(column("1"), FieldType.SINGLE_SELECT);
  await nameRowsByFirstColumn(table());
  // As a column of texts it still has its options as children, and these alone stop the naming
  // this time.
  await setColumnType(column("1"), FieldType.TEXT);
  await nameRowsByFirstColumn(table());
  expect(texts()).toEqual(["1 2 3", "a b c", "d e f", "g h i"]);
});

test("a look at another type of column changes no cell, and its options are found again", async () => {
  const { table, cellsIn, column, row } = await openTable();
  const { _id: columnId } = column("1");
  // A formatted piece is an object and no plain string, so it cannot become the name of an option
  // and the cell is passed over both ways.
  const formatted = [{ i: "m" as const, text: "d", b: true as const }];
  await writeCells(table(), [{ rowId: row(1)._id, columnId, text: formatted }]);
  const { values } = cellsIn(columnId);
  await setColumnType(column("1"), FieldType.SINGLE_SELECT);
  const chosen = values();
  expect(chosen).toEqual([[expect.objectContaining({ i: "q" })], formatted, [expect.objectContaining({ i: "q" })]]);
  await setColumnType(column("1"), FieldType.TEXT);
  expect(values()).toEqual([["a"], formatted, ["g"]]);
  await setColumnType(column("1"), FieldType.SINGLE_SELECT);
  // Equal down to the ids: the words find the options made the first time, and no second ones are
  // created.
  expect(values()).toEqual(chosen);
});

test("texts that list options or answer yes or no have the same meaning in a column of these", async () => {
  const { cellsIn, column } = await openTable();
  const { _id: columnId } = column("1");
  const { write, values } = cellsIn(columnId);
  // "Anna, Ben" is a list, because joining its parts gives the same text again. "12,50" would come
  // back as "12, 50", so it becomes one option.
  await write("Anna, Ben", "12,50", "Ben");
  await setColumnType(column("1"), FieldType.MULTI_SELECT);
  const chosen = values();
  expect(chosen.map((value) => value?.length)).toEqual([2, 1, 1]);
  // Ben from the list and Ben alone are one option.
  expect(chosen[0]![1]).toEqual(chosen[2]![0]);
  await setColumnType(column("1"), FieldType.TEXT);
  expect(values()).toEqual([["Anna, Ben"], ["12,50"], ["Ben"]]);
  await setColumnType(column("1"), FieldType.MULTI_SELECT);
  expect(values()).toEqual(chosen);
  const person = await column("1").getOrCreatePropertyOptionWithText(["Berg, Anna"]);
  // An option with this whole name exists, so the comma does not split it.
  expect(await valueFromText(" Berg, Anna", column("1"))).toEqual(person);

  await setColumnType(column("1"), FieldType.TEXT);
  // "1" does not count as an answer when a column is turned, since it may be a number. One such
  // cell keeps the whole column as it is.
  await write("TRUE", "false", "1");
  await setColumnType(column("1"), FieldType.CHECKBOX);
  expect(values()).toEqual([["TRUE"], ["false"], ["1"]]);
  await setColumnType(column("1"), FieldType.TEXT);
  // With "x" in place of "1" all three are answers, and spaces around them do not matter.
  await write("TRUE", "false", " x");
  await setColumnType(column("1"), FieldType.CHECKBOX);
  expect(values()).toEqual([["Yes"], ["No"], ["Yes"]]);
  expect(await valueFromText("WAHR", column("1"))).toEqual(["WAHR"]);
});

test("options are found by names with commas and in small letters, and texts come back as they were written", async () => {
  const { cellsIn, column, row } = await openTable();
  const { _id: columnId } = column("1");
  const { write, values } = cellsIn(columnId);
  // Turning a column goes by exact names, so "done" and "Done" stay apart. The two spaces in "x,
  // y" would not survive splitting and joining, so it becomes one option.
  await write("done", "Done", "x,  y");
  await setColumnType(column("1"), FieldType.MULTI_SELECT);
  expect(new Set(values().map((value) => JSON.stringify(value)))).toHaveLength(3);
  await setColumnType(column("1"), FieldType.TEXT);
  expect(values()).toEqual([["done"], ["Done"], ["x,  y"]]);

  const { _id: otherId } = column("2");
  await setColumnType(column("2"), FieldType.MULTI_SELECT);
  const read = (text: string) => valueFromText(text, column("2"));
  // The semicolon separates here, so the commas stay inside the names. Reading typed text, unlike
  // turning a column, ignores capitals.
  const persons = await read("Berg, Anna; Lee, Ben");
  expect([persons.length, await read("berg, anna"), await read("LEE, BEN")]).toEqual([2, [persons[0]], [persons[1]]]);
  await row(0).setSlotValue(otherId, persons);
  await setColumnType(column("2"), FieldType.TEXT);
  // Names with commas are joined by semicolons; with commas the text would be read as four names.
  expect(row(0).getSlotValue(otherId)).toEqual(["Berg, Anna; Lee, Ben"]);
  await setColumnType(column("2"), FieldType.MULTI_SELECT);
  expect(row(0).getSlotValue(otherId)).toEqual(persons);
});

test("a first column with cards stays, since their answers would go with it", async () => {
  const { table, column, texts } = await openTable();
  await column("1").setColumnGenerateCardsDirection(GenerateCards.FORWARD);
  await nameRowsByFirstColumn(table());
  expect(texts()[0]).toBe("1 2 3");

  // The cards go first, so that only the cloze can be what stops the naming in the second half.
  await column("1").setColumnGenerateCardsDirection(undefined);
  const [cell] = await cellsOfColumn(column("1"));
  await cell!.update({ [ZibFieldKeys.VALUE]: [{ i: "m", text: "a", cId: "cloze" }] });
  await nameRowsByFirstColumn(table());
  expect(texts()[0]).toBe("1 2 3");
});

test("new rows and columns stand where they were made", async () => {
  const { table, texts } = await openTable();
  await addTableRows(table(), 1, 2);
  // Index 2 is the place before column 2, as the hidden column of the tag has index 0 and column 1
  // has index 1.
  await addTableColumn(table(), 2, ["new"]);
  // Each new row has four empty cells, which gives three spaces.
  expect(texts()).toEqual(["1 new 2 3", "a  b c", "   ", "   ", "d  e f", "g  h i"]);
});

test("a copied column has the values, and each row one cell for each column", async () => {
  const { table, column, row, texts } = await openTable();
  await duplicateTableColumn(table(), column("2"));
  expect(texts()).toEqual(["1 2 2 3", "a b b c", "d e e f", "g h h i"]);
  // Counts the stored children as well, since a second cell for the same column would not show in
  // the texts.
  expect(row(0).childrenZibLazy()).toHaveLength(4);
});

test("the copy of a column of definitions is one of texts, since a row has one definition", async () => {
  const { table, column, row, texts } = await openTable();
  await setColumnType(column("1"), FieldType.DEFINITION);
  await row(0).update({ value: ["meaning"] });
  const copy = await duplicateTableColumn(table(), column("1"));
  // A definition is stored as the value of the row itself. If the copy were a column of
  // definitions too, this would overwrite "meaning".
  await writeCells(table(), [{ rowId: row(0)._id, columnId: copy._id, text: ["other"] }]);
  expect([texts()[1], row(0).value]).toEqual(["a other b c", ["meaning"]]);
});

test("a column of definitions asks new rows as it asks the others, and leaves notes that have a definition", async () => {
  const { table, column, zib } = await openTable();
  await setColumnType(column("1"), FieldType.DEFINITION);
  await column("1").setColumnGenerateCardsDirection(GenerateCards.BACKWARD);
  const [added] = await addTableRows(table(), 0);
  // This note has its definition before it gets the tag, so it keeps its own direction, while the
  // row added to the table takes that of the column.
  await zib("other").update({ value: ["asked for"] });
  await zib("other").addTypeParent(getTableData(table())!.tag);
  expect([added!, zib("other")].map((row) => row.getFlashcardDirection())).toEqual(["back", "front"]);
});

test("a copied column has options of its own, also those below others, and keeps them without the original", async () => {
  const { table, column, row, zib } = await openTable();
  const original = column("2");
  await setColumnType(original, FieldType.SINGLE_SELECT);
  const [option] = await original.childrenZibAsync();
  // The cell will name an option one level down, so copying only the direct children of the column
  // would leave its reference behind.
  const below = await createChildZib(option!, { key: ["below"] });
  await writeCells(table(), [
    { rowId: row(0)._id, columnId: original._id, text: RichTextStore.createRichTextWithSingleReference(below) },
  ]);
  const copy = await duplicateTableColumn(table(), original);
  // After this the copied cell can only be right if its reference was changed to the copied
  // option, which has to stand below the copy.
  await removeTableColumn(zib(original._id));
  const [reference] = RichTextStore.getZibIdsFromRichText((await row(0).getSlotChildAsync(copy._id))?.value);
  expect(zib(reference!)?.key).toEqual(["below"]);
  expect(await zib(reference!).isDescendantOfAsync(copy)).toBe(true);
});

test("an AI that fills a column gets as many options as it can read", async () => {
  const { column, zib } = await openTable();
  const columnId = column("2")._id;
  await setColumnType(column("2"), FieldType.SINGLE_SELECT);
  const budget = async () => autofillOptionBudget(await optionsForCells(zib(columnId)));
  // Undefined stands for no limit: all three options fit.
  expect(await budget()).toBeUndefined();
  // This option has 45,000 characters. Two short ones remain, yet only one of them is counted as
  // sent.
  await (await zib(columnId).childrenZibAsync())[1]!.update({ key: ["long ".repeat(9000)] });
  expect(await budget()).toEqual({ sentCount: 1, totalCount: 3 });
});

test("an option that is removed leaves all cells, but not the sentences of other notes", async () => {
  const { table, column, row, zib } = await openTable();
  const columnId = column("2")._id;
  await setColumnType(zib(columnId), FieldType.SINGLE_SELECT);
  const [option] = await zib(columnId).childrenZibAsync();
  const below = await createChildZib(option!, { key: ["below"] });
  const reference = RichTextStore.createRichTextWithSingleReference(below);
  // Row 0 names the option and row 1 the one below it. Both count as cells with the option, and
  // both are emptied when it is removed.
  await writeCells(table(), [{ rowId: row(1)._id, columnId, text: reference }]);
  await zib("other").update({ value: ["see ", ...reference] });
  expect(await cellsWithOption(zib(option!._id))).toHaveLength(2);
  await removeOption(zib(option!._id));
  const values = await Promise.all(
    [0, 1, 2].map(async (at) => (await row(at).getSlotChildAsync(columnId))?.value?.length),
  );
  expect(values).toEqual([0, 0, 1]);
  // The words and the reference are both still there, because this note is no cell of the column.
  expect(zib("other").value).toHaveLength(2);
});

test("an option that gets the name of another one becomes one with it", async () => {
  const { table, column, row, zib } = await openTable();
  const columnId = column("2")._id;
  await setColumnType(zib(columnId), FieldType.MULTI_SELECT);
  const names = async () => (await zib(columnId).childrenZibAsync()).map((option) => option.getKeyAsString());
  const [first, second] = await zib(columnId).childrenZibAsync();
  // This row has chosen both options, so after they become one its cell must name it once and not
  // twice.
  const text = [first!, second!].flatMap(RichTextStore.createRichTextWithSingleReference);
  await writeCells(table(), [{ rowId: row(1)._id, columnId, text }]);
  const before = await names();
  await renameOption(second!, first!.getKeyAsString());
  expect(await names()).toEqual(before.toSpliced(1, 1));
  expect(await cellsWithOption(zib(first!._id))).toHaveLength(2);
  expect((await row(1).getSlotChildAsync(columnId))?.value).toHaveLength(1);
});

test("lines in a cell are copied with its column, and go along to where the cell is pasted", async () => {
  const { table, column, row } = await openTable();
  const cellOf = (at: number, name: string) => cellsOfRow(row(at)).cells.get(column(name)._id)!;
  const linesOf = (at: number, name: string) =>
    cellOf(at, name)
      ?.childrenZibLazy()
      .map(({ key }) => key?.[0]);
  const line = await createChildZib(cellOf(0, "1"), { key: ["line"] });
  await createChildZib(cellOf(1, "1"), { key: ["other"] });
  const copy = await duplicateTableColumn(table(), column("1"));
  // Both columns are called "1" until now. The new name makes sure that lookups by "1" mean the
  // original.
  await copy.update({ key: ["copy"] });
  expect((await row(0).getSlotChildAsync(copy._id))?.childrenZibLazy()).toMatchObject([{ key: ["line"] }]);

  // Both are pasted one row further down: the second lies over the first's place.
  const columnId = column("1")._id;
  // Says that a cell gets no text and, where a source is given, the lines of that row's cell. The
  // source is looked up before anything is written.
  const cell = (at: number, from?: number) => ({
    rowId: row(at)._id,
    columnId,
    text: [],
    ...(from !== undefined && { lines: { from: cellOf(from, "1"), areMoved: true } }),
  });
  // The first entry lands on row 1, whose own line is still to go to row 2, and must not destroy
  // it. Row 0 has no source and ends up empty.
  await writeCells(table(), [cell(1, 0), cell(2, 1), cell(0)]);
  expect([0, 1, 2].map((at) => linesOf(at, "1"))).toEqual([[], ["line"], ["other"]]);
  // The line is the same note below another cell, not a copy of it.
  expect(line.refind()?.parent).toBe(cellOf(1, "1")._id);
});

test("days are still there when somebody has only looked at a column as one with options", async () => {
  const { column, row, zib } = await openTable();
  const day = [{ i: "q" as const, _id: zib("other")._id }];
  await setColumnType(column("1"), FieldType.DATE);
  await row(0).setSlotValue(column("1")._id, day);
  // The day is a reference to a note that is no option of the column. It is not plain words
  // either, so neither change of type may translate or drop it.
  await setColumnType(column("1"), FieldType.SINGLE_SELECT);
  await setColumnType(column("1"), FieldType.DATE);
  expect(row(0).getSlotValue(column("1")._id)).toEqual(day);
});

test("an image stays in its cell when the column begins to offer options", async () => {
  const { column, row } = await openTable();
  const image = [{ i: "i" as const, url: "a.png" }];
  await row(0).setSlotValue(column("1")._id, image);
  await setColumnType(column("1"), FieldType.SINGLE_SELECT);
  expect(row(0).getSlotValue(column("1")._id)).toEqual(image);
});

// Only texts with a day, a month and a year count. "3/9/2026" is read with the month first, and a
// text without a year, or a lone number, is no day.
test.each([
  ["2026-03-09", "2026-03-09"],
  ["3/9/2026", "2026-03-09"],
  ["9 March 2026", "2026-03-09"],
  ["March 9th, 2026", "2026-03-09"],
  ["Room 5", undefined],
  ["9 March", undefined],
  ["tomorrow", undefined],
  ["12", undefined],
  ["", undefined],
])("pasted into a column of days, %j is the day %s", async (text, day) => {
  const date = await dayInText(text, "MMMM Do, YYYY");
  expect(date && toDayText(date)).toBe(day);
});

test("a column goes with its values in all notes, and nothing else goes", async () => {
  const { table, column, zib, texts } = await openTable();
  const { tag } = getTableData(table())!;
  await zib("other").addTypeParent(tag, true);
  // The value lies in a note that is no row made with the table. The column finds its cells by the
  // references to it, so this one goes as well.
  await zib("other").setSlotValue(column("2")._id, ["far away"]);
  await removeTableColumn(column("2"));
  expect(texts()).toEqual(["1 3", "a c", "d f", "g i"]);
  expect(zib("other").childrenZibLazy()).toHaveLength(0);
});

test("clearing empties texts and names, and makes no cells", async () => {
  const { table, column, row, texts } = await openTable();
  const { tag } = getTableData(table())!;
  const [made] = await addTableRows(table(), 3);
  await row(0).update({ key: ["name"] });
  const at = (rowId: string, columnId: string) => ({ rowId, columnId, text: [] });
  // The column of the tag stands for the name of the row. The last entry clears a cell that does
  // not exist, and must not create it.
  await writeCells(table(), [at(row(0)._id, tag._id), at(row(0)._id, column("1")._id), at(made!._id, column("1")._id)]);
  expect([row(0).key, texts()[1], made!.childrenZibLazy()]).toEqual([[], " b c", []]);
});

test("looking at another type of a column changes neither its options nor what was chosen", async () => {
  const { table, column, row } = await openTable();
  const colors = column("1");
  await setColumnType(colors, FieldType.MULTI_SELECT);
  const chosen = await valueFromText("Red, Blue", colors);
  await writeCells(table(), [{ rowId: row(0)._id, columnId: colors._id, text: chosen }]);
  const options = async () =>
    (await colors.childrenZibAsync()).map((option) => [option.key, option.getHighlightColor()]);
  const before = await options();
  await setColumnType(colors, FieldType.TEXT);
  await setColumnType(colors, FieldType.MULTI_SELECT);
  expect(row(0).getSlotValue(colors._id)).toEqual(chosen);
  expect(await options()).toEqual(before);
  // "a" is no longer chosen by any cell but remains an option, and the two new ones stand behind
  // the older ones.
  expect(before.map(([name]) => name)).toEqual([["a"], ["d"], ["g"], ["Red"], ["Blue"]]);
});

test("an option without its colour stays so when it is chosen again, and when another one is made", async () => {
  const { table, column, row } = await openTable();
  const colors = column("1");
  await setColumnType(colors, FieldType.SINGLE_SELECT);
  await colors.childrenZibLazy()[0]!.setHighlightColor(undefined);
  // Hands over bare words. Writing them finds the option of that name or makes one, which is where
  // a missing colour could be filled in by mistake.
  const write = (text: string) => writeCells(table(), [{ rowId: row(1)._id, columnId: colors._id, text: [text] }]);
  for (const name of ["a", "new"]) await write(name);
  const areColored = (await colors.childrenZibAsync()).map((option) => [option.key![0], !!option.getHighlightColor()]);
  expect(areColored).toEqual(Object.entries({ a: false, d: true, g: true, new: true }));
});

test("a header that is written like a cell keeps its words, also over a column of options", async () => {
  const { table, column } = await openTable();
  const colors = column("1");
  await setColumnType(colors, FieldType.SINGLE_SELECT);
  // The id of the tag in place of a row means the header, so the words become the title and are
  // not looked up as an option.
  await writeCells(table(), [{ rowId: getTableData(table())!.tag._id, columnId: colors._id, text: ["Colors"] }]);
  expect(colors.refind()?.key).toEqual(["Colors"]);
});

test("lines in a row that begin with the same reference are no cells, and stay as they are", async () => {
  const { column, row, zib } = await openTable();
  const to = (id: string) => ({ i: "q" as const, _id: id });
  // Once with an ordinary note and once with a real column. The key of a cell is the reference
  // alone, so the words behind it make these lines something else.
  for (const id of [zib("other")._id, column("1")._id]) {
    const lines = [
      [to(id), " came"],
      [to(id), " went"],
    ];
    for (const key of lines) await createChildZib(row(0), { key });
    expect(cellsOfRow(row(0)).columnsWithTwins).toEqual([]);
    await mergeTwinCells(row(0), id);
    expect(
      row(0)
        .childrenZibLazy()
        .filter(({ key }) => key?.length === 2),
    ).toHaveLength(2);
    // Shortens the keys to one piece, so that the second round counts only its own two lines.
    for (const line of row(0).childrenZibLazy()) if (line.key?.length === 2) await line.update({ key: ["done"] });
  }
});

test("what two windows have written into one cell is one cell with both texts", async () => {
  const { column, row } = await openTable();
  const slot = column("1");
  // Its cells are made within one millisecond, and the older one comes first.
  const createdAt = Date.now() + 60_000;
  await createChildZib(row(0), { createdAt, key: [{ i: "q", _id: slot._id }], value: ["from elsewhere"] });
  expect(cellsOfRow(row(0)).columnsWithTwins).toEqual([slot._id]);
  await mergeTwinCells(row(0), slot._id);
  expect(row(0).getSlotValue(slot._id)).toEqual(["a", " ", "from elsewhere"]);
  expect(await cellsOfColumn(slot)).toHaveLength(3);
  await setColumnType(column("2"), FieldType.MULTI_SELECT);
  const options = await valueFromText("Red, Blue, Green", column("2"));
  await row(0).setSlotValue(column("2")._id, options.slice(0, 2));
  // Red and Blue stand in the first cell, Blue and Green in this one. Merged, each option may
  // appear once, so a plain joining of both would fail.
  await createChildZib(row(0), { createdAt, key: [{ i: "q", _id: column("2")._id }], value: options.slice(1) });
  await mergeTwinCells(row(0), column("2")._id);
  expect(row(0).getSlotValue(column("2")._id)).toEqual(options);
});

test("of two numbers in one cell both stay, and the table shows that of the row that takes in the other", async () => {
  const { column, row } = await openTable();
  const [number, text] = [column("1"), column("2")];
  await setColumnType(number, FieldType.NUMBER);
  const [older, newer] = [row(0), row(1)];
  await older.setSlotValue(number._id, ["5"]);
  await newer.setSlotValue(number._id, ["4"]);
  await newer.merge(older);
  // Reads the children themselves, because a lookup by column shows only one cell and would hide a
  // second number.
  const valuesOf = (id: string) =>
    newer
      .childrenZibLazy()
      .flatMap(({ key, value }) => (RichTextStore.getZibIdsFromRichText(key)[0] === id ? [value] : []));
  // The second round checks that mergeTwinCells has left both numbers alone. Texts were joined as
  // "e b" by then, but joining 4 and 5 would make a value nobody entered.
  for (let drawn = 0; drawn < 2; drawn++) {
    expect([valuesOf(number._id), valuesOf(text._id)]).toEqual([[["4"], ["5"]], [["e", " ", "b"]]]);
    expect(cellsOfRow(newer).cells.get(number._id)?.value).toEqual(["4"]);
    await mergeTwinCells(newer, number._id);
  }
});
