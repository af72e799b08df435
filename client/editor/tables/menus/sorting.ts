/*
 * Stores the sort order of a table and offers the menu for choosing it. Both ways in, by a column
 * or by the menu, start from the stored order and end in sortTable.
 */
import { sortEntries, withColumn } from "#client/editor/query_builder/sort_entries.ts";
import type { SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeSort } from "#client/search/portals/result_views.ts";
import type { TableSort } from "#client/search/portals/table_sorting.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { TableBlock } from "../table_block.ts";

const { TABLE_SORT } = ZibFieldKeys;

/** The rows move at once, also under the selection: it was asked for. */
export async function sortTable(block: TableBlock, sort: TableSort): Promise<void> {
  // writeSort answers whether writing was enough. If not, the query runs again, and only after the
  // write, so that it sees the new order.
  const isWhole = await block.edits.write("tableSort", (table) => writeSort(table, sort));
  if (!isWhole) await block.runQuery();
}

/**
 * A table without a stored order gives an empty list, so callers needn't tell the two apart.
 */
const sortOf = ({ notes }: TableBlock): TableSort => notes.table?.[TABLE_SORT] ?? [];

export const sortByColumn = (block: TableBlock, columnId: string, order: SortDirection): Promise<void> =>
  sortTable(block, withColumn(sortOf(block), columnId, order));

export function showSortMenu(block: TableBlock, anchor: PopupAnchor): void {
  const { notes } = block;
  const sort = (next: TableSort) => void sortTable(block, next);
  showMenu(
    anchor,
    sortEntries(notes.data?.visible ?? [], sortOf(block), (column) => notes.nameOf(column), sort),
  );
}
