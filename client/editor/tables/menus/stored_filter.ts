import { withoutBlanks } from "#client/editor/query_builder/query_edits.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { makeZibMatchSearchQuery } from "#client/search/query/match_making.ts";
import { parseQueryTextToSearchQuery, searchQueryToText } from "#client/search/query/query_text.ts";
import { queryIsEmpty } from "#client/search/query/query_trees.ts";
import type { TableBlock } from "../table_block.ts";

/** Nothing for one that can't be read, so that a new one can take its place. */
export function storedFilter({ notes }: TableBlock): SearchQuery | undefined {
  const { SearchPortal } = BuiltInPowerupCode;
  const text = notes.table?.getPowerupPropertyAsRichText(SearchPortal, PowerupSlotCodes.SearchPortal.Filter);
  try {
    return (text && parseQueryTextToSearchQuery(text)) || undefined;
  } catch {
    return undefined;
  }
}

/** The rows follow at once. */
export async function writeFilter(block: TableBlock, filter: SearchQuery): Promise<void> {
  const query = withoutBlanks(filter);
  // An empty group is a filter too, though one that holds for all rows.
  const text = queryIsEmpty(query) ? [] : searchQueryToText(query);
  await block.edits.write("setSearchFilter", (table) => table.setSearchFilter(text));
  await block.runQuery();
}

/** Gives new rows the tags and values that the filter asks for. */
export async function meetFilter(block: TableBlock, rows: readonly ZibObject[]): Promise<void> {
  const filter = storedFilter(block);
  if (!filter) return;
  for (const row of rows) await makeZibMatchSearchQuery(row, filter);
}
