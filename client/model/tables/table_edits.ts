import { dequal } from "dequal";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type ColumnKind, columnKindOf } from "#client/records/column_kinds.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, type SelectSourceType } from "#client/records/stored_codes.ts";
import { type TableSortEntry, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getOrCreateDailyDocument } from "../daily/daily_documents.ts";
import { moveReferences } from "../merging/moved_references.ts";
import { copySubtree } from "../moves/duplication.ts";
import { FIRST_ORDER_KEY, keysAfter, keysForOrder } from "../order_keys.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { placeOfProperty } from "../properties/property_places.ts";
import {
  findOptionNamed,
  findOrCreateOption,
  isNoteProperty,
  isSelectProperty,
  type ReadOptions,
  selectTagIdOf,
} from "../properties/property_writing.ts";
import { removeZibs } from "../removal/removal.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { formatFields } from "./cell_formats.ts";
import { dayInText } from "./day_in_text.ts";
import { createPropertyOfTag } from "./new_tables.ts";
import { createRows, orderRows } from "./row_writing.ts";
import { getTableData, isDefinition, isTextColumn, rowsOfTable, writeCell } from "./table_data.ts";

const {
  ALIASES,
  FIELD_TYPE,
  GENERATE_CARDS_FOR_COLUMN,
  KEY,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  SELECT_SOURCE_TYPE,
  SIMPLE_TABLE_CELL_TEXT_ALIGNMENT,
  SIMPLE_TABLE_SHOW_HEADER_ROW,
  TABLE_SORT,
  TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT,
  TABLE_WIDTH,
  VALUE,
} = ZibFieldKeys;
const { Slot } = BuiltInPowerupCode;
const { SelectTag } = PowerupSlotCodes.Slot;

/** Before the row at `index`. They stay at their place until the table is sorted anew. */
export function addTableRows(table: ZibObject, index: number, count = 1): Promise<ZibObject[]> {
  return writeGuarantee(`addTableRows.${table._id}`, async () => {
    const tag = (await table.getTagForSearchPortalAsync())!;
    const rows = await createRows(tag, count, (ids) => {
      const others = rowsOfTable(table).filter((id) => !ids.includes(id));
      return orderRows(table, others.toSpliced(index, 0, ...ids), ids);
    });
    if (table[TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT]) {
      await inSlices(rows, (row) => row.addPowerupByCode(BuiltInPowerupCode.Document));
    }
    return rows;
  });
}

/** The new column stands before the one at `index` among all columns, hidden ones included. */
export function addTableColumn(table: ZibObject, index: number, key: RichText = []): Promise<ZibObject> {
  return writeGuarantee(`addTableColumn.${table._id}`, async () => {
    const tag = (await table.getTagForSearchPortalAsync())!;
    const before = getTableData(table)!.columns;
    const column = await createPropertyOfTag(tag, { key });
    await orderColumns(table, before.toSpliced(index, 0, column));
    return column;
  });
}

export async function orderColumns(table: ZibObject, columns: readonly ZibObject[]): Promise<void> {
  const order = table.getTableColumnOrder();
  const siblings = columns.map(({ _id }) => ({ i: _id, f: order[_id]?.f ?? "" }));
  const changed = Object.fromEntries(keysForOrder(siblings).map(([id, f]) => [id, { f }]));
  if (Object.keys(changed).length > 0) await table.setSearchPortalColumnOrder({ ...order, ...changed });
}

