import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type SearchPortalOrder, SearchPortalQueryType, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { removeMade } from "./made_notes.ts";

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

async function writeView(portal: ZibObject, changes: Parameters<ZibObject["update"]>[0]): Promise<void> {
  await writeGuarantee("setSearchPortalView", { isUserEdit: true }, () => portal.update(changes));
  await portal.runSearchPortalQuery({ forceRun: true });
  if (portal.canHaveTransientPortalChildren() && !portal.isTableView()) return;
  // The groups of the former order stand in the portal itself, and would be listed beside the results.
  for (const child of await portal.childrenZibAsync()) if (child[BUNDLE]) await removeMade(child);
}
