/*
 * Puts several lines into a table cell as one undo step, then sets the caret at the start of the
 * last one. Text already in the cell is turned into a list line and the new lines go behind it; in
 * a cell without text they follow its last child, if it has one. They are created from the given
 * lines unless the caller passes `move`, which places lines itself and returns their ids.
 */
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import type { KeptPlace } from "#client/editor/line/kept_place.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { LinesForCell } from "#client/editor/outline/needs.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { askForLines, turnCellIntoList } from "#client/model/tables/list_cells.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { keyOfPlace } from "../cell_places.ts";

/** The text of the cell becomes its first line, and the others follow. Hold the keys: the caret goes on in the last one. */
export async function addLinesToCell(
  { lines, move }: LinesForCell,
  outline: HierarchyEditorTreeController,
  { line, zibId: textId }: KeptPlace,
): Promise<void> {
  // Kept from before the first await, to tell at the end whether the focus has moved. The caret
  // must be in a table cell here, since neither the node nor the cell is checked.
  const node = outline.focus.node!;
  const { rowId, columnId } = line.inputs.place!.cell!;
  // The lines may have come over selected words, which undo brings back with the same step.
  const writeText = outline.texts.writeOfNow(textId);
  const collection = getZibCollection(outline.notes.knowledgeBaseId);
  const notes = getZibNotes(outline.notes.knowledgeBaseId);
  await notes.findNamed(namesIn(lines));
  const lastId = await outline.writes.addAtOnce("pasteIntoCell", async () => {
    await writeText?.();
    const row = await collection.findOneAsync(rowId);
    const cell = await row?.getOrCreateSlotChildAsync(columnId);
    if (!cell) return undefined;
    const text = cell.value ?? [];
    const first = text.length > 0 ? await turnCellIntoList(cell, [], text) : undefined;
    const { _id: id } = cell;
    const afterId = first?._id ?? (await cell.childrenZibAsync()).at(-1)?._id;
    const place = { portalId: id, parentId: id, afterId };
    const added = move ? await move(place) : (await createLines(notes, lines, place)).map(({ zib }) => zib._id);
    await askForLines(cell, await collection.findManyAsync(added));
    return added.at(-1);
  });
  // Without a cell or an added line there is nowhere to go. If the focus has moved to another node
  // meanwhile, it stays there, and the lines remain added.
  if (!lastId || outline.focus.node !== node) return;
  const inList = { lineId: lastId };
  outline.focus.focusInBlock(node, keyOfPlace({ rowId, columnId }), { type: FocusPropsType.Text, anchor: 0, inList });
}
