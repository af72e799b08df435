/*
 * Shows a small count beside a search when tables elsewhere use the same query, with a tooltip
 * that names them and leads to them. Queries are brought to a canonical text first, so they are
 * compared as strings. The text of this portal is read reactively, and a change to it starts a new
 * look through the tables of the tag.
 */
import type { ReactElement } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { canonicalSearchQueryText } from "#client/search/query/query_trees.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TableIcon } from "#client/ui/icons/icons.ts";
import { nameOfPortal, queryOfPortal } from "./portal_query.ts";
import { isOneTag, tagsIn } from "./query_edits.ts";

/** How many tables show the same notes as this search. They are named, and lead there. */
export function SameQueryTables({ portal }: { portal: ZibObject }): ReactElement | null {
  // Strings are equal by content, so a render that yields the same text doesn't start the search
  // for tables below again.
  const query = useReactive(() => comparedQuery(portal.refind() ?? portal), [portal], "SameQueryTables");
  // The list is empty until the first answer is there, and an empty list draws nothing.
  const tables = useAsync(() => tablesWith(query, portal), [portal, query], []);
  if (tables.length === 0) return null;
  const tableCount = tables.length;
  const names = (
    <div className="flex flex-col items-start gap-1">
      <b>
        {tableCount === 1
          ? translate("1 Table With Duplicate Filters")
          : translate("{{tableCount,number}} Tables With Duplicate Filters", { tableCount })}
      </b>
      {tables.map((table) => (
        <button
          key={table._id}
          type="button"
          className="underline"
          onClick={({ shiftKey }) => void table.goToZib({ openInNewPane: shiftKey })}
        >
          {nameOfPortal(table) || titleOrUntitled(table.getTagForSearchPortal())}
        </button>
      ))}
    </div>
  );
  return (
    <Tooltip interactive label={names}>
      <span className="flex shrink-0 items-center gap-1 rounded-md border px-1.5 text-sm zq-clr-content-secondary">
        {tableCount}
        <TableIcon size={16} />
      </span>
    </Tooltip>
  );
}

/**
 * Both sides of the comparison must go through here, since a stored query and a canonical one may
 * differ in form while asking for the same thing.
 */
const comparedQuery = (portal: ZibObject) =>
  JSON.stringify(canonicalSearchQueryText(portal.getSearchPortalQuery().query));

/** Every table of a tag lists its notes: only with a filter is it worth a word that another one does so too. */
async function tablesWith(compared: string, portal: ZibObject): Promise<ZibObject[]> {
  const query = queryOfPortal(portal);
  if (!query || isOneTag(query)) return [];
  // Only tables that display the first tag of the query are candidates. If that tag isn't found,
  // the list stays empty.
  const tag = await getZibCollection(portal.owner).findOneAsync(tagsIn(query)[0]);
  const portals = (await tag?.allSearchPortalsDisplayingThisTag()) ?? [];
  // The portal itself is among the candidates when it is a table, so it is left out by its id.
  return portals.filter(
    (other) => other._id !== portal._id && other.isTableView() && comparedQuery(other) === compared,
  );
}
