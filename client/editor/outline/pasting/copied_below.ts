import { hasStrokesElsewhere, withStrokes } from "#client/model/payloads/copied_drawings.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { createRichTextWithSingleReferenceFromId } from "#client/model/rich_text/elements.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import type { LineText } from "../../line/needs.ts";
import type { NotesPort } from "../notes/notes_port.ts";
import { kindOfLook } from "../notes/zib_look.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";

/** What a copy meets on its way through the lines. */
export interface CopyReading {
  notes: NotesPort;
  /** As somebody sees it, written or not. */
  textOf(zibId: string): LineText;
  /** Not all that they list or name is in memory, or some of it is about to go. */
  unread: string[];
  /** It is read for the second time, with all of that. */
  isLoaded?: boolean;
  /** Values that only tables show, or the note's own page. They come along with their note, but for other programs they are none of its lines. */
  unseen: Set<CopiedLine>;
  /** A portal can stand below what it shows. */
  portals: Set<string>;
  /** It comes as a line above the table. */
  nameOfTable?(tableId: string): RichText | undefined;
  /** For who would lose cards and lines with a table: its rows, which then come as lines, and their tag. */
  rowsAsLines?(tableId: string): { rowIds: readonly string[]; tagId: string } | undefined;
}

/** A note with all below it, whether an outline shows it or not. Portals and columns stand for the lines in them. */
export function copiedWithAllBelow(zibId: string, reading: CopyReading): CopiedLine[] {
  const { notes, portals, unread } = reading;
  const type = notes.typeOf(zibId);
  if (type === EditorNodeType.PORTAL && portals.has(zibId)) return [];
  if (type === EditorNodeType.PORTAL) portals.add(zibId);
  const asLines = type === EditorNodeType.TABLE ? reading.rowsAsLines?.(zibId) : undefined;
  if (asLines) {
    const lines = asLines.rowIds.flatMap((id) => copiedWithAllBelow(id, reading));
    return lines.map((line) => withoutTag(line, asLines.tagId));
  }
  if (type === EditorNodeType.TABLE) {
    // Its rows and columns may stand anywhere, and only those in sight need be in memory.
    unread.push(zibId);
    const rows = notes.rowsOfTable(zibId);
    if (!rows) return [];
    // Cells that are not in memory yet would pass for empty ones, and be so in the copy of a table that has them.
    const table = reading.isLoaded ? rows : rows.map(({ columnIds: _, ...row }) => row);
    const { isPrivate } = notes.settings(zibId);
    const { isCardItem } = notes.format(zibId);
    const kind = { ...(isPrivate && { isPrivate }), ...(notes.hasOwnRows?.(zibId) && { tableId: zibId }) };
    const name = reading.nameOfTable?.(zibId) ?? [];
    const lines: CopiedLine[] = [
      { key: name, kind, children: [] },
      { key: [], kind: { ...kind, table, ...(isCardItem && { isCardItem }) }, children: [] },
    ];
    return lines.slice(name.length > 0 ? 0 : 1);
  }
  const { zibIds, areAll } = notes.allListed(zibId);
  if (!areAll) unread.push(zibId);
  const children = copiedAlong(zibIds, reading);
  return type === EditorNodeType.ZIB ? [copiedLine(zibId, children, reading)] : children;
}

function withoutTag(line: CopiedLine, tagId: string): CopiedLine {
  const tags = line.kind?.tags?.filter(({ id }) => id !== tagId);
  return line.kind ? { ...line, kind: { ...line.kind, tags } } : line;
}

/** What comes along with the line above. */
export function copiedAlong(zibIds: readonly string[], reading: CopyReading): CopiedLine[] {
  return zibIds.flatMap((id) => {
    const lines = copiedWithAllBelow(id, reading);
    if (reading.notes.isUnseenValue?.(id)) for (const line of lines) reading.unseen.add(line);
    return lines;
  });
}

/** Texts and pages for other programs are read back together, and need the same lines. */
export function withoutUnseen(lines: readonly CopiedLine[], { unseen }: Pick<CopyReading, "unseen">): CopiedLine[] {
  const seen = lines.filter((line) => !unseen.has(line));
  return unseen.size === 0
    ? seen
    : seen.map((line) => ({ ...line, children: withoutUnseen(line.children, { unseen }) }));
}

export function copiedLine(zibId: string, children: CopiedLine[], { notes, textOf, unread }: CopyReading): CopiedLine {
  const look = notes.format(zibId);
  const kind = { ...kindOfLook(look), ...notes.settings(zibId) };
  const whole = (text: RichText) => {
    if (!hasStrokesElsewhere(text)) return text;
    const drawn = withStrokes(text, notes.knowledgeBaseId);
    if (hasStrokesElsewhere(drawn)) unread.push(zibId);
    return drawn;
  };
  if (notes.lacksNames?.(zibId)) unread.push(zibId);
  const { key, value } = textOf(zibId);
  // Its name alone would pass for a copy.
  const name = notes.isSource?.(zibId) ? createRichTextWithSingleReferenceFromId(zibId) : key;
  if (kind.sidePicture) kind.sidePicture = whole(kind.sidePicture);
  // The source of a card would give its answer away.
  if (look.isPassage && !value && clozeIdentifiersInText(key).length === 0) kind.passageId = zibId;
  return {
    key: whole(name),
    ...(value && { value: whole(value) }),
    ...(Object.keys(kind).length > 0 && { kind }),
    children,
  };
}
