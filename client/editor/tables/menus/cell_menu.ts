/*
 * Opens the menu of a cell, which gathers commands for the clipboard and the ways to the menus of
 * its row, column and table. The entries of the column are loaded before anything is shown.
 * Commands that need the focus, or open another menu, are put off until this one has closed.
 */
import { translate } from "#client/runtime/translate.ts";
import { doInTurn, holdingKeys, pressInTurn } from "#client/ui/focus/held_keys.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { CellPlace } from "../cell_places.ts";
import { readClipboard } from "../editing/table_clipboard.ts";
import type { TableBlock } from "../table_block.ts";
import { columnEntries } from "./column_menu.ts";
import { cellFormatEntries } from "./format_menu.ts";
import { showRowMenu } from "./row_menu.ts";
import { showTableMenu } from "./table_menu.ts";

export async function showCellMenu(block: TableBlock, place: CellPlace, anchor: PopupAnchor): Promise<void> {
  const { notes } = block;
  const column = notes.find(place.columnId);
  if (!column || block.readOnly) return;
  const selected = block.selectedCells.map((row) => row[0]!.rowId);
  // A click in a selected row means all selected rows, any other its own row. The header is taken
  // out, and if nothing remains, as for a click on it alone, the entry for rows is missing.
  const rows = (selected.includes(place.rowId) ? selected : [place.rowId]).filter((id) => id !== notes.data!.tag._id);
  const later = (show: () => void) => () => setTimeout(show);
  // The menu has to be gone, and the cells or the selected words to have the focus back.
  const copy = (command: "copy" | "cut") =>
    later(() =>
      doInTurn(() => {
        // A caret without selected words means its cell.
        const caret = block.focus?.isTyping && getSelection()?.isCollapsed ? block.focus.place : undefined;
        // execCommand works on the current selection, so the cell is selected first. After a copy
        // the caret goes back into it; after a cut the cell stays selected.
        if (caret) block.select(caret);
        document.execCommand(command);
        if (caret && command === "copy") block.type(caret);
      }),
    );
  // Reading the clipboard takes time, and keys pressed meanwhile are held so that they come after
  // the paste.
  const paste = later(() => void holdingKeys(async () => pressInTurn([await readClipboard()])));
  const ofColumn = await columnEntries(block, column);
  showMenu(anchor, [
    { label: translate("Cut"), shortcut: "Mod+X", action: copy("cut") },
    { label: translate("Copy"), shortcut: "Mod+C", action: copy("copy") },
    { label: translate("Paste"), shortcut: "Mod+V", action: paste },
    "divider",
    ...(rows.length > 0 ? [{ label: translate("Row"), action: later(() => showRowMenu(block, rows, anchor)) }] : []),
    { label: translate("Column"), options: ofColumn },
    {
      label: translate("Table"),
      action: later(() => showTableMenu(block, anchor)),
    },
    ...(notes.isSimple ? [{ label: translate("Format"), options: cellFormatEntries(block) }] : []),
    "divider",
    { label: translate("Clear"), action: () => void block.edits.clear() },
  ]);
}
