import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { linesFromElsewhere, originOf } from "#client/editor/clipboard/foreign_lines.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { copiedWithAllBelow } from "#client/editor/outline/pasting/copied_below.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";

/** Notes of a shared document with all below them, for the notes of whoever takes them over. */
export async function linesToTake(owner: string, zibs: readonly ZibObject[]): Promise<CopiedLine[]> {
  const notes = getZibNotes(owner);
  const ids = zibs.map(({ _id }) => _id);
  await notes.loadAllBelow(ids);
  const reading = { notes, textOf: (id: string) => notes.text(id), unread: [], portals: new Set<string>() };
  const lines: CopiedLine[] = [];
  await inSlices(ids, async (id) => lines.push(...copiedWithAllBelow(id, reading)));
  return linesFromElsewhere(lines, originOf(lines, owner));
}
