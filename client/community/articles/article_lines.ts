import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { linesFromElsewhere, originOf } from "#client/editor/clipboard/foreign_lines.ts";
import { copiedWithAllBelow } from "#client/editor/outline/pasting/copied_below.ts";
import "#client/model/payloads/drawing_holders.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { withOwnItems } from "#client/model/payloads/linked_drawings.ts";
import { isRichTextDrawingItem, isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";

/** Notes of a shared document with all below them, for the notes of whoever takes them over. */
export async function linesToTake(owner: string, zibs: readonly ZibObject[]): Promise<CopiedLine[]> {
  const notes = getZibNotes(owner);
  const ids = zibs.map(({ _id }) => _id);
  await notes.loadAllBelow(ids);
  const reading = { notes, textOf: (id: string) => notes.text(id), unread: [], portals: new Set<string>() };
  const lines: CopiedLine[] = [];
  await inSlices(ids, async (id) => lines.push(...copiedWithAllBelow(id, reading)));
  return linesFromElsewhere(lines, originOf(lines, owner)).map((line) => withDrawings(line, owner));
}

/** What is drawn lies on notes of the document, which are not taken along. */
function withDrawings({ children, kind, ...text }: CopiedLine, owner: string): CopiedLine {
  const drawn = (items: RichText): RichText =>
    items.map((item) => (isRichTextDrawingItem(item) || isRichTextImageItem(item) ? withOwnItems(owner, item) : item));
  return {
    key: drawn(text.key),
    ...(text.value && { value: drawn(text.value) }),
    ...(kind && { kind: { ...kind, ...(kind.sidePicture && { sidePicture: drawn(kind.sidePicture) }) } }),
    children: children.map((child) => withDrawings(child, owner)),
  };
}
