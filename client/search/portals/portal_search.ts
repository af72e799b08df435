import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { isInQueryLanguage } from "#client/model/search_portals/queries.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { EmbeddedSearchKind, SearchPortalOrder } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isDocument } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { nearestAncestor } from "#client/storage/tinygraph/queries/tree.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { soughtText } from "../query/matching/candidates.ts";
import { conditionsIn, findMatches, matching, openFound, openMatcher } from "../query/matching/matches.ts";
import type { QueryMatcher } from "../query/matching/query_matcher.ts";
import { parseQueryTextToSearchQuery } from "../query/query_text.ts";
import { searchReturnZibs } from "../search.ts";
import { mayBeListed } from "./listed_notes.ts";

const MOST_NOTES = 2 ** 25;
const { EMBEDDED_SEARCH_ID, SEARCH_PORTAL_ORDER, TABLE_SORT } = ZibFieldKeys;
const { SearchPortal } = BuiltInPowerupCode;

/** What a search portal looks for, as it stood when this was made. */
export class PortalSearch {
  private found?: ReturnType<typeof openFound>;

  private constructor(
    readonly portal: ZibObject,
    readonly index: TinyGraph,
    /** Nothing when the portal looks for words, or lists the tables of a tag. */
    readonly query: SearchQuery | undefined,
    private readonly matcher: QueryMatcher | undefined,
    private readonly words: RichText,
    private readonly tagIds: string[],
  ) {}

  /** Fails on a query that can't be read. */
  static async of(portal: ZibObject, given?: RichText): Promise<PortalSearch> {
    // The query of an embedded search names its parent, and that of an automatic one a property.
    const [parent] = await Promise.all([portal.parentZibAsync(), portal.zibsBeingReferencedInPowerupSlotsAsync()]);
    if (portal[EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.TEXT_REFERENCE)
      await loadReferencedZibs(parent?.key, portal.owner);
    const { query: text, typeParents } = portal.getSearchPortalQuery(given);
    const index = await getTinyGraphAsync(portal.owner);
    const query = listsTagViews(portal) ? undefined : parseQueryTextToSearchQuery(text);
    const matcher = query && (await openMatcher(portal.owner, query, { onlyDirectTags: listsOnlyDirect(portal) }));
    return new PortalSearch(portal, index, query, matcher, isInQueryLanguage(text) ? [] : text, typeParents);
  }

  /** All of them where what their cells say comes first, and no more than the portal shows where not. */
  async find(onFirst?: (found: readonly number[]) => Promise<void>): Promise<number[]> {
    const { portal, query } = this;
    if (listsTagViews(portal)) {
      const { getTagViewSearchResults } = await import("./tag_views.ts");
      return (await getTagViewSearchResults(portal)).flatMap((view) => view[X_NUMBER_ID] ?? []);
    }
    const limit = this.isLimited ? portal.getMaxSearchPortalResults() : undefined;
    if (!query) return this.findWords(limit);
    const isListed = (zib: number) => this.mayList(zib);
    const rankOf = this.isOrdered ? (zib: number) => this.rankOfGroup(zib) : undefined;
    const onlyDirectTags = listsOnlyDirect(portal);
    return findMatches(portal.owner, query, { isListed, limit, onFirst, onlyDirectTags, rankOf });
  }

  /** Which of these notes the portal finds. */
  async findAmong(zibs: readonly number[]): Promise<readonly number[]> {
    const { matcher, portal, query } = this;
    if (!matcher || !query) return [];
    const listed = zibs.filter((zib) => this.mayList(zib));
    const matches = await matching(matcher, listed);
    if (matches.length === 0) return matches;
    this.found ??= openFound(portal.owner, query, { onlyDirectTags: listsOnlyDirect(portal) });
    return (await this.found)(matches);
  }

  /** The same as long as it looks for the same. */
  get asked(): string {
    return JSON.stringify([this.query, this.words]);
  }

  /** Whether it needs the texts of the search index. */
  get readsTexts(): boolean {
    return this.query ? conditionsIn(this.query).some(soughtText) : this.words.length > 0;
  }

  /** Whether the rows stand in an order of their own. */
  get isOrdered(): boolean {
    const order = this.portal[SEARCH_PORTAL_ORDER];
    return !!this.portal[TABLE_SORT]?.length || isGrouped(order);
  }

  /** Whether the search ends when the portal is full. The order of the groups is known without reading what lies in them. */
  get isLimited(): boolean {
    return !this.portal[TABLE_SORT]?.length && this.portal[SEARCH_PORTAL_ORDER] !== SearchPortalOrder.SLOT;
  }

  /** The latest group comes first. What lies in one document stays together. */
  private rankOfGroup(zib: number): number {
    const { graph } = this.index;
    const isPage = (each: number) => isDocument(graph.kind(each));
    const document = isPage(zib) ? zib : nearestAncestor(graph, zib, isPage) || zib;
    const isByDay = this.portal[SEARCH_PORTAL_ORDER] === SearchPortalOrder.CREATION_DATE;
    return graph.createdMinutes[isByDay ? zib : document]! * MOST_NOTES + document;
  }

  private async findWords(limit = this.portal.getMaxSearchPortalResults()): Promise<number[]> {
    if (this.words.length === 0 && this.tagIds.length === 0) return [];
    const zibs = await searchReturnZibs(this.words, this.portal._id, {
      knowledgeBaseId: this.portal.owner,
      numResults: limit,
      typeParentIdsFilter: this.tagIds,
      // What refers to a note, without saying its name, is listed elsewhere.
      exactTextReferenceMode: true,
    });
    return zibs.flatMap((zib) => zib[X_NUMBER_ID] ?? []).filter((zib) => this.mayList(zib));
  }

  private mayList(zib: number): boolean {
    const kind = this.portal[EMBEDDED_SEARCH_ID];
    if (zib === this.portal[X_NUMBER_ID]) return false;
    if (
      kind === EmbeddedSearchKind.TEXT_REFERENCE &&
      zib === this.index.graph.forest.parent[this.portal[X_NUMBER_ID] ?? 0]
    ) {
      return false;
    }
    return mayBeListed(this.index, zib, this.portal);
  }
}

export const isGrouped = (order: SearchPortalOrder | null | undefined): boolean =>
  order === SearchPortalOrder.DOCUMENT || order === SearchPortalOrder.CREATION_DATE || order === SearchPortalOrder.SLOT;

const listsTagViews = (portal: ZibObject): boolean =>
  portal[EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.DEPRECATED_ALL_TAG_VIEWS;

const listsOnlyDirect = (portal: ZibObject): boolean =>
  portal.getPowerupPropertyBoolean(SearchPortal, PowerupSlotCodes.SearchPortal.DontIncludeNestedDescendants);

/** In the order of the numbers. */
export async function notesOf(owner: string, zibs: readonly number[]): Promise<ZibObject[]> {
  return getZibCollection(owner).findManyFromNumberIdsAsync([...zibs]);
}