/** Adds rows and columns at the end, or takes empty ones away there. What holds anything stays. `rows` counts a header too. */
export function resizeSimpleTable(table: ZibObject, size: { rows: number; columns: number }): Promise<void> {
  return writeGuarantee("resizeSimpleTable", async () => {
    const { tag, visible } = getTableData(table)!;
    const rows = await getZibCollection(table.owner).findManyAsync(rowsOfTable(table));
    const height = size.rows - (table[SIMPLE_TABLE_SHOW_HEADER_ROW] ? 1 : 0);
    for (let count = visible.length; count < size.columns; count++)
      await addTableColumn(table, Number.POSITIVE_INFINITY);
    if (rows.length < height) await addTableRows(table, rows.length, height - rows.length);

    const options = { skipLargeDeletionConfirmation: true };
    for (const column of visible.slice(size.columns).reverse()) {
      const cells = await cellsOfColumn(column);
      const holdsDefinitions = isDefinition(column) && rows.some(({ value }) => value?.length);
      if (column === tag || column.key?.length || holdsDefinitions || !(await areEmpty(cells))) break;
      await removeZibs([...cells, column], RemoveReason.EDITOR_REMOVE_COLUMN, options);
    }
    for (const row of rows.slice(Math.max(1, height)).reverse()) {
      if (row.key?.length || row.value?.length || !(await areEmpty(await row.childrenZibAsync()))) break;
      await removeZibs([row], RemoveReason.DELETE_ROW, options);
    }
  });
}

async function areEmpty(cells: readonly ZibObject[]): Promise<boolean> {
  return cells.every((cell) => !cell.value?.length && !cell.hasChildren() && cell.getSlotThisRepresentsId());
}

/** With the values that notes have for it, also of rows that this table does not show. */
export function removeTableColumn(column: ZibObject): Promise<void> {
  return writeGuarantee(`removeTableColumn.${column._id}`, async () => {
    const cells = await cellsOfColumn(column);
    const options = { skipLargeDeletionConfirmation: true };
    await removeZibs([...cells, column], RemoveReason.EDITOR_REMOVE_COLUMN, options);
  });
}

/**
 * The rows of a pasted table have no names, and no column for them. As notes with properties they need some: those in their
 * first cells, if these hold nothing but text. Also rows that a filter hides: the column goes with all of its cells. Answers
 * the column if they have got them.
 */
export function nameRowsByFirstColumn(table: ZibObject): Promise<ZibObject | undefined> {
  return writeGuarantee(`nameRowsByFirstColumn.${table._id}`, async () => {
    const { tag, columns } = getTableData(table)!;
    const first = columns.find(({ _id }) => _id !== tag._id);
    if (!first || !table.getTableHiddenColumns().some(({ zibId }) => zibId === tag._id)) return undefined;
    // Its options would go with it, also those from before it was a column of texts; and its cards with all their answers.
    if (!isTextColumn(first) || first.hasChildren() || first[GENERATE_CARDS_FOR_COLUMN]) return undefined;
    const rows = new Map((await tag.typeChildrenZibAsync()).map((row) => [row._id, row]));
    const cells = await cellsOfColumn(first);
    if (cells.some((cell) => cell.hasChildren() || hasClozes(cell))) return undefined;
    if ([...rows.values()].some(({ key }) => key?.length)) return undefined;
    await inSlices(cells, async (cell) => {
      const row = rows.get(cell.parent!);
      if (!row) return;
      const aliases = [...row.getAliases(), ...cell.getAliases()];
      await row.update({
        [KEY]: cell.value,
        ...(aliases.length > 0 && { [ALIASES]: aliases }),
        ...valuesOf(cell, [SIMPLE_TABLE_CELL_TEXT_ALIGNMENT]),
      });
      const fill = cell.getHighlightColor();
      if (fill) await row.setHighlightColor(fill);
    });
    // One after the other: a sentence may name several.
    for (const cell of cells) {
      const row = rows.get(cell.parent!);
      if (row) await moveReferences(row, [cell], undefined);
    }
    await tag.update({ [KEY]: first.key, ...valuesOf(first, Object.values(formatFields.column)) });
    const width = table[TABLE_WIDTH]?.[first._id]?.w;
    if (width) await setColumnWidths(table, new Map([[tag._id, width]]));
    await removeTableColumn(first);
    return first;
  });
}

const valuesOf = (zib: ZibObject, fields: readonly (keyof ZibObject)[]) =>
  Object.fromEntries(fields.flatMap((field) => (zib[field] ? [[field, zib[field]]] : [])));

