/*
 * Gives all selected rows the same value in one column, or the same tag. The menu lists the
 * columns that can be written to, and the kind of column decides how the value is asked for: two
 * fixed choices for boxes, a text question for typed values, a picker for the rest. Fixed choices
 * and typed text end in writeAll, while the picker writes through the cells object handed to it.
 */
import { askForText } from "#client/editor/line/text_question.tsx";
import { richTextFromString } from "#client/model/rich_text/elements.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import { translate } from "#client/runtime/translate.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { CellPlace } from "../cell_places.ts";
import { type ChosenCells, cellsOfTable } from "../editing/chosen_cells.ts";
import { chooseTag } from "../note_question.ts";
import type { TableBlock } from "../table_block.ts";
import { isComputed, isTyped } from "../view/cell_drawing.ts";

/** One value for a column of all selected rows. Names are left out: each row has its own. */
export function setValueOfRows(block: TableBlock, anchor: HTMLElement): void {
  const { notes, selectedRows } = block;
  const columns = notes.data?.visible.filter(({ _id }) => _id !== notes.data!.tag._id) ?? [];
  const writable = columns.filter(({ _id: columnId }) => !isComputed(notes.typeOf({ rowId: "", columnId })));
  // What opens next takes the focus when the menu is gone.
  const later = (act: () => void) => () => setTimeout(act);
  showMenu(
    anchor,
    writable.map((column) => {
      // At least one row has to be selected, because the first place stands for the whole column
      // when its type is looked up here and in askForValue.
      const places = selectedRows.map((rowId) => ({ rowId, columnId: column._id }));
      const label = notes.nameOf(column);
      if (columnKindOf(notes.typeOf(places[0]!)).content !== "box") {
        return { label, action: later(() => void askForValue(block, places, label, anchor)) };
      }
      // A box is written as text like any other value, with Yes for checked and No for unchecked.
      const write = (text: string) => () => void writeAll(block, places, text);
      const options = [
        { label: translate("Checked"), action: write("Yes") },
        { label: translate("Not checked"), action: write("No") },
      ];
      return { label, options };
    }),
  );
}

async function askForValue(block: TableBlock, places: CellPlace[], label: string, anchor: HTMLElement): Promise<void> {
  if (isTyped(block.notes.typeOf(places[0]!))) {
    // The column id is part of the key, so each column keeps a draft of its own.
    const draft = `valueOfRows.${places[0]!.columnId}`;
    const text = await askForText({ anchor: anchor.getBoundingClientRect(), label, draft });
    // Only undefined means that the question was given up. An empty answer is written too.
    if (text !== undefined) await writeAll(block, places, text);
    return;
  }
  const { openPicker } = await import("../editing/cell_pickers.tsx");
  // What they hold already stays.
  await block.readRows(places.map(({ rowId }) => rowId));
  // The spread has to come first, so that the three members after it replace those of
  // cellsOfTable.
  const cells: ChosenCells = {
    ...cellsOfTable(block),
    // Thousands of them take a while, in which somebody may write elsewhere.
    change: (name, body) => block.edits.write(name, body),
    // The rows stay selected, wherever their selection ends.
    left: undefined,
    goDown: undefined,
  };
  openPicker(cells, places, anchor);
}

function writeAll(block: TableBlock, places: readonly CellPlace[], text: string): Promise<void> {
  return block.edits.writeTexts(places.map((place) => ({ ...place, text: richTextFromString(text) })));
}

export async function tagRows(block: TableBlock, anchor: HTMLElement): Promise<void> {
  // Collected before the question opens, so a selection that changes meanwhile doesn't matter. Ids
  // without a note drop out.
  const rows = block.selectedRows.flatMap((id) => block.notes.find(id) ?? []);
  const tag = await chooseTag(anchor.getBoundingClientRect());
  if (tag) await block.edits.write("tagTableRows", () => tag.addTypeChildren(rows));
}
