import { orderRows } from "#client/model/tables/row_writing.ts";
import { rowsOfTable } from "#client/model/tables/table_data.ts";
import { setTableSort } from "#client/model/tables/table_edits.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type SearchPortalOrder, SearchPortalQueryType, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { removeMade } from "./made_notes.ts";
import { sortTableRowsBySlots, type TableSort } from "./table_sorting.ts";

const {
  SEARCH_PORTAL_ORDER,
  SEARCH_PORTAL_ORDER_SLOT_ID,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: BUNDLE,
  VIEW_QUERY_TYPE,
  VIEW_TYPE,
} = ZibFieldKeys;

/** One list, or a group for each document, day, or value of a property. */
export async function groupResults(portal: ZibObject, order: SearchPortalOrder, slotId?: string): Promise<void> {
  await writeView(portal, { [SEARCH_PORTAL_ORDER]: order, [SEARCH_PORTAL_ORDER_SLOT_ID]: slotId });
}

/** Its columns, sort and filter stay stored while it is a list. */
export async function showResultsAsTable(portal: ZibObject, isTable: boolean): Promise<void> {
  await writeView(portal, {
    [VIEW_TYPE]: isTable ? SearchPortalViewType.TABLE : undefined,
    [VIEW_QUERY_TYPE]: isTable ? SearchPortalQueryType.SINGLE_TAG : SearchPortalQueryType.QUERY,
  });
}

/**
 * By what stands in these columns, the last of them first. The places of the rows are written with the sort, so that undo brings back
 * an order that was made by hand. Answers whether these are all rows there are: of more, others may come first now.
 */
export async function writeSort(portal: ZibObject, sort: TableSort): Promise<boolean> {
  await setTableSort(portal, sort);
  if (sort.length === 0) return false;
  const rows = await getZibCollection(portal.owner).findManyAsync(rowsOfTable(portal));
  await sortTableRowsBySlots(rows, sort, portal.owner);
  await orderRows(
    portal,
    rows.map(({ _id }) => _id),
  );
  return rows.length < portal.getMaxSearchPortalResults();
}

export async function sortResults(portal: ZibObject, sort: TableSort): Promise<void> {
  const isWhole = await writeGuarantee("tableSort", { isUserEdit: true }, () => writeSort(portal, sort));
  if (!isWhole) await portal.runSearchPortalQuery({ forceRun: true });
}

async function writeView(portal: ZibObject, changes: Parameters<ZibObject["update"]>[0]): Promise<void> {
  await writeGuarantee("setSearchPortalView", { isUserEdit: true }, () => portal.update(changes));
  await portal.runSearchPortalQuery({ forceRun: true });
  if (portal.canHaveTransientPortalChildren() && !portal.isTableView()) return;
  // The groups of the former order stand in the portal itself, and would be listed beside the results.
  for (const child of await portal.childrenZibAsync()) if (child[BUNDLE]) await removeMade(child);
}
