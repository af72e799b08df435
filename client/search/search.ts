import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import type { Graph } from "#client/storage/tinygraph/core/graph.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { hasPowerup, isPrivate, isSlot } from "#client/storage/tinygraph/queries/kind_tests.ts";
import {
  descendantsInOrder,
  isInPrivateProperty,
  slotOfPropertyChild,
} from "#client/storage/tinygraph/queries/tree.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { lowestSearchCost, makeRankedQuery, type RankedQuery, rankSearchMatch } from "./ranking.ts";
import { prepSearchCache } from "./search_cache.ts";
import { type Candidates, getSearchEngine, type SearchEngine } from "./search_engine.ts";
import { type FullTextSearchHit, NEW_ZIB_PLACEHOLDER_DUPE_1, type SearchHit, type ZibHit } from "./search_hits.ts";
import { isKindOfProgram, type ZibSearchInfo } from "./search_info.ts";
import { noteOfRow } from "./search_tables.ts";
import { normalizeSearchQuery, queryWords } from "./search_words.ts";
import { type SplitQueryText, splitQueryText } from "./split_query.ts";
import { SearchFlag, SearchInfoReader, type StoredRow, shownText } from "./stored_rows.ts";

export type SearchQueryText = string | RichText | RichTextItem;

export interface SearchOptions {
  knowledgeBaseId?: KnowledgeBaseId;
  numResults?: number;
  /** Never a result itself: the line in which the query is being typed holds it too. */
  searchContextZibId?: string;
  filterFn?(entry: ZibSearchInfo): boolean;
  /** Only notes with one of these tags. Those that don't answer the words come last. */
  typeParentIdsFilter?: readonly string[];
  /** Only what stands below this note. */
  parentContextId?: string;
  /** Concepts, portals and documents. */
  filterOnlyConcepts?: boolean;
  /** Without the notes that stand for powerups, apart from `powerupExceptions`. */
  filterPowerups?: boolean;
  powerupExceptions?: readonly string[];
  /** Offers to make a note of the query when none has exactly this name where it would be made. */
  addNewZibPlaceholder?: boolean;
  /** Among the results is the note that has just this name, also where enough others answer the words better. */
  wantsNamed?: boolean;
  /** Without columns and the values in them, which go when a table changes, unless notes are tagged with them already. */
  wantsTag?: boolean;
  exactTextReferenceMode?: boolean;
  /** Also notes that don't answer the words, after those that do. */
  includeAllZib?: boolean;
  /** Called before the index is read. Lists that follow the keys don't wait for it to be complete. */
  prepareCache?(knowledgeBaseId: KnowledgeBaseId): Promise<void>;
}

const FIRST_LIMIT = 120;
const LAST_LIMIT = 20_000;
/** And as many as there are to be results. */
const RANKED_FIRST = 20;
/** Without words, filters that few notes pass would have the whole knowledge base read. */
const LAST_LIMIT_WITHOUT_WORDS = 3000;

/** The notes that answer the query, the best one first. */
export async function search(
  query: SearchQueryText,
  searchContextZibId: string | null,
  options: SearchOptions = {},
): Promise<FullTextSearchHit[]> {
  const hits = await searchRows(query, { ...options, searchContextZibId: searchContextZibId ?? undefined });
  const collection = getZibCollection(options.knowledgeBaseId ?? currentKnowledgeBaseId());
  const zibs = await collection.findManyAsync(hits.flatMap((hit) => (hit.type === "zib" ? hit.zibId : [])));
  const zibsById = new Map(zibs.map((zib) => [zib._id, zib]));
  return hits.flatMap((hit): FullTextSearchHit[] => {
    if (hit.type !== "zib") return [{ type: hit.type }];
    const q = zibsById.get(hit.zibId);
    // It was removed a moment ago.
    if (!q) return [];
    return [{ type: "zib", q, a: hit.aliasId ? { aliasId: hit.aliasId, text: [hit.text] } : null, cost: hit.cost }];
  });
}

export async function searchReturnZibs(
  query: SearchQueryText,
  searchContextZibId: string | null,
  options: SearchOptions = {},
): Promise<ZibObject[]> {
  return (await search(query, searchContextZibId, options)).flatMap(({ q }) => q ?? []);
}

/** The same for lists that are drawn at once: no note is loaded. */
export async function searchRows(query: SearchQueryText, options: SearchOptions = {}): Promise<SearchHit[]> {
  const { knowledgeBaseId = currentKnowledgeBaseId(), prepareCache = prepSearchCache } = options;
  const split = splitQueryText(query);
  noteChineseText(split, knowledgeBaseId);
  await prepareCache(knowledgeBaseId);
  const [engine, graph] = await Promise.all([getSearchEngine(knowledgeBaseId), getTinyGraphAsync(knowledgeBaseId)]);
  return new SearchRun(split, options, engine, graph).hits();
}

