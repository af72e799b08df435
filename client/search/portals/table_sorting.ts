/*
 * Sorts the rows of a table by the values in its columns. Values are read first, since that is
 * asynchronous and a comparison can't wait; the sort itself then works on finished maps from row
 * to value. Each value is a short list of numbers or strings, made according to the kind of the
 * column, and a row without one has undefined. A caller may pass in the map of known values to
 * spare rereading rows that haven't changed.
 */
import { dayOfDailyDocument } from "#client/model/daily/daily_documents.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type ColumnKind, columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, SelectSourceType, SortDirection } from "#client/records/stored_codes.ts";
import { type TableSortEntry, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getInterfaceLocale } from "#client/runtime/translate.ts";
import { amountInText, numberInText } from "../query/matching/value_tests.ts";

export type TableSort = readonly TableSortEntry[];

/** Compared part by part. Rows without one come last in both directions. */
type SortValue = readonly (number | string)[] | undefined;
/** By column, what rows are sorted by. For who sorts again after single rows have changed. */
export type KnownSortValues = Map<string, Map<ZibObject, SortValue>>;

/**
 * Limits the climb through tags of tags: the row's own tags are the first level, so four levels
 * above them are still looked at.
 */
const DEEPEST_TAG = 5;

/** Sorts in place. The last entry decides first, and an earlier one only what that leaves equal. */
export async function sortTableRowsBySlots(
  rows: ZibObject[],
  sort: TableSort,
  owner: string,
  known: KnownSortValues = new Map(),
): Promise<void> {
  // Reversed because the last entry decides first: for a sort by name and then size, size is
  // compared before name.
  const columns = await Promise.all(
    sort.toReversed().map(async ({ zibId, order }) => ({
      sign: order === SortDirection.DESCENDING ? -1 : 1,
      valueByRow: await valuesOfColumn(rows, zibId, owner, known),
    })),
  );
  // Numeric collation puts "ITEM 2" before "ITEM 10".
  const collator = new Intl.Collator(getInterfaceLocale(), { numeric: true });
  rows.sort((one, other) => {
    for (const { sign, valueByRow } of columns) {
      const [a, b] = [valueByRow.get(one), valueByRow.get(other)];
      // The sign applies only when both rows have a value. If one lacks it the result ignores the
      // direction, which keeps empty rows at the end; if both do it is 0 and the next column
      // decides.
      const result = a && b ? sign * compareValues(a, b, collator) : Number(!a) - Number(!b);
      if (result !== 0) return result;
    }
    // Array sorting is stable, so rows equal in every column keep the order in which they were
    // passed in.
    return 0;
  });
}

/** Where the row's value for the column stands: the row itself for the column with the names. */
async function getTableCellForSort(
  row: ZibObject,
  owner: string,
  columnId: string,
): Promise<{ cell?: string; isPrimaryCell: boolean }> {
  // The column with the names has the id of the tag itself, so a row that carries this tag,
  // directly or through other tags, is its own cell.
  if (await isTaggedWith(row, owner, columnId)) return { cell: row._id, isPrimaryCell: true };
  const cell = await row.getSlotChildAsync(columnId);
  return { ...(cell && { cell: cell._id }), isPrimaryCell: false };
}

async function isTaggedWith(row: ZibObject, owner: string, tagId: string): Promise<boolean> {
  const seen = new Set<string>();
  let ids = row.typeParentIds();
  for (let depth = 0; depth < DEEPEST_TAG && ids.length > 0; depth++) {
    if (ids.includes(tagId)) return true;
    // Tags already visited are not fetched again, which also ends the climb early when tags refer
    // to each other in a circle.
    const tags = await getZibCollection(owner).findManyAsync(ids.filter((id) => !seen.has(id)));
    for (const id of ids) seen.add(id);
    ids = tags.flatMap((tag) => tag.typeParentIds());
  }
  return false;
}

async function valuesOfColumn(
  rows: readonly ZibObject[],
  columnId: string,
  owner: string,
  known: KnownSortValues,
): Promise<ReadonlyMap<ZibObject, SortValue>> {
  const column = await getZibCollection(owner).findOneAsync(columnId);
  const valueByRow = known.get(columnId) ?? new Map<ZibObject, SortValue>();
  known.set(columnId, valueByRow);
  // Asks whether the row has an entry, not whether it has a value, because undefined is a stored
  // answer too. Rows are keyed by object, and an entry is not read again: a caller whose row has
  // changed must delete it first.
  const unknown = rows.filter((row) => !valueByRow.has(row));
  // If the column itself can't be found, its rows count as having no value, and the other columns
  // decide.
  const values = await Promise.all(unknown.map((row) => (column ? sortValueOf(row, column, owner) : undefined)));
  for (const [i, row] of unknown.entries()) valueByRow.set(row, values[i]);
  return valueByRow;
}