export async function cellsOfColumn(column: ZibObject): Promise<ZibObject[]> {
  const naming = await column.referenceZibsAsync();
  const slots = await Promise.all(naming.map((zib) => zib.getSlotThisRepresentsAsync()));
  return naming.filter((_, i) => slots[i]?._id === column._id);
}

/** A copy with the values of the rows and what else their cells hold. A row has one definition: its copy is a text. */
export function duplicateTableColumn(table: ZibObject, column: ZibObject): Promise<ZibObject> {
  return writeGuarantee(`duplicateTableColumn.${table._id}`, async () => {
    const at = getTableData(table)!.columns.findIndex(({ _id }) => _id === column._id);
    const copy = await addTableColumn(table, at + 1, column.key ?? []);
    await copy.update(valuesOf(column, [FIELD_TYPE, GENERATE_CARDS_FOR_COLUMN, SELECT_SOURCE_TYPE]));
    if (column.getDirectlyHasPrivatePowerup()) await copy.setIsPrivate(true);
    if (isDefinition(column)) {
      await copy.update({ [FIELD_TYPE]: FieldType.TEXT });
      const rows = await getTableData(table)!.tag.typeChildrenZibAsync();
      await inSlices(rows, async (row) => {
        if (!row.value?.length) return;
        await writeCell(row, copy, row.value);
        await keepCopiedDrawings((await row.getSlotChildAsync(copy._id))!);
      });
      return copy;
    }
    const tagId = selectTagIdOf(column);
    if (tagId) await copy.setPowerupPropertyAsId(Slot, SelectTag, tagId);
    // Options may have others below them.
    const mapId = isSelectProperty(column) ? await copySubtree(column, copy) : (id: string) => id;
    for (const cell of await cellsOfColumn(column)) {
      const row = await cell.parentZibAsync();
      if (!row || (!cell.value?.length && !cell.isCellInListMode())) continue;
      const copyOfCell = await row.getOrCreateSlotChildAsync(copy._id);
      if (cell.value) await copyOfCell.update({ [VALUE]: RichTextStore.remapZibIds(cell.value, mapId) });
      await keepCopiedDrawings(copyOfCell);
      if (cell.isCellInListMode()) await copySubtree(cell, copyOfCell);
    }
    return copy;
  });
}

/** What a plain text, typed elsewhere, means in a column: options by their names, a day, a ticked box. */
export const valueFromText = (text: string, column: ZibObject, readOptions?: ReadOptions): Promise<RichText> =>
  meanings[columnKindOf(column[FIELD_TYPE]).content](text, column, readOptions);

/** "Berg, Anna; Lee, Ben" are two persons. */
const partNames = (text: string): string[] =>
  text.split(/[;\n]/.test(text) ? /\s*[;\n]\s*/ : /\s*,\s*/).filter((name) => name !== "");

/** A text from which `valueFromText` reads the same options. */
export const joinNames = (names: readonly string[]): string =>
  names.join(names.some((name) => name.includes(",")) ? "; " : ", ");

type Meaning = (text: string, column: ZibObject, readOptions?: ReadOptions) => Promise<RichText>;
const asItIs: Meaning = async (text) => (text === "" ? [] : [text]);

