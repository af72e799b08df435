/*
 * Answers single queries about notes, and starts the search portals that stay up to date by
 * themselves. A query for a portal goes through a PortalSearch, whose numbers are turned into
 * notes at the end. A run goes to the one LivePortals of the portal's knowledge base, made at its
 * first run and kept from then on.
 */
import type { searchEngine } from "#client/model/search_portals/needs.ts";
import { isArticleKnowledgeBase, isPublishedKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { zibMatchesSearchQuery } from "../query/matching/matches.ts";
import { parseQueryTextToSearchQuery } from "../query/query_text.ts";
import { searchReturnZibs } from "../search.ts";
import { LivePortals } from "./live_portals.ts";
import { notesOf, PortalSearch } from "./portal_search.ts";

/** Answers queries, in windows and in the heavy worker. */
export const queryAnswers: Omit<ReturnType<typeof searchEngine>, "run" | "mayBeShown"> = {
  async findMatches(query, portal) {
    const search = await PortalSearch.of(portal, query);
    return notesOf(portal.owner, await search.find());
  },
  // Text that gives no query matches no note, instead of failing.
  async matches(zib, text) {
    const query = parseQueryTextToSearchQuery(text);
    return !!query && zibMatchesSearchQuery(zib, query);
  },
  search: (text, { portal, numResults, tagIds }) =>
    searchReturnZibs(text, portal._id, {
      knowledgeBaseId: portal.owner,
      numResults,
      typeParentIdsFilter: tagIds,
      exactTextReferenceMode: true,
    }),
};

const livePortals = new Map<string, LivePortals>();

/** Only in windows: what the heavy worker imports gets its rows in the first window that shows it. */
export const runPortal: ReturnType<typeof searchEngine>["run"] = async (portal) => {
  const { owner } = portal;
  if (isPublishedKnowledgeBase(owner) || isArticleKnowledgeBase(owner)) return;
  let live = livePortals.get(owner);
  // Stored before anything is awaited: portals that start together share one, and changes are not
  // listened to twice.
  if (!live) livePortals.set(owner, (live = new LivePortals(owner)));
  await live.run(portal);
};
