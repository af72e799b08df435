import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { resizeSimpleTable } from "#client/model/tables/table_edits.ts";
import type { TableBlock } from "../table_block.ts";
import { make } from "../view/cell_drawing.ts";

const NEW_COLUMN = 120;
const NEW_ROW = 37;

/** The corner of a simple table makes it larger or smaller. Until it is released, only its new size is shown. */
export function dragCorner(press: PointerEvent, block: TableBlock, signal: AbortSignal): void {
  const { notes, view } = block;
  const { corner } = view;
  const sheet = view.element.querySelector(".outline-table-sheet")!;
  const { left, top, right, bottom } = sheet.getBoundingClientRect();
  const edges = {
    across: [...view.element.querySelectorAll(".outline-table-header > .outline-table-cell")].map(
      (cell) => cell.getBoundingClientRect().right - left,
    ),
    down: [...view.element.querySelectorAll(".outline-table-row")].map(
      (row) => row.getBoundingClientRect().bottom - top,
    ),
  };
  const frame = make("div", "outline-table-grown");
  let size = { rows: notes.grid.rows.length, columns: notes.grid.columns.length };
  press.preventDefault();
  press.stopPropagation();
  followPointer(press, block.place.outline.view.scroller, {
    signal,
    begin: () => {
      corner.classList.add("is-dragged");
      view.frame.append(frame);
      return true;
    },
    move: (x, y) => {
      const columns = countFor(x - left, edges.across, right - left, NEW_COLUMN);
      // Rows that are not mounted end further down than any that is.
      const rows = countFor(y - top, edges.down, bottom - top, NEW_ROW) + notes.grid.rows.length - edges.down.length;
      size = { rows: Math.max(1, rows), columns };
      frame.style.width = `${x - left}px`;
      frame.style.height = `${y - top}px`;
      frame.dataset.size = `${size.columns} × ${size.rows}`;
      return true;
    },
    end: (isReleased) => {
      corner.classList.remove("is-dragged");
      frame.remove();
      if (isReleased) void block.edits.write("drag-diagonal-update", (table) => resizeSimpleTable(table, size));
    },
  });
}

/** How many parts end before a place, with new ones behind the last of them. */
function countFor(place: number, ends: readonly number[], end: number, newOne: number): number {
  if (place > end) return ends.length + Math.round((place - end) / newOne);
  const isBefore = (at: number) => place >= (at + (ends[ends.indexOf(at) - 1] ?? 0)) / 2;
  return Math.max(1, ends.filter(isBefore).length);
}
