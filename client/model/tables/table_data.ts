import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, HideColumn } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { inSlices, TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { FIRST_ORDER_KEY } from "../order_keys.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { loadReferencedZibs } from "../rich_text/plain_text.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { wordsOfLine } from "./list_cells.ts";

export interface TableData {
  /** Stands for the column with the names of the rows. */
  tag: ZibObject;
  /** In order, the tag and hidden ones among them. */
  columns: readonly ZibObject[];
  visible: readonly ZibObject[];
  orderKeys: readonly string[];
}

const { UsedAsTag } = BuiltInPowerupCode;
const { CREATED_AT, FIELD_TYPE, PORTAL_DIRECTLY_INCLUDED_ZIB, SIMPLE_TABLE, SIMPLE_TABLE_SHOW_HEADER_ROW } =
  ZibFieldKeys;

/** Brings into memory what `getTableData` answers from. */
export async function loadTableData(table: ZibObject): Promise<void> {
  const tag = await table.getTagForSearchPortalAsync();
  await tag?.childrenZibAsync();
  if (!table.getTableHiddenColumns().some(isHiddenWhileEmpty)) return;
  // Their cells say whether they are shown.
  await inSlices(await table.directlyIncludedZibAsync(), (row) => row.childrenZibAsync());
}

const isHiddenWhileEmpty = ({ type }: { type: HideColumn }) => type === HideColumn.HIDE_IF_EMPTY;

function hiddenColumnsOf(table: ZibObject): ReadonlySet<string> {
  const columns = table.getTableHiddenColumns();
  const filled = new Set<string>();
  if (columns.some(isHiddenWhileEmpty)) {
    const collection = getZibCollection(table.owner);
    const ids = columns.map(({ zibId }) => zibId);
    const definitions = collection.findMany(ids, { reactive: false }).filter(isDefinition);
    for (const row of collection.findMany(rowsOfTable(table), { reactive: false })) {
      if (row.value?.length) for (const { _id } of definitions) filled.add(_id);
      for (const [columnId, cell] of cellsOfRow(row).cells)
        if (cell.value?.length || cell.hasChildren()) filled.add(columnId);
    }
  }
  const isHidden = (column: (typeof columns)[number]) => !isHiddenWhileEmpty(column) || !filled.has(column.zibId);
  return new Set(columns.filter(isHidden).map(({ zibId }) => zibId));
}

/** From memory. Nothing while the table has no tag yet. */
export function getTableData(table: ZibObject): TableData | undefined {
  const tag = table.getTagForSearchPortal();
  if (!tag) return undefined;
  const order = table.getTableColumnOrder();
  const orderKeys = Object.values(order).map(({ f }) => f);
  const lastKey = orderKeys.sort().at(-1) ?? FIRST_ORDER_KEY;
  const slots = tag.childrenZibLazy().filter((child) => child.getIsSlot());
  // A new column comes last, until somebody moves it. The names come first.
  const keyed = [tag, ...slots].map((column) => ({
    column,
    key: order[column._id]?.f ?? (column === tag ? "" : `${lastKey}~`),
  }));
  keyed.sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0));
  const hidden = hiddenColumnsOf(table);
  const columns = keyed.map(({ column }) => column);
  return {
    tag,
    columns,
    visible: columns.filter(({ _id }) => !hidden.has(_id)),
    orderKeys: keyed.map(({ key }) => key.replace("~", "")),
  };
}

/** In the order of the table. From memory: rows that are not there yet are left out. */
export function rowsOfTable(table: ZibObject): string[] {
  const included = table[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {};
  const keyOf = (id: string) => (typeof included[id]?.d === "string" ? included[id].d : FIRST_ORDER_KEY);
  const ids = table.directlyIncludedZibIds();
  const present = new Set(
    getZibCollection(table.owner)
      .findMany(ids, { reactive: false })
      .map(({ _id }) => _id),
  );
  const keyed = ids.filter((id) => present.has(id)).map((id) => ({ id, key: keyOf(id) }));
  // Rows that share a key stay in the order in which they came.
  return keyed.sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0)).map(({ id }) => id);
}

export interface RowCells {
  /** By the ids of columns, as far as the row has values. */
  cells: ReadonlyMap<string, ZibObject>;
  /** Two windows have made a cell each: the older one counts until they are merged. */
  columnsWithTwins: readonly string[];
}

/** From the children in memory. */
export function cellsOfRow(row: ZibObject): RowCells {
  const cells = new Map<string, ZibObject>();
  const columnsWithTwins: string[] = [];
  for (const child of oldestFirst(row.childrenZibLazy())) {
    // Other lines may name a column too.
    const columnId = child.getSlotThisRepresentsId();
    if (columnId && cells.has(columnId)) columnsWithTwins.push(columnId);
    else if (columnId) cells.set(columnId, child);
  }
  return { cells, columnsWithTwins };
}

/** The notes whose texts the table shows, row by row, with the lines in its cells. */
export async function notesInTable(table: ZibObject): Promise<ZibObject[]> {
  await Promise.all([loadTableData(table), table.directlyIncludedZibAsync()]);
  const data = getTableData(table);
  if (!data) return [];
  const notes = isSimpleTable(table) && table[SIMPLE_TABLE_SHOW_HEADER_ROW] ? [...data.visible] : [];
  const slices = new TimeSlices();
  for (const row of await getZibCollection(table.owner).findManyAsync(rowsOfTable(table))) {
    await slices.pause();
    await row.childrenZibAsync();
    const { cells } = cellsOfRow(row);
    for (const column of data.visible) {
      const cell = column === data.tag ? row : isDefinition(column) ? undefined : cells.get(column._id);
      if (cell) notes.push(cell);
      if (cell && cell !== row && cell.hasChildren()) notes.push(...(await cell.allDescendantsAsync()));
    }
  }
  return notes;
}

