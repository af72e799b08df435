import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { SearchPortalOrder } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { groupResults, showResultsAsTable } from "#client/search/portals/result_views.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { queryOfPortal } from "./portal_query.ts";
import { isOneTag, tagsIn } from "./query_edits.ts";

const { SEARCH_PORTAL_ORDER, SEARCH_PORTAL_ORDER_SLOT_ID } = ZibFieldKeys;

/** How a search portal shows what it has found. */
export async function showResultViewMenu(portal: ZibObject, anchor: Element): Promise<void> {
  const query = queryOfPortal(portal);
  const current = portal[SEARCH_PORTAL_ORDER] ?? SearchPortalOrder.UNSORTED;
  const orders: [SearchPortalOrder, string][] = [
    [SearchPortalOrder.FLAT_LIST, translate("One list")],
    [SearchPortalOrder.DOCUMENT, translate("By document")],
    [SearchPortalOrder.CREATION_DATE, translate("By date of creation")],
  ];
  const properties = await propertiesIn(portal, query);
  const entries: MenuEntry[] = orders.map(([order, label]) => ({
    label,
    isSelected: order === current,
    action: () => void groupResults(portal, order),
  }));
  if (properties.length > 0) {
    entries.push({
      label: translate("By a property"),
      isSelected: current === SearchPortalOrder.SLOT,
      options: properties.map((property) => ({
        label: property.getKeyAsString() || translate("Untitled"),
        isSelected: current === SearchPortalOrder.SLOT && portal[SEARCH_PORTAL_ORDER_SLOT_ID] === property._id,
        action: () => void groupResults(portal, SearchPortalOrder.SLOT, property._id),
      })),
    });
  }
  // A table has the columns of its tag.
  if (query && isOneTag(query))
    entries.push("divider", {
      label: translate("Show as a table"),
      action: () => void showResultsAsTable(portal, true),
    });
  showMenu(anchor, entries, "bottom-end");
}

/** Of the tags that all results have. */
async function propertiesIn(portal: ZibObject, query: SearchQuery | undefined): Promise<ZibObject[]> {
  const tags = await getZibCollection(portal.owner).findManyAsync(tagsIn(query));
  return (await Promise.all(tags.map((tag) => tag.slotsOfThisTagAsync()))).flat();
}
