import { dequal } from "dequal";
import { filterOfPortal, textOfFilter } from "#client/editor/query_builder/portal_query.ts";
import { withoutBlanks, withoutBounds, withoutColumn } from "#client/editor/query_builder/query_edits.ts";
import { setTableSort } from "#client/model/tables/table_edits.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { makeZibMatchSearchQuery } from "#client/search/query/match_making.ts";
import type { TableBlock } from "../table_block.ts";

/** Nothing for one that can't be read, so that a new one can take its place. */
export const storedFilter = ({ notes }: TableBlock): SearchQuery | undefined =>
  notes.table && filterOfPortal(notes.table);

/** The rows follow at once. */
export async function writeFilter(block: TableBlock, filter: SearchQuery): Promise<void> {
  const text = textOfFilter(withoutBlanks(filter));
  await block.edits.write("setSearchFilter", (table) => table.setSearchFilter(text));
  await block.runQuery();
}

/**
 * Before a column goes: no table of its tag filters or sorts by it any longer. Nobody could see why its rows are missing, or
 * can't be moved. To be called in a write.
 */
export async function forgetColumn(tag: ZibObject, columnId: string): Promise<void> {
  for (const table of await tag.allSearchPortalsDisplayingThisTag()) {
    const filter = filterOfPortal(table);
    const rest = filter && withoutColumn(filter, columnId);
    if (rest && !dequal(rest, filter)) await table.setSearchFilter(textOfFilter(rest));
    const sort = table[ZibFieldKeys.TABLE_SORT] ?? [];
    const others = sort.filter(({ zibId }) => zibId !== columnId);
    if (others.length < sort.length) await setTableSort(table, others);
  }
}

/** Gives new rows the tags and values that the filter asks for, but no amount that nobody has written. */
export async function meetFilter(block: TableBlock, rows: readonly ZibObject[]): Promise<void> {
  const filter = storedFilter(block);
  if (!filter) return;
  for (const row of rows) await makeZibMatchSearchQuery(row, withoutBounds(filter));
}