/** As many as one statement may ask for. */
const NAMES_AT_ONCE = 100;

/**
 * Which notes have these names or aliases, for texts that name thousands: with the names in small letters as keys. `found`
 * gets them as they come.
 */
export async function findNotesNamed(
  names: ReadonlySet<string>,
  knowledgeBaseId: KnowledgeBaseId,
  found: (name: string, zibId: string) => void,
): Promise<void> {
  const engine = await getSearchEngine(knowledgeBaseId);
  const all = [...names];
  for (let i = 0; i < all.length; i += NAMES_AT_ONCE) {
    const rows = await engine.rowsWithTexts(all.slice(i, i + NAMES_AT_ONCE));
    const met = new Set<string>();
    for (const row of rows.sort((one, other) => one.bucket! - other.bucket! || one.x - other.x)) {
      const name = shownText(row.key).trim().toLowerCase();
      if (!names.has(name) || met.has(name) || row.flags & (SearchFlag.IN_TEMPLATE | SearchFlag.NOT_VISIBLE)) continue;
      if (isKindOfProgram(row.powerup, row.tagged)) continue;
      met.add(name);
      found(name, row.zib);
    }
  }
}

function noteChineseText({ text, phrases }: SplitQueryText, owner: KnowledgeBaseId): void {
  if (!/\p{Script=Han}/u.test(text + phrases.join(""))) return;
  const { foundLocalChineseText, searchTokenizer } = UserDataStore;
  if (searchTokenizer.getNonReactive({ owner }) === "chinese" || foundLocalChineseText.getNonReactive({ owner }))
    return;
  void foundLocalChineseText.set(true, { owner, ...NOT_FOR_UNDO });
}

interface Found {
  entry: ZibSearchInfo;
  /** The number of its note. */
  note: number;
  cost: number;
  /** Its name begins with the query. */
  isNamed: boolean;
}

class SearchRun {
  private readonly words: string[];
  private readonly ranked: RankedQuery;
  private readonly numResults: number;
  /** By Zib and alias, the cheapest. */
  private readonly found = new Map<string, Found>();

  constructor(
    private readonly query: SplitQueryText,
    private readonly options: SearchOptions,
    private readonly engine: SearchEngine,
    private readonly graph: TinyGraph,
  ) {
    const { exactTextReferenceMode = false, searchContextZibId, numResults = 6 } = options;
    const { text, phrases } = query;
    this.words = queryWords([text, ...phrases].join(" "));
    this.ranked = makeRankedQuery(text, phrases, { exactTextReferenceMode, searchContextZibId, now: currentTimeMs() });
    this.numResults = numResults;
  }

  async hits(): Promise<SearchHit[]> {
    const { typeParentIdsFilter = [], parentContextId, includeAllZib } = this.options;
    const linked = await this.linkedNotes(typeParentIdsFilter);
    const context = parentContextId ? await this.numberOf(parentContextId) : undefined;
    const isMeant = this.rowTest(linked, context);
    if (this.words.length > 0) {
      const handedDown = context === undefined ? [] : await this.engine.wordsBelow(context);
      const scope = isMeant && { isMeant, handedDown };
      const read = (limit: number, enoughNames?: number) =>
        this.engine.candidates(this.words, limit, scope, enoughNames);
      await this.collect(read, context, true);
    }
    if ((linked || includeAllZib) && this.found.size < this.numResults) {
      const below = context === undefined ? undefined : descendantsInOrder(this.graph.graph, context);
      const numbers = linked ? [...linked].filter((note) => isMeant?.(note) ?? true) : below;
      await this.collect((limit) => this.engine.bestRows(limit, numbers), context, false);
    }
    const best = this.best();
    const found = this.options.wantsNamed ? await this.withWholeName(best, context, isMeant) : best;
    const hits = found.map((each) => this.toHit(each));
    return this.options.addNewZibPlaceholder ? this.withOfferToMakeIt(hits) : hits;
  }

  /** Asks for more as long as filters leave too few. */
  private async collect(
    read: (limit: number, enoughNames?: number) => Promise<Candidates>,
    context: number | undefined,
    mustMatch: boolean,
  ): Promise<void> {
    const lastLimit = Math.max(mustMatch ? LAST_LIMIT : LAST_LIMIT_WITHOUT_WORDS, this.numResults);
    let enoughNames: number | undefined = this.query.phrases.length > 0 ? undefined : this.numResults;
    for (let limit = Math.max(FIRST_LIMIT, this.numResults); ; ) {
      const { hits, isCut, areNames } = await read(limit, enoughNames);
      await this.rank(hits, context, mustMatch);
      const isFull = this.found.size >= this.numResults;
      if (areNames) {
        if (isFull && this.best().every(({ isNamed }) => isNamed)) return;
      } else {
        if (isFull || !isCut || limit >= lastLimit) return;
        limit = Math.min(limit * 5, lastLimit);
      }
      enoughNames = undefined;
    }
  }