/** Brings into memory what `textsOfTable` answers from. */
export async function loadTableTexts(table: ZibObject): Promise<void> {
  await Promise.all([loadTableData(table), table.directlyIncludedZibAsync()]);
  const texts: RichText[] = [];
  await inSlices(await getZibCollection(table.owner).findManyAsync(rowsOfTable(table)), async (row) => {
    for (const zib of [row, ...(await row.allDescendantsAsync())]) texts.push(zib.getText());
  });
  // Also the days and persons that they name.
  await loadReferencedZibs(texts.flat(), table.owner);
}

/**
 * What the table shows, row by row, with the names of its columns first: they are empty where it shows none. The lines of a
 * cell are rows of its text. From memory. `withHiddenDefinitions`: behind the names, where a column of their own would show them.
 */
export function textsOfTable(
  table: ZibObject,
  rowIds: readonly string[] = rowsOfTable(table),
  { withHiddenDefinitions = false } = {},
): RichText[][] {
  const data = getTableData(table);
  if (!data) return [];
  const hasDefinitions = (withHiddenDefinitions ? data.visible : data.columns).some(isDefinition);
  const isSimple = isSimpleTable(table);
  const hasNames = !isSimple || table[SIMPLE_TABLE_SHOW_HEADER_ROW] === true;
  const nameOf = (column: ZibObject) =>
    column === data.tag && !isSimple
      ? (column.getPowerupPropertyAsRichText(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName) ?? [
          translate("Name"),
        ])
      : (column.key ?? []);
  const rows = getZibCollection(table.owner).findMany([...rowIds], { reactive: false });
  const names = data.visible.map((column) => (hasNames ? nameOf(column) : []));
  const textsOfRow = (row: ZibObject) => {
    const { cells } = cellsOfRow(row);
    return data.visible.map((column) => {
      const time = timeIn(column, row);
      if (time) return [wordsOfTime(time)];
      if (column === data.tag) return hasDefinitions ? (row.key ?? []) : row.getText();
      return isDefinition(column) ? (row.value ?? []) : textOfCell(cells.get(column._id));
    });
  };
  return [names, ...rows.map(textsOfRow)];
}

/**
 * What stands above the table, on the page of `rootId`: the name of the tag in it first, as the tag's page may have been renamed. On
 * that page it is the title.
 */
export function nameOfTable(table: ZibObject, rootId: string): RichText {
  if (isSimpleTable(table) || table._id === rootId) return [];
  const tag = getTableData(table)?.tag;
  const names = tag?.parent === table._id ? [tag, table] : [table, ...(tag && tag._id !== rootId ? [tag] : [])];
  return names.find((zib) => !zib.isTextEmpty())?.key ?? [];
}

function timeIn(column: ZibObject, row: ZibObject): number | null | undefined {
  if (column[FIELD_TYPE] === FieldType.CREATED_AT) return row[CREATED_AT];
  return column[FIELD_TYPE] === FieldType.LAST_UPDATED ? row.getTableRowLastUpdatedTime() : undefined;
}

export const wordsOfTime = (time: number): string =>
  new Date(time).toLocaleString(getInterfaceLocale(), { dateStyle: "medium", timeStyle: "short" });

function textOfCell(cell: ZibObject | undefined): RichText {
  const linesBelow = (zib: ZibObject): RichText[] =>
    zib
      .childrenZibLazy()
      .flatMap((line) => [wordsOfLine({ key: line.key ?? [], value: line.value }), ...linesBelow(line)]);
  const shown = [withCommas(cell?.value ?? []), ...(cell ? linesBelow(cell) : [])].filter((text) => text.length > 0);
  return shown.flatMap((text, index) => (index > 0 ? ["\n", ...text] : text));
}

/** Several options, or notes, stand apart on screen. In a text they would be one word. */
export function withCommas(text: RichText): RichText {
  const areOnlyReferences = text.every((item) => isRichTextZibReferenceItem(item) && !item.pin);
  return areOnlyReferences ? text.flatMap((item, i) => (i > 0 ? [", ", item] : [item])) : text;
}

export function fieldTypeOf(column: ZibObject, tag: ZibObject): FieldType {
  return column._id === tag._id ? FieldType.TITLE : (column[FIELD_TYPE] ?? FieldType.TEXT);
}

/** Such a column shows what stands behind the arrow of each row. */
export const isDefinition = (column: ZibObject | undefined): boolean => column?.[FIELD_TYPE] === FieldType.DEFINITION;

/** The note whose value is the text of a cell, if it has one yet. */
export const noteOfCell = async (row: ZibObject, column: ZibObject): Promise<ZibObject | undefined> =>
  isDefinition(column) ? row : row.getSlotChildAsync(column._id);

/** A row without a definition is no card. */
export const writeCell = (row: ZibObject, column: ZibObject, text: RichText): Promise<unknown> =>
  isDefinition(column)
    ? row.update({ [ZibFieldKeys.VALUE]: text.length > 0 ? text : undefined })
    : row.setSlotValue(column._id, text);

export function isTextColumn(column: ZibObject): boolean {
  const type = column[FIELD_TYPE] ?? FieldType.TEXT;
  return type === FieldType.TEXT || type === FieldType.IMPLICIT_TEXT;
}

export const isSimpleTable = (table: ZibObject): boolean => table[SIMPLE_TABLE] === true;
