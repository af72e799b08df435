import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { isInQueryLanguage } from "#client/model/search_portals/queries.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type SearchQuery, TextMatcherType } from "#client/records/search_query.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { parseQueryTextToSearchQuery, searchQueryToText } from "#client/search/query/query_text.ts";
import { queryIsEmpty } from "#client/search/query/query_trees.ts";

const { SearchPortal } = BuiltInPowerupCode;
const { Filter, Query } = PowerupSlotCodes.SearchPortal;

/**
 * The query that a person has given to a search portal, without its filter and what it adds by itself: those would otherwise be
 * stored a second time. Nothing for one that can't be read; it stays stored until somebody builds another.
 */
export function queryOfPortal(portal: ZibObject): SearchQuery | undefined {
  const stored = portal.getPowerupPropertyAsRichText(
    BuiltInPowerupCode.SearchPortal,
    PowerupSlotCodes.SearchPortal.Query,
  );
  const text = RichTextStore.empty(stored) ? (portal.key ?? []) : stored!;
  try {
    return parseQueryTextToSearchQuery(text) ?? queryOfWords(text);
  } catch {
    return undefined;
  }
}

/** Nothing for one that can't be read, so that a new one can take its place. */
export function filterOfPortal(portal: ZibObject): SearchQuery | undefined {
  const text = portal.getPowerupPropertyAsRichText(SearchPortal, Filter);
  try {
    return (text && parseQueryTextToSearchQuery(text)) || undefined;
  } catch {
    return undefined;
  }
}

/** An empty group is a filter too, though one that holds for all notes. */
export const textOfFilter = (filter: SearchQuery): RichText => (queryIsEmpty(filter) ? [] : searchQueryToText(filter));

/** Plain words and references are a query, too: all of them must be there. */
export function queryOfWords(text: RichText): SearchQuery | undefined {
  if (isInQueryLanguage(text)) return undefined;
  const exps = text.flatMap((item): SearchQuery[] => {
    if (RichTextStore.isRichTextZibReferenceItem(item))
      return [{ exp: "Expression", refType: "Reference", zibId: item._id }];
    const words = RichTextStore.textOfItem(item)?.trim();
    if (!words) return [];
    return [{ exp: "Expression", refType: "Text", matcherType: TextMatcherType.Contains, text: words }];
  });
  return exps.length > 0 ? { exp: "And", exps } : undefined;
}

/** Until it has a query, its text is what it looks for: that is kept first. */
export async function renamePortal(portal: ZibObject, name: string): Promise<void> {
  const isQuery = RichTextStore.empty(portal.getPowerupPropertyAsRichText(SearchPortal, Query));
  const query = isQuery ? queryOfPortal(portal) : undefined;
  if (query) await portal.setSearchPortalQuery(searchQueryToText(query));
  await portal.update({ [ZibFieldKeys.KEY]: [name] });
}

/** What the portal is called. Its text may also be the query itself. */
export function nameOfPortal(portal: ZibObject): string {
  return isInQueryLanguage(portal.key ?? []) ? "" : portal.getKeyAsString();
}
