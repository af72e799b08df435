import { setColumnWidths } from "#client/model/tables/table_edits.ts";
import type { TableBlock } from "../table_block.ts";

const LEAST_FITTED = 70;
const PADDING = 18;
/** Of the window, for a column that was narrow. */
const MOST = 0.8;

/** As wide as the widest text among the rows in sight. */
export async function fitColumns(block: TableBlock, columnIds: readonly string[]): Promise<void> {
  const widths = new Map(columnIds.map((id) => [id, Math.max(LEAST_FITTED, widthOfContent(block, id))]));
  for (const [id, width] of widths) {
    if (block.view.widthOf(id) < 150) widths.set(id, Math.min(width, innerWidth * MOST));
  }
  await block.edits.write("table-width", (table) => setColumnWidths(table, widths));
}

/** All columns share the width of the page. */
export async function fitToScreen(block: TableBlock): Promise<void> {
  const columns = block.notes.grid.columns;
  const room = block.view.scroller.clientWidth - 26;
  const width = Math.max(LEAST_FITTED, Math.floor(room / columns.length));
  await block.edits.write("fitTableToScreenWidth", (table) =>
    setColumnWidths(table, new Map(columns.map((id) => [id, width]))),
  );
}

function widthOfContent(block: TableBlock, columnId: string): number {
  const holder = document.createElement("div");
  holder.className = "outline-table-measure";
  const cells = block.view.element.querySelectorAll(
    `.table-cell[data-column="${CSS.escape(columnId)}"] > .outline-table-cell-inside`,
  );
  holder.append(...[...cells].map((cell) => cell.cloneNode(true)));
  document.body.append(holder);
  const width = holder.offsetWidth;
  holder.remove();
  return Math.ceil(width) + PADDING;
}
