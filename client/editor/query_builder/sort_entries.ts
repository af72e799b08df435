/*
 * Builds the menu by which a table is sorted. Each column's entry works out the complete next
 * sorting from the one given at building time and hands it to the sort callback, so the entries
 * have to be built anew once the sorting has changed.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { SortDirection } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import type { TableSort } from "#client/search/portals/table_sorting.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";

/** One for each column, which turns its direction round, and one for no order at all. */
export function sortEntries(
  columns: readonly ZibObject[],
  current: TableSort,
  nameOf: (column: ZibObject) => string,
  sort: (next: TableSort) => void,
): MenuEntry[] {
  const entries: MenuEntry[] = columns.map((column) => {
    const order = current.find(({ zibId }) => zibId === column._id)?.order;
    // A column without an order starts ascending; after that each choice flips it: none,
    // ascending, descending, ascending.
    const next = order === SortDirection.ASCENDING ? SortDirection.DESCENDING : SortDirection.ASCENDING;
    const name = nameOf(column);
    return {
      label: order ? `${name} ${order === SortDirection.ASCENDING ? "↑" : "↓"}` : name,
      isSelected: order !== undefined,
      isSwitch: true,
      action: () => sort(withColumn(current, column._id, next)),
    };
  });
  if (current.length > 0) entries.push("divider", { label: translate("Don't sort"), action: () => sort([]) });
  return entries;
}

/** Beside what other columns already sort by. */
export function withColumn(sort: TableSort, zibId: string, order: SortDirection): TableSort {
  // The column's old entry is dropped before the new one is appended, so a column appears once and
  // moves to the end: A, B with A turned round becomes B, A.
  return [...sort.filter((entry) => entry.zibId !== zibId), { zibId, order, id: crypto.randomUUID() }];
}