const meanings: Readonly<Record<ColumnKind["content"], Meaning>> = {
  text: asItIs,
  number: asItIs,
  picture: asItIs,
  sound: asItIs,
  time: asItIs,
  async box(text, column) {
    const answer = text.trim().toLowerCase();
    if (["yes", "true", "x", "1", "✓", "☑", translate("Yes").toLowerCase()].includes(answer)) return ["Yes"];
    if (["no", "false", "0", "☐", translate("No").toLowerCase()].includes(answer)) return ["No"];
    // "WAHR" and "FALSCH", as a spreadsheet writes them, would both be no.
    return asItIs(text.trim(), column);
  },
  async options(text, column, readOptions) {
    // One name finds its option when it is written.
    if (!columnKindOf(column[FIELD_TYPE]).hasSeveral) return asItIs(text, column);
    const trimmed = text.trim();
    // "Berg, Anna" is one person.
    const known = /[,;\n]/.test(trimmed) && (await findOptionNamed(trimmed, column, readOptions));
    if (known) return RichTextStore.createRichTextWithSingleReference(known);
    const options: RichText[] = [];
    for (const name of partNames(trimmed)) options.push(await findOrCreateOption([name], column, readOptions));
    return options.flat();
  },
  async day(text, column) {
    const day = await dayInText(text.trim(), await getDateFormatFromDb());
    const document = day && (await getOrCreateDailyDocument(day, column.owner));
    return document
      ? RichTextStore.createRichTextWithSingleReference(document)
      : RichTextStore.richTextFromString(text);
  },
};

interface ColumnTypeOptions {
  /** Where the values of a select column come from, if it has no options of its own. */
  source?: SelectSourceType;
  /** They are the notes with this tag. */
  tag?: ZibObject;
}

/**
 * Texts become options of a select column, each with a colour of its own, or days of a column of days. A cell that names options of
 * this column already stays as it is: somebody has only looked at another type.
 */
export function setColumnType(
  column: ZibObject,
  type: FieldType,
  { source, tag }: ColumnTypeOptions = {},
): Promise<void> {
  return writeGuarantee(`setColumnType.${column._id}`, async () => {
    const wasText = isTextColumn(column);
    const hadOptions = isSelectProperty(column) && !isNoteProperty(column);
    const place = placeOfProperty(column);
    await column.update({ [FIELD_TYPE]: type, [ZibFieldKeys.FIELD_LOCATION]: place, [SELECT_SOURCE_TYPE]: source });
    // Without any value it would be no property any more.
    const tagText = tag ? RichTextStore.createRichTextWithSingleReference(tag) : [];
    if (tag || column.getPowerupPropertyReferencedZibId(Slot, SelectTag))
      await column.setPowerupProperty(Slot, SelectTag, tagText);
    if (hadOptions && isTextColumn(column)) await turnOptionsIntoTexts(column);
    // Days and numbers are still there when the column is one of days or numbers again.
    if (!wasText) return;
    if (type === FieldType.DATE) await turnTextsIntoDays(column);
    if (type === FieldType.CHECKBOX) await turnTextsIntoBoxes(column);
    if (isSelectProperty(column)) await turnTextsIntoOptions(column);
  });
}

/** Where anything else stands in the column, all of it stays: numbers would lose their ones. */
async function turnTextsIntoBoxes(column: ZibObject): Promise<void> {
  const filled = (await cellsOfColumn(column)).filter((cell) => cell.value?.length || cell.isCellInListMode());
  const isAnswer = (cell: ZibObject) => /^(yes|no|true|false|x|✓|☑)$/i.test(plainTextOf(cell.value) ?? "");
  if (!filled.every(isAnswer)) return;
  for (const cell of filled) await cell.update({ [VALUE]: await valueFromText(plainTextOf(cell.value)!, column) });
}

/** Nothing for one that holds more than words. */
const plainTextOf = (text: RichText | null | undefined) =>
  text?.every((item) => typeof item === "string") ? text.join("").trim() : undefined;

/** An option holds words alone. What else stands in a cell stays, until the column is one of texts again. */
async function turnTextsIntoOptions(column: ZibObject): Promise<void> {
  const optionsOfTexts = new Map<string, RichText>();
  for (const cell of await cellsOfColumn(column)) {
    const text = plainTextOf(cell.value);
    if (!text) continue;
    const options = optionsOfTexts.get(text) ?? (await optionsOfText(text, column));
    optionsOfTexts.set(text, options);
    await cell.update({ [VALUE]: options });
  }
}

