import { columnKindOf } from "#client/records/column_kinds.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { copySubtree, fieldsOfCopy } from "../moves/duplication.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { loadReferencedZibs, richTextToString } from "../rich_text/plain_text.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { linkSearchPortalToTag, type TableRowText } from "./new_tables.ts";
import { isTableOfOldKind } from "./old_tables.ts";
import { type CellText, createRows, orderRows, writeCells } from "./row_writing.ts";
import { getTableData, isSimpleTable, loadTableTexts, rowsOfTable, textsOfTable } from "./table_data.ts";
import { addTableRows, valueFromText } from "./table_edits.ts";

const { EMBEDDED_SEARCH_ID, PORTAL_DIRECTLY_INCLUDED_ZIB } = ZibFieldKeys;

/** Another look at the same notes; the columns without rows; or everything anew. */
export type TableCopyKind = "view" | "structure" | "contents";

/** Right behind the table. What is written into a copy with a tag of its own changes nothing in the original. */
export function duplicateTable(table: ZibObject, kind: TableCopyKind): Promise<ZibObject> {
  return writeGuarantee("duplicateTable", async () => {
    const [parent, tag] = await Promise.all([table.parentZibAsync(), table.getTagForSearchPortalAsync()]);
    const position = (table.positionAmongSiblings() ?? 0) + 1;
    const fields = { ...fieldsOfCopy(table), [EMBEDDED_SEARCH_ID]: undefined };
    const copy = await (parent ? createChildZib(parent, fields, position) : createZib(table.owner, fields));
    return fillCopy(table, tag, copy, kind);
  });
}

/**
 * The whole table, as a note that has no text yet, and nothing below it. What somebody has changed, emptied or removed since it was copied
 * is there as it was then. Answers whether all that has a column: one may have been deleted.
 */
export function copyTableInto(copy: ZibObject, table: ZibObject, copied: readonly TableRowText[]): Promise<boolean> {
  return writeGuarantee("copyTableInto", async () => {
    await loadTableTexts(table);
    // Days that only the copied cells name would have no words.
    await loadReferencedZibs(copied.flatMap(({ cells }) => cells).flat(), table.owner);
    const { columns = [], visible = [] } = getTableData(table) ?? {};
    const copiedColumns = (copied[0]?.columnIds ?? []).map((id) => columns.find(({ _id }) => _id === id));
    if (copiedColumns.includes(undefined)) return false;
    const rowIds = [...rowsOfTable(table), ...(await rowsHiddenSince(table, copied))];
    const texts = textsOfTable(table, rowIds).slice(1);
    const rows = new Map(rowIds.map((id, i) => [id, texts[i]!]));
    const wordsOf = (text: RichText = []) => richTextToString(text, { knowledgeBaseId: table.owner });
    const changed = copied.flatMap(({ id, cells }) =>
      copiedColumns.flatMap((column, i) => {
        const at = visible.indexOf(column!);
        const text = [cells[i] ?? []].flat();
        const now = rows.get(id ?? "")?.[at];
        // The back of a card is no part of the name that is shown with it.
        const isKept = !id || at === -1 || (now && [text, now].some(hasBack));
        if (isKept || wordsOf(text) === wordsOf(now)) return [];
        return [{ rowId: id, column: column!, text: hasBack(text) ? [wordsOf(text)] : text }];
      }),
    );
    const copyIds = new Map([[copy._id, copy._id]]);
    await copy.update({ ...fieldsOfCopy(table), [EMBEDDED_SEARCH_ID]: undefined });
    await fillCopy(table, await table.getTagForSearchPortalAsync(), copy, "contents", copyIds);
    if (changed.length > 0) await writeFormerCells(copy, changed, copyIds);
    return true;
  });
}

/** By a filter. They come along with the tag, and have their texts, too. */
async function rowsHiddenSince(table: ZibObject, copied: readonly TableRowText[]): Promise<string[]> {
  const tagId = getTableData(table)?.tag._id;
  const shown = new Set(rowsOfTable(table));
  const others = copied.flatMap(({ id }) => (id && !shown.has(id) ? [id] : []));
  const present = await getZibCollection(table.owner).findManyAsync(others);
  // Some may stand below other rows.
  await inSlices(present, (row) => row.getAncestorsAsync());
  const isBelowTag = (row: ZibObject) => row.getAncestors().some(({ _id }) => _id === tagId);
  const hidden = present.filter((row) => isBelowTag(row) && row.typeParentIds().includes(tagId!));
  await inSlices(hidden, (row) => row.allDescendantsAsync());
  return hidden.map(({ _id }) => _id);
}

