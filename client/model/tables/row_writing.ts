import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { PortalHiddenState, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { copySubtree, fieldsOfCopy } from "../moves/duplication.ts";
import { FIRST_ORDER_KEY, keysAfter, keysForOrder } from "../order_keys.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { indexOfNewValue } from "../properties/property_places.ts";
import { findOrCreateOption, isSelectProperty, readingOptionsOnce } from "../properties/property_writing.ts";
import { removeZibs } from "../removal/removal.ts";
import { createRichTextWithSingleReferenceFromId } from "../rich_text/elements.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib, createZib, idForOnly, rescueFromRemoved } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { askForLines } from "./list_cells.ts";
import { isDefinition, writeCell } from "./table_data.ts";

const {
  ENABLE_AI_AUTOFILL_FOR_COLUMN,
  GENERATE_CARDS_FOR_COLUMN,
  IS_NOT_SHOWN_IN_EDITOR,
  KEY,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  TEMPLATE_ITEM_CHANGED_AFTER_CREATION,
  TYPE,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;
const { Slot } = BuiltInPowerupCode;
const { SelectTag } = PowerupSlotCodes.Slot;

/** A text for a place in the table. The row of the tag is the header, its column holds the names of the rows. */
export interface CellText {
  rowId: string;
  columnId: string;
  text: RichText;
  /** A cell whose lines come here too. */
  lines?: { from: ZibObject; areMoved: boolean };
  /** The lines that stand there go too. Whoever only changes the text above them doesn't mean that. */
  replacesLines?: boolean;
}

/**
 * Many cells in one step, whole rows side by side: one after the other, each cell would wait for the database. An empty text for a
 * cell that nobody has touched makes none. `newRows` names those that no other window can know yet.
 */
export function writeCells(
  table: ZibObject,
  cells: readonly CellText[],
  newRows: ReadonlySet<string> = new Set(),
): Promise<void> {
  return writeGuarantee(`writeCells.${table._id}`, async () => {
    await writeCellsOfTag((await table.getTagForSearchPortalAsync())!, cells, newRows);
  });
}

/** The same for a table that is still being made. */
export function writeCellsOfTag(
  tag: ZibObject,
  cells: readonly CellText[],
  newRows: ReadonlySet<string>,
): Promise<void> {
  return writeGuarantee(`writeCells.${tag._id}`, async () => {
    const collection = getZibCollection(tag.owner);
    const arrived = await bringLines(cells, tag.owner);
    const columnIds = [...new Set(cells.map(({ columnId }) => columnId))];
    const columns = new Map((await collection.findManyAsync(columnIds)).map((column) => [column._id, column]));
    const texts = await withOptions(cells, columns, tag);
    const textsByRow = new Map<string, CellText[]>(texts.map(({ rowId }) => [rowId, []]));
    for (const cell of texts) textsByRow.get(cell.rowId)!.push(cell);
    await inSlices([...textsByRow], async ([rowId, ofRow]) => {
      if (rowId === tag._id) {
        await Promise.all(ofRow.map(({ columnId, text }) => columns.get(columnId)?.update({ [KEY]: text })));
        return;
      }
      const row = await collection.findOneAsync(rowId);
      const name = ofRow.find(({ columnId }) => columnId === tag._id);
      if (name) await row?.update({ [KEY]: name.text });
      if (name) await row?.markTemplateInstanceAsChangedAfterCreation();
      const definition = ofRow.find(({ columnId }) => isDefinition(columns.get(columnId)));
      if (row && definition) await writeCell(row, columns.get(definition.columnId)!, definition.text);
      if (row && (name || definition)) await keepCopiedDrawings(row);
      const values = ofRow.filter((cell) => cell !== name && cell !== definition && columns.has(cell.columnId));
      if (row) await writeValues(row, values, { columns, kept: arrived, isNew: newRows.has(rowId) });
    });
  });
}

/** In a column of options a text stands for the option of that name, but for the name of the column itself. */
async function withOptions(
  cells: readonly CellText[],
  columns: ReadonlyMap<string, ZibObject>,
  tag: ZibObject,
): Promise<readonly CellText[]> {
  const chosen = new Map<string, RichText>();
  const readOptions = readingOptionsOnce();
  const written: CellText[] = [];
  for (const cell of cells) {
    const column = columns.get(cell.columnId);
    if (cell.rowId === tag._id || !column || !isSelectProperty(column) || cell.text.length === 0) {
      written.push(cell);
      continue;
    }
    const name = JSON.stringify([cell.columnId, cell.text]);
    const text = chosen.get(name) ?? (await findOrCreateOption(cell.text, column, readOptions));
    chosen.set(name, text);
    written.push({ ...cell, text });
  }
  return written;
}

interface ValueOptions {
  columns: ReadonlyMap<string, ZibObject>;
  /** Lines that have just come into their cells. */
  kept: ReadonlySet<string>;
  isNew: boolean;
}

async function writeValues(
  row: ZibObject,
  values: readonly CellText[],
  { columns, kept, isNew }: ValueOptions,
): Promise<void> {
  const siblings = await row.getChildrenWithFractionalIndicesAsync();
  const keys = keysAfter(siblings.at(-1)?.f, values.length);
  const isBlank = isNew && siblings.length === 0;
  const write = async ({ columnId, text, replacesLines }: CellText, i: number) => {
    const reason = replacesLines ? RemoveReason.DELETE_BY_TABLE_CELL_LIST_PASTE : RemoveReason.CLEAR_TABLE_CELL;
    if (text.length === 0) return isBlank ? undefined : clearCell(await row.getSlotChildAsync(columnId), kept, reason);
    const cards = columns.get(columnId)![GENERATE_CARDS_FOR_COLUMN];
    const fields = {
      [TYPE]: ZibType.DESCRIPTOR,
      [KEY]: createRichTextWithSingleReferenceFromId(columnId),
      [VALUE]: text,
      [TEMPLATE_ITEM_CHANGED_AFTER_CREATION]: true,
    };
    if (isBlank) {
      const made = await createZib(row.owner, { ...fields, [PARENT]: row._id, [PARENT_FRACTIONAL_INDEX]: keys[i]! });
      await keepCopiedDrawings(made);
      if (cards) await made.setCardDirectionFromGenerateCards(cards);
      return;
    }
    let isMade = false;
    const cell = await row.getOrCreateSlotChildAsync(columnId, async () => {
      isMade = true;
      const id = isNew ? {} : await idForOnly(row.owner, `${row._id}:${columnId}`);
      return createChildZib(row, { ...id, ...fields }, await indexOfNewValue(row, columnId));
    });
    if (isMade) {
      await keepCopiedDrawings(cell);
      return;
    }
    // A card that somebody has switched off stays so.
    const wasEmpty = !cell.value?.length && !cell.isCellInListMode();
    await cell.update({ [VALUE]: text });
    await keepCopiedDrawings(cell);
    if (replacesLines) await removeLinesOf(cell, kept, reason);
    if (cards && wasEmpty) await cell.setCardDirectionFromGenerateCards(cards);
    await cell.markTemplateInstanceAsChangedAfterCreation();
  };
  if (isBlank) await Promise.all(values.map(write));
  // Each finds its place among those before it.
  else for (const [i, value] of values.entries()) await write(value, i);
}

/**
 * New instances of the tag, below it. `list` gives them their places in the table before they have the tag: a table on screen would put
 * them at its end by itself.
 */
export async function createRows(
  tag: ZibObject,
  count: number,
  list: (rowIds: string[]) => Promise<void>,
): Promise<ZibObject[]> {
  const siblings = await tag.getChildrenWithFractionalIndicesAsync();
  const rows = await Promise.all(
    keysAfter(siblings.at(-1)?.f, count).map((key) =>
      createZib(tag.owner, { [PARENT]: tag._id, [PARENT_FRACTIONAL_INDEX]: key }),
    ),
  );
  await rescueFromRemoved(tag, rows);
  await list(rows.map(({ _id }) => _id));
  const getMore = await doInstancesGetMore(tag);
  await inSlices(rows, (row) =>
    getMore
      ? row.addTypeParent(tag, true, undefined, Number.POSITIVE_INFINITY)
      : row.update({ [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: true }),
  );
  return rows;
}

/** Whether `addTypeParent` does more for the instances of this tag than to tag them. Each time it looks through all of them. */
async function doInstancesGetMore(tag: ZibObject): Promise<boolean> {
  if (tag[GENERATE_CARDS_FOR_COLUMN] || (await tag.getAutoApplyTemplateForTag())) return true;
  const slots = await tag.slotsOfThisTagAsync();
  return slots.some(
    (slot) =>
      slot[ENABLE_AI_AUTOFILL_FOR_COLUMN] ||
      slot.getPowerupPropertyReferencedZibId(Slot, SelectTag) ||
      (isDefinition(slot) && slot[GENERATE_CARDS_FOR_COLUMN]),
  );
}

/** All in one update: rows that nobody has sorted share one key. Those that are new come into the table with it. */
export async function orderRows(
  table: ZibObject,
  rowIds: readonly string[],
  newIds: readonly string[] = [],
): Promise<void> {
  const included = table[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {};
  const keyOf = (id: string) => (typeof included[id]?.d === "string" ? included[id].d : FIRST_ORDER_KEY);
  // Without a key of its own it would keep its place by chance only.
  const siblings = rowIds.map((i) => ({ i, f: included[i]?.d ? keyOf(i) : "" }));
  const changes: ChangeSet = {};
  for (const id of newIds)
    changes[fieldPath(PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, id, "h")] = PortalHiddenState.ROOT_INCLUDED_IN_FLAT_LIST;
  for (const [id, key] of keysForOrder(siblings)) changes[fieldPath(PORTAL_DIRECTLY_INCLUDED_ZIB, id, "d")] = key;
  if (Object.keys(changes).length > 0) await table.update(changes);
}

/**
 * For rows that have just been removed, or have only lost the tag. Whoever takes that back has them at their places again: a window that shows the table would
 * forget those by itself, and list the rows at its end.
 */
export async function forgetRemovedRows(
  table: ZibObject,
  rowIds: readonly string[],
  { areOnlyUntagged = false } = {},
): Promise<void> {
  const collection = getZibCollection(table.owner);
  const removed = rowIds.filter(
    (id) => (areOnlyUntagged || !collection.findOneRaw(id)) && table[PORTAL_DIRECTLY_INCLUDED_ZIB]?.[id],
  );
  const fields = [PORTAL_DIRECTLY_INCLUDED_ZIB, PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE] as const;
  const changes = removed.flatMap((id) => fields.map((field) => [fieldPath(field, id), undefined]));
  if (changes.length > 0) await table.update(Object.fromEntries(changes));
}

/** Answers the lines that stand in other cells now. What is pasted may lie over the cells that it comes from. */
async function bringLines(cells: readonly CellText[], owner: string): Promise<ReadonlySet<string>> {
  const sources = cells.flatMap(({ rowId, columnId, lines }) => (lines ? [{ rowId, columnId, ...lines }] : []));
  const linesOfSources = await Promise.all(sources.map(({ from }) => from.childrenZibAsync()));
  const arrived = new Set<string>();
  for (const [i, { rowId, columnId, areMoved }] of sources.entries()) {
    const row = await getZibCollection(owner).findOneAsync(rowId);
    const target = await row?.getOrCreateSlotChildAsync(columnId);
    if (!target) continue;
    // It is written anew, and would become an answer beside these.
    await target.update({ [VALUE]: [] });
    const lines: ZibObject[] = [];
    for (const line of linesOfSources[i]!) {
      const arriving = areMoved ? line : await createChildZib(target, fieldsOfCopy(line));
      if (areMoved) await line.setParent(target);
      else await copySubtree(line, arriving);
      await keepCopiedDrawings(arriving);
      lines.push(arriving);
    }
    await askForLines(target, lines);
    for (const { _id } of lines) arrived.add(_id);
  }
  return arrived;
}

async function clearCell(cell: ZibObject | undefined, kept: ReadonlySet<string>, reason: RemoveReason): Promise<void> {
  if (!cell) return;
  await cell.update({ [VALUE]: [] });
  await cell.markTemplateInstanceAsChangedAfterCreation();
  await removeLinesOf(cell, kept, reason);
}

async function removeLinesOf(cell: ZibObject, kept: ReadonlySet<string>, reason: RemoveReason): Promise<void> {
  if (!cell.isCellInListMode()) return;
  // What is drawn on the pictures of its text lies beside them.
  const lines = (await cell.childrenZibAsync()).filter((line) => !kept.has(line._id) && !line[IS_NOT_SHOWN_IN_EDITOR]);
  await removeZibs(lines, reason, { skipLargeDeletionConfirmation: true });
}
