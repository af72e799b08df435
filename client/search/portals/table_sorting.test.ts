/*
 * Sorts small outlines by one or two columns and compares the order of the row ids. A helper
 * builds up to four rows whose cell is a child line pointing at the column, and hands them to the
 * sort in the order a to d, so rows that tie are expected in that order.
 */
import { expect, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { FieldType, SortDirection } from "#client/records/stored_codes.ts";
import { sortTableRowsBySlots } from "./table_sorting.ts";

const to = (_id: string): RichTextItem => ({ i: RichTextElementKind.ZIB, _id });
const { ASCENDING, DESCENDING } = SortDirection;

/** Rows "a" to "d" with these values in the one column. An absent value is a row without the cell. */
async function sorted(field_type: FieldType, values: (RichTextItem[] | undefined)[], order: SortDirection) {
  const rows = ["a", "b", "c", "d"].slice(0, values.length);
  // A row without a value gets no child line at all, while an empty list still makes a cell, so
  // both kinds of emptiness can be tested.
  const outline = rows.map((row, i) => (values[i] ? `${row}\n  ${row}1` : row)).join("\n");
  const cells = rows.map((row, i) => [`${row}1`, { key: [to("column")], value: values[i] }]);
  const zib = await openOutline(`column\nx\ny\n${outline}`, { column: { field_type }, ...Object.fromEntries(cells) });
  const zibs = rows.map(zib);
  await sortTableRowsBySlots(zibs, [{ id: "1", zibId: "column", order }], zib("a").owner);
  return zibs.map(({ _id }) => _id).join("");
}

// Rows without a usable value stand last in both directions: "abc" in a number column ties with
// the missing cell. An unticked box does count as a value, equal to a missing one, so descending
// order puts both before "Yes". With several options their number decides before their names.
test.each<[FieldType, SortDirection, (RichTextItem[] | undefined)[], string]>([
  [FieldType.NUMBER, DESCENDING, [["abc"], ["300"], undefined, ["1,200"]], "dbac"],
  [FieldType.NUMBER, ASCENDING, [["abc"], ["300"], undefined, ["1,200"]], "bdac"],
  [FieldType.TEXT, ASCENDING, [["item 10"], [" "], ["Item 2"], undefined], "cabd"],
  [FieldType.TEXT, DESCENDING, [["9"], ["-3"], ["10.5"]], "cab"],
  [FieldType.TEXT, ASCENDING, [["1.234,56"], ["-9,90"], ["45,00"], ["-45,00"]], "dbca"],
  [FieldType.CHECKBOX, ASCENDING, [undefined, ["No"], ["Yes"]], "cab"],
  [FieldType.CHECKBOX, DESCENDING, [["Yes"], undefined, ["No"]], "bca"],
  [FieldType.DATE, ASCENDING, [["c. 1450"], ["soon"], ["1399"]], "cab"],
  [FieldType.MULTI_SELECT, ASCENDING, [[to("x"), to("y")], [to("y")], [to("x")], []], "cbad"],
])("sorts %s columns %s", async (fieldType, order, values, result) => {
  expect(await sorted(fieldType, values, order)).toBe(result);
});

test("the last entry decides, an earlier one breaks ties, and the names are a column too", async () => {
  const tagged = { type_parents: { T: { t: true } } };
  const cell = (value: string) => ({ key: [to("size")], value: [value] });
  const zib = await openOutline("T\nsize\na\n  a1\nb\n  b1\nc\n  c1", {
    ...{ a: tagged, b: tagged, c: tagged, size: { field_type: FieldType.NUMBER } },
    ...{ a1: cell("1"), b1: cell("2"), c1: cell("1") },
  });
  const rows = ["a", "b", "c"].map(zib);
  // Size decides first and puts b, with 2, last. Rows a and c tie at 1, and the names in
  // descending order then put c before a.
  const sort = [
    { id: "1", zibId: "T", order: DESCENDING },
    { id: "2", zibId: "size", order: ASCENDING },
  ];
  await sortTableRowsBySlots(rows, sort, zib("T").owner);
  expect(rows.map(({ _id }) => _id)).toEqual(["c", "a", "b"]);
});