const hasBack = (text: RichText): boolean =>
  text.some((item) => typeof item !== "string" && item.i === RichTextElementKind.CARD_DELIMITER);

async function writeFormerCells(
  copy: ZibObject,
  cells: readonly { rowId: string; column: ZibObject; text: RichText }[],
  copyIds: Map<string, string>,
): Promise<void> {
  const removed = [...new Set(cells.map(({ rowId }) => rowId))].filter((id) => !copyIds.has(id));
  const added = removed.length > 0 ? await addTableRows(copy, rowsOfTable(copy).length, removed.length) : [];
  for (const [i, id] of removed.entries()) copyIds.set(id, added[i]!._id);
  const written: CellText[] = [];
  for (const { rowId, column, text } of cells) {
    const { content } = columnKindOf(column[ZibFieldKeys.FIELD_TYPE]);
    const columnId = copyIds.get(column._id)!;
    // Between the names of several there are commas.
    const chosen = content === "options" ? text.filter(isRichTextZibReferenceItem) : text;
    const isNamed = text.length > 0 && chosen.length === 0;
    const columnOfCopy = isNamed && (await getZibCollection(copy.owner).findOneAsync(columnId));
    const value = columnOfCopy ? await valueFromText(richTextToString(text), columnOfCopy) : chosen;
    // Times are computed.
    if (content !== "time") written.push({ rowId: copyIds.get(rowId)!, columnId, text: value, replacesLines: true });
  }
  await writeCells(copy, written, new Set(added.map(({ _id }) => _id)));
}

async function fillCopy(
  table: ZibObject,
  tag: ZibObject | undefined,
  copy: ZibObject,
  kind: TableCopyKind,
  copyIds?: Map<string, string>,
): Promise<ZibObject> {
  const tagOfCopy = kind !== "view" && tag ? await copyTag(table, tag, copy, kind === "contents", copyIds) : tag;
  // Older tables show the notes with the tag above them. That would be the one of the original.
  if (isTableOfOldKind(table) && tagOfCopy) {
    await copy.setViewType(SearchPortalViewType.TABLE);
    await linkSearchPortalToTag({ searchPortal: copy, tag: tagOfCopy });
  }
  await copy.runSearchPortalQuery({ forceRun: true });
  return copy;
}

async function copyTag(
  table: ZibObject,
  tag: ZibObject,
  copy: ZibObject,
  withRows: boolean,
  // It may stand below the tag itself.
  copyIds = new Map([[copy._id, copy._id]]),
): Promise<ZibObject> {
  const newTag = await createChildZib(copy, fieldsOfCopy(tag));
  const mapId = await copySubtree(tag, newTag, { instances: withRows ? "copied" : "leftOut", copyIds });
  // It names its columns and templates, which have their copies only now.
  await newTag.update(fieldsOfCopy(tag, mapId));
  await keepPrivate(newTag, tag);
  if (withRows) await table.directlyIncludedZibAsync();
  const rows = withRows ? await getZibCollection(table.owner).findManyAsync(rowsOfTable(table)) : [];
  // Rows that live in other documents come too, but to the new table, with values for its columns.
  for (const row of await fromAbove(rows)) {
    // It may have come with another row.
    if (copyIds.has(row._id)) continue;
    const newRow = await createChildZib(newTag, fieldsOfCopy(row, mapId));
    await keepPrivate(newRow, row);
    await copySubtree(row, newRow, { copyIds });
    await keepCopiedDrawings(newRow);
  }
  await copy.update({ ...fieldsOfCopy(table, mapId), [EMBEDDED_SEARCH_ID]: undefined });
  if (!withRows) await copy.update({ [PORTAL_DIRECTLY_INCLUDED_ZIB]: undefined });
  // It would make its first row by itself, and undo would leave the table for the sake of that.
  if (!withRows && isSimpleTable(table)) await createRows(newTag, 1, (ids) => orderRows(copy, ids, ids));
  return newTag;
}

/** It may have stood in something private, and the new table need not. */
async function keepPrivate(copy: ZibObject, original: ZibObject): Promise<void> {
  const isOpen = !copy.getHasAncestorWithPrivatePowerup();
  if (isOpen && original.getHasAncestorWithPrivatePowerup()) await copy.setIsPrivate(true);
}

async function fromAbove(zibs: readonly ZibObject[]): Promise<ZibObject[]> {
  const depths = new Map(
    await Promise.all(zibs.map(async (zib) => [zib, (await zib.getAncestorsAsync()).length] as const)),
  );
  return zibs.toSorted((one, other) => depths.get(one)! - depths.get(other)!);
}