  /** The most promising first. What stands above them takes longest to read, so it ends when no other can be among the best. */
  private async rank(hits: readonly StoredRow[], context: number | undefined, mustMatch: boolean): Promise<void> {
    const bare = new SearchInfoReader([]);
    const waiting = hits
      .map((row) => ({ row, lowestCost: lowestSearchCost(bare.read(row), this.ranked) }))
      .sort((one, other) => one.lowestCost - other.lowestCost);
    let portion = this.words.length > 0 ? RANKED_FIRST + this.numResults : hits.length;
    for (let first = 0; first < hits.length; first += portion, portion *= 2) {
      if (this.words.length > 0 && this.costOfLastResult() < waiting[first].lowestCost) return;
      const rows = waiting.slice(first, first + portion).map(({ row }) => row);
      this.rankIn(await this.engine.readerOf(rows), rows, context, mustMatch);
    }
  }

  private best(): Found[] {
    return [...this.found.values()].sort(byCost).slice(0, this.numResults);
  }

  /**
   * "Vitamin A" means this row of a table, and not the "Amount" of each vitamin. Where such names fill the list, nothing else was looked for.
   */
  private async withWholeName(
    best: Found[],
    context: number | undefined,
    isMeant: ((row: number) => boolean) | undefined,
  ): Promise<Found[]> {
    const name = normalizeSearchQuery(this.query.text);
    const isWhole = ({ entry }: Found) => normalizeSearchQuery(shownText(entry.shown.key)) === name;
    const areNames = best.length >= this.numResults && best.every(({ isNamed }) => isNamed);
    if (!areNames || best.some(isWhole)) return best;
    const found = await this.engine.rowsWithTexts([this.query.text.trim()], RANKED_FIRST);
    const rows = isMeant ? found.filter(({ x }) => isMeant(x)) : found;
    this.rankIn(await this.engine.readerOf(rows), rows, context, true);
    const [whole] = [...this.found.values()].filter(isWhole).sort(byCost);
    return whole ? [...best.slice(0, -1), whole] : best;
  }

  private costOfLastResult(): number {
    return this.best()[this.numResults - 1]?.cost ?? Number.POSITIVE_INFINITY;
  }

  private rankIn(
    reader: SearchInfoReader,
    rows: readonly StoredRow[],
    context: number | undefined,
    mustMatch: boolean,
  ): void {
    const above = reader.below(context ?? 0);
    const query = {
      ...this.ranked,
      ancestorTextStartIndexNotReference: above.own.length,
      ancestorTextStartIndexReference: above.reference.length,
    };
    for (const row of rows) {
      const entry = reader.read(row);
      if (!this.passes(entry)) continue;
      const { cost, costBreakdown, matchInfo } = rankSearchMatch(entry, query);
      const isMatch =
        matchInfo.keyHasSearchTextOrReference ||
        matchInfo.valueHasSearchText ||
        matchInfo.valueHasSearchTextOrReference ||
        matchInfo.searchAliasHasSearchText;
      if (mustMatch && !(isMatch && this.hasPhrase(entry))) continue;
      const shownRow = reader.shownFor(row);
      const shown = shownRow === row ? entry : reader.read(shownRow);
      if (shown !== entry && (shownRow.x === context || !this.passes(shown))) continue;
      const note = noteOfRow(shownRow.x);
      if (this.options.wantsTag && !this.canBeTag(note)) continue;
      this.keep({
        entry: shown,
        note,
        cost: this.words.length > 0 ? cost : 0,
        isNamed: costBreakdown.hasPrefixBonus < 0,
      });
    }
  }

  private keep(found: Found): void {
    const id = `${found.entry.ZIB_ID} ${found.entry.ALIAS_ID ?? ""}`;
    const known = this.found.get(id);
    if (!known || found.cost < known.cost) this.found.set(id, found);
  }

  private toHit({ entry, note, cost }: Found): ZibHit {
    const { graph } = this.graph;
    return {
      type: "zib",
      zibId: entry.ZIB_ID,
      ...(entry.ALIAS_ID && { aliasId: entry.ALIAS_ID }),
      text: shownText(entry.shown.key),
      valueText: shownText(entry.shown.value),
      path: entry.shown.path,
      zibType: entry.TYPE,
      isDocument: entry.IS_DOCUMENT,
      isFolder: entry.IS_FOLDER,
      isTag: isTag(graph, note),
      hasTag: graph.linkedZibs(note, LinkType.TAG).length > 0,
      isFieldValue: slotOfPropertyChild(graph, note) !== 0,
      isFile: hasPowerup(graph.kind(note), BuiltInPowerupCode.UploadedFile),
      isPrivate:
        graph.forest.path(note).some((each) => isPrivate(graph.kind(each))) || isInPrivateProperty(graph, note),
      cost,
    };
  }

