/*
 * Splits a table cell's text at the caret and hands both parts on to be made into lines of a list.
 * Focus, place and text are read before the first wait, as they may change during it. Pending
 * edits are written next, then the list is made in one named step, and last the caret is set.
 */
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { linearEditorTextToRichText } from "#client/editor/line/items/conversion.ts";
import { sliceItems } from "#client/editor/line/items/points.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { turnCellIntoList } from "#client/model/tables/list_cells.ts";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { placeOfKey } from "../cell_places.ts";

/** The text of the cell with the caret becomes lines, split at the caret, which goes on in the second one. Hold the keys. */
export async function turnFocusedCellIntoList(lookup: CommandLookup): Promise<void> {
  const outline = lookup.outline!;
  const { core } = lookup.line!;
  const node = outline.focus.node!;
  const key = outline.focus.placeInBlock!;
  const { rowId, columnId } = placeOfKey(key)!;
  // Without a selection all the text goes into the first line. With the caret at 1, `abcd` becomes
  // `a` and `bcd`.
  const caret = core.selectionOffsets()?.focus ?? core.length;
  const textBetween = (from: number, to: number) => linearEditorTextToRichText(sliceItems(core.text, from, to));
  const [before, after] = [textBetween(0, caret), textBetween(caret, Number.POSITIVE_INFINITY)];
  await writeAllEdits();
  const line = await outline.writes.addAtOnce("turnTableCellIntoList", async () => {
    const cell = await lookup.findZib(rowId)?.getOrCreateSlotChildAsync(columnId);
    return cell && turnCellIntoList(cell, before, after);
  });
  // Nothing came back, for instance because the row is gone, so the focus stays where it is.
  if (!line) return;
  // The block and cell keep the focus, and `inList` names the line within them.
  const inList = { lineId: line._id, isAtStart: true };
  outline.focus.focusInBlock(node, key, { type: FocusPropsType.Text, anchor: 0, focus: 0, inList });
}
