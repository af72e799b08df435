import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { linesFromElsewhere, originOf } from "#client/editor/clipboard/foreign_lines.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { copiedWithAllBelow } from "#client/editor/outline/pasting/copied_below.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";

export interface LinesToTake {
  lines: CopiedLine[];
  /** Of the notes that they come from: a line behind those below it. Tables have none. */
  sourceIds: string[];
}

/** Notes of a shared document with all below them, for the notes of whoever takes them over. */
export async function linesToTake(owner: string, zibs: readonly ZibObject[]): Promise<LinesToTake> {
  const notes = getZibNotes(owner);
  const sourceIds: string[] = [];
  const textOf = (id: string) => {
    sourceIds.push(id);
    return notes.text(id);
  };
  const ids = zibs.map(({ _id }) => _id);
  await notes.loadAllBelow(ids);
  const reading = { notes, textOf, unread: [], portals: new Set<string>() };
  const lines: CopiedLine[] = [];
  await inSlices(ids, async (id) => lines.push(...copiedWithAllBelow(id, reading)));
  return { lines: linesFromElsewhere(lines, originOf(lines, owner)), sourceIds };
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
