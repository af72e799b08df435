/*
 * Puts together the menu that groups, sorts or turns into a table the results of a search portal.
 * What it offers depends on the query: grouping by a property and sorting need the tags named in
 * it, and the table needs a query that is just one tag. Tags and their properties are loaded
 * before the menu opens, and a chosen entry acts on the portal directly.
 */
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { SearchPortalOrder } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { isGrouped } from "#client/search/portals/portal_search.ts";
import { groupResults, showResultsAsTable, sortResults } from "#client/search/portals/result_views.ts";
import type { TableSort } from "#client/search/portals/table_sorting.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { queryOfPortal } from "./portal_query.ts";
import { isOneTag, tagsIn } from "./query_edits.ts";
import { sortEntries } from "./sort_entries.ts";

const { SEARCH_PORTAL_ORDER, SEARCH_PORTAL_ORDER_SLOT_ID, TABLE_SORT } = ZibFieldKeys;

/** How a search portal shows what it has found. */
export async function showResultViewMenu(portal: ZibObject, anchor: Element): Promise<void> {
  const query = queryOfPortal(portal);
  // A portal with no stored order counts as unsorted. That has no entry of its own in the list
  // below, so nothing is marked as selected then.
  const current = portal[SEARCH_PORTAL_ORDER] ?? SearchPortalOrder.UNSORTED;
  const orders: [SearchPortalOrder, string][] = [
    [SearchPortalOrder.FLAT_LIST, translate("One list")],
    [SearchPortalOrder.DOCUMENT, translate("By document")],
    [SearchPortalOrder.CREATION_DATE, translate("By date of creation")],
  ];
  const tags = await getZibCollection(portal.owner).findManyAsync(tagsIn(query));
  // Those that all results have.
  const properties = (await Promise.all(tags.map((tag) => tag.slotsOfThisTagAsync()))).flat();
  const entries: MenuEntry[] = orders.map(([order, label]) => ({
    label,
    isSelected: order === current,
    action: () => void groupResults(portal, order),
  }));
  // All properties share the order SLOT, so the id of the property has to match as well before one
  // of them is marked.
  if (properties.length > 0) {
    entries.push({
      label: translate("By a property"),
      isSelected: current === SearchPortalOrder.SLOT,
      options: properties.map((property) => ({
        label: titleOrUntitled(property),
        isSelected: current === SearchPortalOrder.SLOT && portal[SEARCH_PORTAL_ORDER_SLOT_ID] === property._id,
        action: () => void groupResults(portal, SearchPortalOrder.SLOT, property._id),
      })),
    });
  }
  // Sorting is left out while the results stand in groups, and without a tag there would be no
  // columns to sort by.
  if (tags.length > 0 && !isGrouped(current)) {
    // The first tag stands in for the column of the notes' own names, hence "Name" and not the
    // title of the tag. The lookup works by identity, as the columns are built from the same tag
    // objects.
    const nameOf = (column: ZibObject) => (tags.includes(column) ? translate("Name") : titleOrUntitled(column));
    const sort = (next: TableSort) => void sortResults(portal, next);
    const columns = [tags[0]!, ...properties];
    entries.push("divider", {
      label: translate("Sort by"),
      options: sortEntries(columns, portal[TABLE_SORT] ?? [], nameOf, sort),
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