/**
 * The order of the checks matters. Times belong to the row and need no cell, names and definitions
 * are read from the row itself, and only what is left is read from a cell by the column's kind.
 */
async function sortValueOf(row: ZibObject, column: ZibObject, owner: string): Promise<SortValue> {
  const fieldType = column[ZibFieldKeys.FIELD_TYPE];
  if (fieldType === FieldType.CREATED_AT) return some(row[ZibFieldKeys.CREATED_AT]);
  if (fieldType === FieldType.LAST_UPDATED) return some(await row.getTableRowLastUpdatedTimeAsync());
  const { cell: cellId, isPrimaryCell } = await getTableCellForSort(row, owner, column._id);
  const cell = await getZibCollection(owner).findOneAsync(cellId);
  const text = (richText: RichText | null | undefined) =>
    RichTextStore.toStringAsync(richText, { knowledgeBaseId: owner, mapDateReferenceToISOString: true });
  if (isPrimaryCell) return textValue(await text(row.key));
  if (fieldType === FieldType.DEFINITION) return textValue(await text(row.value));
  const { content } = columnKindOf(fieldType);
  // A box that was never ticked counts as empty.
  if (!cell) return content === "box" ? [1] : undefined;
  return orders[content](cell, column, text);
}

type ReadText = (richText: RichText | null | undefined) => Promise<string>;
type OrderOfCell = (cell: ZibObject, column: ZibObject, text: ReadText) => Promise<SortValue>;

const byText: OrderOfCell = async (cell, _, text) => textValue(await textOfCell(cell, text));

/**
 * The record type demands an entry for each kind of content, so a new kind doesn't compile until
 * its order is decided here.
 */
const orders: Readonly<Record<ColumnKind["content"], OrderOfCell>> = {
  text: byText,
  picture: byText,
  sound: byText,
  // The rows have them, and no cells.
  time: byText,
  // Ticked is 0 and anything else 1, so ascending order starts with the ticked rows.
  box: async (cell, _, text) => [(await text(cell.value)).trim() === "Yes" ? 0 : 1],
  number: async (cell, _, text) => some(numberInText(await text(cell.value))),
  async day(cell) {
    // Only the first item of the cell counts. A bare "1450" and a day such as "1450-03-01" can't
    // be subtracted as numbers, so they are compared as text, where the shorter one comes first.
    const [first] = cell.value ?? [];
    // "c. 1450" stands before the days of that year.
    if (typeof first === "string") return some(/\b\d{4}\b/.exec(first)?.[0]);
    const id = RichTextStore.isRichTextZibReferenceItem(first) ? first._id : undefined;
    const document = await getZibCollection(cell.owner).findOneAsync(id);
    return some(document && dayOfDailyDocument(document));
  },
  async options(cell, column, text) {
    if (column[ZibFieldKeys.SELECT_SOURCE_TYPE] === SelectSourceType.AnyZib) return textValue(await text(cell.value));
    const ids = RichTextStore.getZibIdsFromRichText(cell.value);
    const options = await getZibCollection(cell.owner).findManyAsync(ids);
    const names = (await Promise.all(options.map((option) => text(option.key)))).filter((name) => name !== "");
    // The number of options leads, so any single option stands before any pair. Names are sorted
    // so that the order in which they were picked makes no difference. Options without a name
    // still count.
    return options.length > 0 ? [options.length, names.sort().join(", ")] : undefined;
  },
};

/** With the lines that the cell holds. */
async function textOfCell(cell: ZibObject, text: ReadText): Promise<string> {
  // Goes down through all levels, so a cell whose own value is empty can still be sorted by the
  // lines under it.
  const below = async (zib: ZibObject): Promise<string> => {
    const lines = await zib.childrenZibAsync();
    return (await Promise.all(lines.map(async (line) => (await text(line.key)).trim() + (await below(line))))).join(
      " ",
    );
  };
  return (await text(cell.value)).trim() + (await below(cell));
}

/**
 * Zero is a real value and must be kept, while an empty string, null and NaN mean that the row has
 * none.
 */
const some = (value: number | string | undefined | null): SortValue => (value || value === 0 ? [value] : undefined);
/**
 * Text that reads as an amount is compared as a number, so "9" stands before "10.5". Other text is
 * trimmed and put in capitals, so case doesn't matter.
 */
const textValue = (text: string): SortValue => some(amountInText(text) ?? text.trim().toUpperCase());

/**
 * Values of one column are built the same way and so have equally many parts. Parts that aren't
 * both numeric give NaN and are compared as text; the first part that differs decides.
 */
function compareValues(one: NonNullable<SortValue>, other: NonNullable<SortValue>, collator: Intl.Collator): number {
  for (const [i, a] of one.entries()) {
    const b = other[i]!;
    const difference = Number(a) - Number(b);
    const result = Number.isNaN(difference) ? collator.compare(String(a), String(b)) : difference;
    if (result !== 0) return result;
  }
  return 0;
}
