/*
 * Finds what the omnibar lists for a query, depending on what it was opened for. Removing a tag
 * looks only through the tags that the notes have. An empty query leads to suggestions, any other
 * to a search of notes or tags, with matching places put in front. Hits and places share one entry
 * type, told apart by their type field, and an optional category becomes the heading of their
 * group in the list.
 */
import { withNamedNoteFirst } from "#client/editor/menus/offer_to_create.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  DAILY_DOCUMENT_PLACEHOLDER,
  hitOf,
  type SearchHit,
  TOP_LEVEL_ZIB_PLACEHOLDER,
  type ZibHit,
} from "#client/search/search_hits.ts";
import type { ZibSearchInfo } from "#client/search/search_info.ts";
import { searchWhileTyping } from "#client/search/search_session.ts";
import { normalizeSearchQuery } from "#client/search/search_words.ts";
import { searchTagsWhileTyping } from "#client/search/tag_search.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FuzzyMatcher } from "#client/ui/hooks/use_fuzzy_search.ts";
import { leftDocuments, openDocuments } from "../needs.ts";
import { type OmnibarRequest, searchOptionsOf } from "./omnibar_kinds.ts";

/** A place that is no note yet, or never will be. */
export interface PlaceHit {
  type: typeof TOP_LEVEL_ZIB_PLACEHOLDER | typeof DAILY_DOCUMENT_PLACEHOLDER;
  text: string;
}

export type OmnibarEntry = (SearchHit | PlaceHit) & { category?: string };

/**
 * Narrows the type as well: behind a negative answer, an entry can be treated as a search hit.
 */
export function isPlace(entry: OmnibarEntry): entry is PlaceHit & { category?: string } {
  return entry.type === TOP_LEVEL_ZIB_PLACEHOLDER || entry.type === DAILY_DOCUMENT_PLACEHOLDER;
}

/**
 * Asked of the search before open documents are sorted out and added, so the final list can be
 * shorter or longer. The caller's numResults plays no part while the query is empty.
 */
const NUM_SUGGESTED = 8;

/** What the field offers for a query. Before anything is typed, what is likely to be meant. */
export async function findEntries(
  query: string,
  request: OmnibarRequest,
  numResults: number,
): Promise<readonly OmnibarEntry[]> {
  if (request.kind === "remove-tag") return tagsOf(request, query);
  const places = ["move", "quickAddTarget"].includes(request.kind) ? placesNamed(query) : [];
  // Places come last among suggestions, so that Enter does not take one by default as long as
  // there is a likelier entry. Once they match a typed query, they come first.
  if (query.trim() === "") return [...(await suggestions(request)), ...places];
  const options = { ...searchOptionsOf(request), numResults };
  const hits =
    request.kind === "tag"
      ? await searchTagsWhileTyping(query, options)
      : withNamedNoteFirst(await searchWhileTyping(query, options), query);
  // An offer to create something is a hit too, but not a find. When nothing else came back, such
  // rows go under a heading that says so.
  const isFound = places.length > 0 || hits.some(({ type }) => type === "zib");
  // What can be done instead stands below.
  return isFound ? [...places, ...hits] : hits.map((hit) => ({ ...hit, category: translate("No results") }));
}

/** Notes of the same name as the one that is to be merged away. */
async function getMergeCandidates({ kind, zibIds = [] }: OmnibarRequest): Promise<SearchHit[]> {
  // Only the first of the notes gives its name to the search, however many are to be merged.
  if (kind !== "merge" || !zibIds[0]) return [];
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibIds[0]);
  if (!zib?.key?.length) return [];
  return searchWhileTyping(zib.getKeyAsString(), { numResults: 10, searchContextZibId: zib._id });
}

async function suggestions(request: OmnibarRequest): Promise<OmnibarEntry[]> {
  if (request.kind === "merge") return getMergeCandidates(request);
  // The assertion holds because searchOptionsOf sets a filter for every kind.
  const isMeant = searchOptionsOf(request).filterFn!;
  const isTag = request.kind === "tag";
  const { parentContextId } = request;
  // Tags count as likely once something carries them, other notes when they are documents. Below a
  // given note, any note will do.
  const isLikely = (entry: ZibSearchInfo) =>
    isTag ? entry.NUM_TYPE_CHILDREN_LAZY_CACHE > 0 : entry.IS_DOCUMENT || parentContextId !== undefined;
  const hits = await searchWhileTyping("", {
    includeAllZib: true,
    numResults: NUM_SUGGESTED,
    parentContextId,
    filterFn: (entry) => !entry.ALIAS_ID && isMeant(entry) && isLikely(entry),
  });
  // The other kinds choose a target, and a search below one note has its own bounds. Only the
  // plain search goes on to what was open or visited.
  if (request.kind !== "search" || parentContextId) return hits;
  const shown = openDocuments().ids();
  const others = hits.filter((hit): hit is ZibHit => hit.type === "zib" && !shown.includes(hit.zibId));
  // Enter leads back to where the user comes from: the document in use is of no use.
  const last = (await lastLeft(shown)) ?? others[0];
  // The last visited document is not open itself, but it can stand directly below one that is, and
  // would then be listed twice.
  const open = (await getOpenDocumentResults()).filter(({ zibId }) => zibId !== last?.zibId);
  const listedIds = new Set([last, ...open].map((hit) => hit?.zibId));
  const category = translate("Documents");
  return [
    ...(last ? [{ ...last, category: translate("Last visited") }] : []),
    ...open,
    ...others.filter(({ zibId }) => !listedIds.has(zibId)).map((hit) => ({ ...hit, category })),
  ];
}

/**
 * Takes the first of the left documents that is not open now. If it cannot be found any more, the
 * caller falls back on the first suggested note that is not open.
 */
async function lastLeft(shown: readonly string[]): Promise<ZibHit | undefined> {
  const zibId = leftDocuments()
    .ids()
    .find((id) => !shown.includes(id));
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  return zib && hitOf(zib);
}

/** Each open document, followed by the documents directly below it. */
async function getOpenDocumentResults(): Promise<(ZibHit & { category: string })[]> {
  const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...new Set(openDocuments().ids())]);
  // A map keeps the place of the first insertion. If A and its child B are both open, in this
  // order, B is listed once, below A.
  const listed = new Map<string, ZibObject>();
  for (const zib of zibs) {
    listed.set(zib._id, zib);
    for (const child of await zib.childrenZibAsync()) if (child.isTaggedAsDocument()) listed.set(child._id, child);
  }
  const category = translate("Open documents");
  return [...listed.values()].map((zib) => ({ ...hitOf(zib), category }));
}

async function tagsOf({ zibIds = [] }: OmnibarRequest, query: string): Promise<ZibHit[]> {
  const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyAsync([...zibIds]);
  const tags = (await Promise.all(zibs.map((zib) => zib.typeParentZibAsync()))).flat();
  // A tag that several notes share becomes one row. The list is the union of their tags, not what
  // they have in common.
  const hits = new Map(tags.map((tag) => [tag._id, hitOf(tag)]));
  return new FuzzyMatcher([...hits.values()], { textOf: ({ text }) => text }).search(query);
}

function placesNamed(query: string): PlaceHit[] {
  const places: PlaceHit[] = [
    { type: DAILY_DOCUMENT_PLACEHOLDER, text: translate("Today") },
    { type: TOP_LEVEL_ZIB_PLACEHOLDER, text: translate("Top level") },
  ];
  const wanted = normalizeSearchQuery(query);
  // Part of a name is enough, and both sides are normalized alike so that they can be compared.
  return places.filter(({ text }) => normalizeSearchQuery(text).includes(wanted));
}
