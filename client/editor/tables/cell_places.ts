/** A cell by its row and its column: it may hold no note yet, and stays the same while others come and go. */
export interface CellPlace {
  rowId: string;
  columnId: string;
}

/** The cells that can be selected. A header belongs to them only where it is shown as cells. */
export interface Grid {
  rows: readonly string[];
  columns: readonly string[];
}

export interface CellRange {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export const keyOfPlace = ({ rowId, columnId }: CellPlace): string => `${rowId} ${columnId}`;

export function placeOfKey(key: string | undefined): CellPlace | undefined {
  const [rowId, columnId] = key?.split(" ") ?? [];
  return rowId && columnId ? { rowId, columnId } : undefined;
}

export const isSamePlace = (one: CellPlace | undefined, other: CellPlace | undefined): boolean =>
  one?.rowId === other?.rowId && one?.columnId === other?.columnId;

/** The rectangle between two corners. Nothing when one of them is gone. */
export function rangeBetween(grid: Grid, one: CellPlace, other: CellPlace): CellRange | undefined {
  const rows = [grid.rows.indexOf(one.rowId), grid.rows.indexOf(other.rowId)];
  const columns = [grid.columns.indexOf(one.columnId), grid.columns.indexOf(other.columnId)];
  if (Math.min(...rows, ...columns) < 0) return undefined;
  return {
    top: Math.min(...rows),
    left: Math.min(...columns),
    bottom: Math.max(...rows),
    right: Math.max(...columns),
  };
}

/** Row by row. */
export function placesIn(grid: Grid, { top, left, bottom, right }: CellRange): CellPlace[][] {
  const columns = grid.columns.slice(left, right + 1);
  return grid.rows.slice(top, bottom + 1).map((rowId) => columns.map((columnId) => ({ rowId, columnId })));
}

/** Nothing past the edge. */
export function stepFrom(grid: Grid, { rowId, columnId }: CellPlace, down: number, right: number) {
  const next = {
    rowId: grid.rows[grid.rows.indexOf(rowId) + down],
    columnId: grid.columns[grid.columns.indexOf(columnId) + right],
  };
  return next.rowId && next.columnId ? (next as CellPlace) : undefined;
}

/** As Tab goes: on in the next row behind the last cell of one. */
export function nextInOrder(grid: Grid, place: CellPlace, direction: 1 | -1): CellPlace | undefined {
  const beside = stepFrom(grid, place, 0, direction);
  if (beside) return beside;
  const rowId = grid.rows[grid.rows.indexOf(place.rowId) + direction];
  const columnId = grid.columns.at(direction > 0 ? 0 : -1);
  return rowId && columnId ? { rowId, columnId } : undefined;
}

/**
 * What is pasted into a selection: the block itself at its first cell, or repeated as often as it goes into the selection
 * without a rest.
 */
export function fillSelection<T>(block: readonly (readonly T[])[], height: number, width: number): T[][] {
  const [rows, columns] = [block.length, block[0]?.length ?? 0];
  const fits = rows > 0 && columns > 0 && height % rows === 0 && width % columns === 0;
  const [high, wide] = fits ? [height, width] : [rows, columns];
  return Array.from({ length: high }, (_, row) =>
    Array.from({ length: wide }, (_, column) => block[row % rows]![column % columns]!),
  );
}
