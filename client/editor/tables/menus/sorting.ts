import { orderRows } from "#client/model/tables/row_writing.ts";
import { rowsOfTable } from "#client/model/tables/table_data.ts";
import { setTableSort } from "#client/model/tables/table_edits.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { sortTableRowsBySlots } from "#client/search/portals/table_sorting.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { TableBlock } from "../table_block.ts";

const { TABLE_SORT } = ZibFieldKeys;

type Sort = Parameters<typeof setTableSort>[1];
/**
 * The rows move at once, also under the selection: it was asked for. Their places are written with the sort, so that undo brings
 * back an order that was made by hand.
 */
export async function sortTable(block: TableBlock, entries: Sort): Promise<void> {
  const isWhole = await block.edits.write("tableSort", async (table) => {
    await setTableSort(table, entries);
    if (entries.length === 0) return false;
    const rows = await getZibCollection(table.owner).findManyAsync(rowsOfTable(table));
    await sortTableRowsBySlots(rows, entries, table.owner);
    await orderRows(
      table,
      rows.map(({ _id }) => _id),
    );
    return rows.length < table.getMaxSearchPortalResults();
  });
  // Others may come first now.
  if (!isWhole) await block.runQuery();
}

/** Beside what other columns already sort by. */
export function sortByColumn(block: TableBlock, columnId: string, order: SortDirection): Promise<void> {
  const others = (block.notes.table?.[TABLE_SORT] ?? []).filter(({ zibId }) => zibId !== columnId);
  return sortTable(block, [...others, { zibId: columnId, order, id: crypto.randomUUID() }]);
}

export function showSortMenu(block: TableBlock, anchor: PopupAnchor): void {
  const { notes } = block;
  const { data, table } = notes;
  const current = table?.[TABLE_SORT] ?? [];
  const entries: MenuEntry[] = (data?.visible ?? []).map((column) => {
    const order = current.find(({ zibId }) => zibId === column._id)?.order;
    const next = order === SortDirection.ASCENDING ? SortDirection.DESCENDING : SortDirection.ASCENDING;
    const name = notes.nameOf(column);
    return {
      label: order ? `${name} ${order === SortDirection.ASCENDING ? "↑" : "↓"}` : name,
      isSelected: order !== undefined,
      isSwitch: true,
      action: () => void sortByColumn(block, column._id, next),
    };
  });
  if (current.length > 0)
    entries.push("divider", { label: translate("Don't sort"), action: () => void sortTable(block, []) });
  showMenu(anchor, entries);
}