/** By their exact names: the text is to come back as it was. */
async function optionsOfText(text: string, column: ZibObject): Promise<RichText> {
  const names = columnKindOf(column[FIELD_TYPE]).hasSeveral ? partNames(text) : [];
  // Another text would come back with other signs between its words: "12,50" as "12, 50".
  const isList = names.length > 1 && joinNames(names) === text && !(await findOptionNamed(text, column));
  const options: RichText[] = [];
  for (const name of isList ? names : [text]) options.push(await column.getOrCreatePropertyOptionWithText([name]));
  return options.flat();
}

/** Only those that are found by their words again. */
async function turnOptionsIntoTexts(column: ZibObject): Promise<void> {
  const options = new Map((await column.childrenZibAsync()).map((option) => [option._id, option]));
  for (const cell of await cellsOfColumn(column)) {
    const chosen = (cell.value ?? []).map((item) =>
      RichTextStore.isRichTextZibReferenceItem(item) ? options.get(item._id)?.key : undefined,
    );
    const [first, ...others] = chosen;
    const names = chosen.flatMap((key) => plainTextOf(key) || []);
    const text = joinNames(names);
    if (others.length === 0 && first?.length) await cell.update({ [VALUE]: first });
    else if (others.length > 0 && names.length === chosen.length && dequal(partNames(text), names))
      await cell.update({ [VALUE]: [text] });
  }
}

/** Only those that are nothing but a day: others keep their words. */
async function turnTextsIntoDays(column: ZibObject): Promise<void> {
  const days = new Map<string, RichText>();
  for (const cell of await cellsOfColumn(column)) {
    const [text, ...others] = cell.value ?? [];
    if (typeof text !== "string" || !/\d/.test(text) || others.length > 0) continue;
    const day = days.get(text) ?? (await valueFromText(text, column));
    days.set(text, day);
    if (typeof day[0] !== "string") await cell.update({ [VALUE]: day });
  }
}

/** Their answers belong to the cell. */
const hasClozes = ({ value }: ZibObject) => clozeIdentifiersInText(value).length > 0;

export function setColumnWidths(table: ZibObject, widths: ReadonlyMap<string, number>): Promise<void> {
  return table.update(Object.fromEntries([...widths].map(([id, w]) => [fieldPath(TABLE_WIDTH, id, "w"), w])));
}

/**
 * The last entry decides first. A sort gives all rows new places: those from before it wait beside them, and hold again when it ends.
 * Otherwise nobody could look something up without losing an order that was made by hand.
 */
export async function setTableSort(table: ZibObject, sort: readonly TableSortEntry[]): Promise<void> {
  const wasSorted = !!table[TABLE_SORT]?.length;
  const isSorted = sort.length > 0;
  const places = wasSorted === isSorted ? {} : isSorted ? keptPlaces(table) : formerPlaces(table);
  await table.update({ [TABLE_SORT]: [...sort], ...places });
}

function keptPlaces(table: ZibObject): ChangeSet {
  return Object.fromEntries(
    rowsWithPlaces(table).map(({ id, key }) => [fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, id, "o"), key]),
  );
}

/** Rows that have come meanwhile stand behind the others. */
function formerPlaces(table: ZibObject): ChangeSet {
  const rows = rowsWithPlaces(table);
  const kept = rows.flatMap(({ former }) => former ?? []);
  if (kept.length === 0) return {};
  const newKeys = keysAfter(kept.sort().at(-1), rows.length - kept.length);
  const changes: ChangeSet = {};
  for (const { id, field, former } of rows) {
    changes[fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, id, field)] = former ?? newKeys.shift();
    if (former) changes[fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, id, "o")] = undefined;
  }
  return changes;
}

/** In their present order, also those that a filter hides: their places wait in another field. */
function rowsWithPlaces(table: ZibObject) {
  const rows = Object.entries(table[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {}).flatMap(([id, { d, w, o: former }]) => {
    if (d) return { id, field: "d", key: d === true ? FIRST_ORDER_KEY : d, former };
    return w ? { id, field: "w", key: w, former } : [];
  });
  return rows.sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0));
}
