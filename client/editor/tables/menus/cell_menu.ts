import { translate } from "#client/runtime/translate.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { CellPlace } from "../cell_places.ts";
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
  const rows = (selected.includes(place.rowId) ? selected : [place.rowId]).filter((id) => id !== notes.data!.tag._id);
  const later = (show: () => void) => () => setTimeout(show);
  const ofColumn = await columnEntries(block, column);
  showMenu(anchor, [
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