  private passes(entry: ZibSearchInfo): boolean {
    const { filterFn, filterOnlyConcepts, filterPowerups, powerupExceptions = [], searchContextZibId } = this.options;
    if (entry.ZIB_ID === searchContextZibId || entry.IS_IN_TEMPLATE) return false;
    if (filterOnlyConcepts && !entry.IS_DOCUMENT && !namedTypes.has(entry.TYPE)) return false;
    const code = entry.POWERUP_CODE;
    if (filterPowerups && code && code !== BuiltInPowerupCode.MCAT && !powerupExceptions.includes(code)) return false;
    return filterFn?.(entry) ?? true;
  }

  private canBeTag(note: number): boolean {
    const { graph } = this.graph;
    const isOfTable = isSlot(graph.kind(note)) || slotOfPropertyChild(graph, note) !== 0;
    return !isOfTable || isTag(graph, note);
  }

  private hasPhrase(entry: ZibSearchInfo): boolean {
    const { phrases } = this.ranked;
    return phrases.every((phrase) => entry.RAW_KEY_TEXT.includes(phrase) || entry.VALUE_NOT_REF_TEXT.includes(phrase));
  }

  /** The numbers of the notes that refer to everything the query names and have one of the tags. Nothing: all notes. */
  private async linkedNotes(tagIds: readonly string[]): Promise<ReadonlySet<number> | undefined> {
    const { referencedZibIds } = this.query;
    const linkedTo = (zib: number | undefined, ...types: number[]) =>
      new Set(zib === undefined ? [] : types.flatMap((type) => this.graph.graph.linkedZibs(zib, type)));
    const sets: ReadonlySet<number>[] = [];
    for (const id of referencedZibIds) {
      sets.push(linkedTo(await this.numberOf(id), LinkType.BACK_KEY_REFERENCE, LinkType.BACK_VALUE_REFERENCE));
    }
    const tags = (await Promise.all(tagIds.map((id) => this.numberOf(id)))).filter((tag) => tag !== undefined);
    if (tags.length > 0) sets.push(new Set(tags.flatMap((tag) => [...linkedTo(tag, LinkType.TAGGED_WITH_THIS)])));
    if (sets.length === 0) return undefined;
    const [first, ...others] = sets;
    return new Set([...first].filter((zib) => others.every((set) => set.has(zib))));
  }

  private rowTest(linked: ReadonlySet<number> | undefined, context: number | undefined) {
    if (!linked && context === undefined) return undefined;
    const { forest } = this.graph.graph;
    return (row: number) => {
      const note = noteOfRow(row);
      return (linked?.has(note) ?? true) && (context === undefined || forest.path(note).slice(0, -1).includes(context));
    };
  }

  private numberOf(zibId: string): Promise<number | undefined> {
    return this.graph.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
  }

  /** Before the first hit that is a poor match for the words. */
  private async withOfferToMakeIt(hits: ZibHit[]): Promise<SearchHit[]> {
    const { text } = this.query;
    if (normalizeSearchQuery(text) === "") return hits;
    for (const hit of hits) if (hit.text === text && (await this.isInContext(hit))) return hits;
    const highestCost = 3000 - 3000 * this.ranked.words.length;
    const place = hits.findIndex(({ cost }) => cost > highestCost);
    const offered: SearchHit[] = [...hits];
    offered.splice(place < 0 ? hits.length : place, 0, { type: NEW_ZIB_PLACEHOLDER_DUPE_1, text });
    return offered;
  }

  /** Whether the hit stands where a new note would be made, or has the tag that it would get. */
  private async isInContext({ zibId, path }: ZibHit): Promise<boolean> {
    const { parentContextId } = this.options;
    if (path.at(-1)?.zibId === parentContextId) return true;
    const [zib, context] = [await this.numberOf(zibId), parentContextId && (await this.numberOf(parentContextId))];
    return Boolean(zib && context && this.graph.graph.linkedZibs(zib, LinkType.TAG).includes(context));
  }
}

const isTag = (graph: Graph, note: number) => graph.linkedZibs(note, LinkType.TAGGED_WITH_THIS).length > 0;

const namedTypes: ReadonlySet<ZibType> = new Set([ZibType.CONCEPT, ZibType.DEPRECATED_SLOT, ZibType.PORTAL]);

/** Equal costs need an order of their own: that of the index changes with time. */
function byCost(one: Found, other: Found): number {
  return one.cost - other.cost || (one.entry.ZIB_ID < other.entry.ZIB_ID ? -1 : 1);
}
