/*
 * Indents or outdents whole rows of code by editing the start of each one, and carries the
 * selection along as plain offsets.
 */
import { isTextItem, textItem } from "../items/items.ts";
import type { LinearEditor } from "../items/linear_editor.ts";
import { replaceStretch, setSelectionOffset } from "../items/transforms.ts";

const STEP = "  ";

/** Tab in code: moves the rows with the caret or the selection in or out. */
export function shiftCodeRows(core: LinearEditor, direction: 1 | -1): void {
  const selected = core.selectionOffsets();
  if (!selected) return;
  let { anchor, focus } = selected;
  const text = core.text.map((item) => (isTextItem(item) ? item.text : "\uFFFC")).join("");
  const firstRow = text.slice(0, Math.min(anchor, focus)).lastIndexOf("\n") + 1;
  const rows = [firstRow];
  // A row is taken when the line break before it lies ahead of the selection's end, so a selection
  // that stops right at a row's start still moves that row.
  for (
    let at = text.indexOf("\n", firstRow);
    at >= 0 && at < Math.max(anchor, focus);
    at = text.indexOf("\n", at + 1)
  ) {
    rows.push(at + 1);
  }
  // The last row goes first, so no edit shifts the start of a row that is still to come.
  for (const row of rows.reverse()) {
    const removed = direction === 1 ? 0 : /^(?:\t| {0,2})/.exec(text.slice(row))![0].length;
    const added = direction === 1 ? STEP.length : 0;
    if (removed + added === 0) continue;
    replaceStretch(core, row, row + removed, added ? [textItem(STEP)] : []);
    // With the caret at 2 in "a\n b", removing the blank would give 1, on the row above; the
    // maximum holds it at the row's start, 2.
    const follow = (offset: number) => (offset < row ? offset : Math.max(row, offset + added - removed));
    [anchor, focus] = [follow(anchor), follow(focus)];
  }
  setSelectionOffset(core, anchor, focus);
}
