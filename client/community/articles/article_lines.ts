import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { linesFromElsewhere, originOf } from "#client/editor/clipboard/foreign_lines.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { type CopyReading, copiedWithAllBelow } from "#client/editor/outline/pasting/copied_below.ts";
import { isRichTextZibReferenceItem } from "#client/model/rich_text/elements.ts";
import { keyOfName } from "#client/model/rich_text/plain_text.ts";
import { getTableData, rowsOfTable } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";

const { GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;

export interface LinesToTake {
  lines: CopiedLine[];
  /** Of the notes that they come from: a line behind those below it. Tables have none. */
  sourceIds: string[];
  /** Of the notes that they refer to, by `keyOfName`. */
  names: Readonly<Record<string, string>>;
}

/**
 * Notes of a shared document with all below them, for the notes of whoever takes them over. With `keepsLinks`, references between them
 * stay for `linkCopies`.
 */
export async function linesToTake(
  owner: string,
  zibs: readonly ZibObject[],
  { keepsLinks = false } = {},
): Promise<LinesToTake> {
  const notes = getZibNotes(owner);
  const zibWithId = (id: string) => getZibCollection(owner).findOne(id);
  const sourceIds: string[] = [];
  const textOf = (id: string) => {
    sourceIds.push(id);
    const text = notes.text(id);
    const zib = zibWithId(id);
    if (!text.value || !zib?.getSlotThisRepresents()?.isTextEmpty()) return text;
    // The card of a cell asks by the name of its column. Where that has none, it asks by the row.
    return { ...text, key: zib.parentZib()?.key ?? [] };
  };
  const rowsAsLines = (tableId: string) => rowsWithCards(zibWithId(tableId));
  const ids = zibs.map(({ _id }) => _id);
  await notes.loadAllBelow(ids);
  const reading = { notes, textOf, unread: [], unseen: new Set<CopiedLine>(), portals: new Set<string>(), rowsAsLines };
  const lines: CopiedLine[] = [];
  await inSlices(ids, async (id) => lines.push(...copiedWithAllBelow(id, reading)));
  const origin = originOf(lines, owner);
  const taken = linesFromElsewhere(lines, { ...origin, ...(keepsLinks && { comingIds: new Set(sourceIds) }) });
  return { lines: taken, sourceIds, names: origin.names };
}

/** A table is copied as texts alone. Cards, and lines below its rows, would stay behind. */
function rowsWithCards(table: ZibObject | undefined): ReturnType<NonNullable<CopyReading["rowsAsLines"]>> {
  const { tag, columns = [] } = (table && getTableData(table)) ?? {};
  // The rows of other tables stand elsewhere as lines, and would come twice.
  if (!table || !tag || tag.parent !== table._id) return undefined;
  const all = getZibCollection(tag.owner).findMany(rowsOfTable(table), { reactive: false });
  const rows = all.filter((row) => row.parent === tag._id && (!row.isTextEmpty() || row.hasChildren()));
  const hasLines = (row: ZibObject) => row.childrenZibLazy().some((child) => !child.getSlotThisRepresentsId());
  const isNeeded = columns.some((column) => column[GENERATE_CARDS_FOR_COLUMN]) || rows.some(hasLines);
  return isNeeded ? { rowIds: rows.map(({ _id }) => _id), tagId: tag._id } : undefined;
}

/** In the write that has made the copies: they refer to each other as their originals do. */
export async function linkCopies(
  { names, sourceIds }: LinesToTake,
  copies: ReadonlyMap<string, ZibObject>,
): Promise<void> {
  const sources = new Set(sourceIds);
  const link = (text: RichText) =>
    text.map((item): RichTextItem => {
      if (!isRichTextZibReferenceItem(item) || !sources.has(item._id)) return item;
      const { aliasId: _, ...reference } = item;
      const copy = copies.get(item._id);
      return copy ? { ...reference, _id: copy._id } : (names[keyOfName(item)] ?? "");
    });
  const isLinked = (text: RichText | null | undefined) =>
    text?.some((item) => isRichTextZibReferenceItem(item) && sources.has(item._id)) === true;
  for (const copy of copies.values()) {
    const { key, value } = copy;
    if (!isLinked(key) && !isLinked(value)) continue;
    await copy.update({ ...(isLinked(key) && { key: link(key!) }), ...(isLinked(value) && { value: link(value!) }) });
  }
}

interface MadeLine {
  zib: ZibObject;
  children: readonly (MadeLine | undefined)[];
}

/** The lines that were made of them, by the ids of their sources. Some may have been left out. */
export function copiesBySource({ lines, sourceIds }: LinesToTake, created: MadeLine["children"]) {
  const copiesOf = (copied: readonly CopiedLine[], made: MadeLine["children"]): (ZibObject | undefined)[] =>
    copied.flatMap(({ children, kind }, i) => {
      const { zib, children: below = [] } = made[i] ?? {};
      return kind?.table ? [] : [...copiesOf(children, below), zib];
    });
  return new Map(copiesOf(lines, created).flatMap((zib, i) => (zib ? [[sourceIds[i]!, zib] as const] : [])));
}
