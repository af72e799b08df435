import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { QueryCandidates, soughtText } from "./candidates.ts";
import { type Answer, QueryMatcher, type TextHits } from "./query_matcher.ts";
import { notesThatMayHold } from "./text_hits.ts";

type Card = Awaited<ReturnType<ZibObject["getCards"]>>[number];

export interface MatchOptions {
  /** A tag's own instances only, not those of its instances. */
  onlyDirectTags?: boolean;
  /** Whether a note may be listed at all. */
  isListed?(zib: number): boolean;
  limit?: number;
  /** Of more notes than the limit, those with the greatest rank come first. Else the oldest do. */
  rankOf?(zib: number): number;
  /** Hears of the first results while the search goes on. */
  onFirst?(found: readonly number[]): Promise<void>;
}

export async function zibMatchesSearchQuery(zib: ZibObject, query: SearchQuery): Promise<boolean> {
  const matcher = await openMatcher(zib.owner, query);
  return decide(matcher, () => matcher.matches(zib[X_NUMBER_ID] ?? 0));
}

/** A condition on cards looks at this card only. */
export async function cardMatchesSearchQuery(card: Card, query: SearchQuery, zib: ZibObject): Promise<boolean> {
  const matcher = await openMatcher(card.owner, query);
  return decide(matcher, () => matcher.matches(zib[X_NUMBER_ID] ?? 0, card[X_NUMBER_ID] ?? 0));
}

/** The matching notes by number, the oldest first. */
export async function findMatches(
  knowledgeBaseId: KnowledgeBaseId,
  query: SearchQuery,
  options: MatchOptions = {},
): Promise<number[]> {
  return (await openSearch(knowledgeBaseId, query, options)).run();
}

/**
 * For notes that match: which of them does `findMatches` find? A condition without a value holds for every note, but finds none.
 * Opened once for a query, since rows of large tables ask with every key.
 */
export async function openFound(
  knowledgeBaseId: KnowledgeBaseId,
  query: SearchQuery,
  { onlyDirectTags }: MatchOptions = {},
): Promise<(matches: readonly number[]) => Promise<readonly number[]>> {
  const index = await getTinyGraphAsync(knowledgeBaseId);
  const candidatesAmong = (zibs: readonly number[]) =>
    new QueryCandidates(index, {
      findText: (_, text) => notesThatMayHold(text, knowledgeBaseId, zibs),
      onlyDirectTags,
    });
  if (candidatesAmong([]).holdAllMatches(query)) return async (matches) => matches;
  return async (matches) => {
    const found = new Set(await candidatesAmong(matches).of(query));
    return matches.filter((zib) => found.has(zib));
  };
}

/** Ready to answer: all that the query names has been looked up. */
export async function openMatcher(
  knowledgeBaseId: KnowledgeBaseId,
  query: SearchQuery,
  { onlyDirectTags }: MatchOptions = {},
): Promise<QueryMatcher> {
  const index = await getTinyGraphAsync(knowledgeBaseId);
  await index.zibIdToNumberIdMapper.getPossiblyMissingNumberIds(idsIn(query));
  await getZibCollection(knowledgeBaseId).findManyAsync(columnsIn(query));
  return new QueryMatcher(index, query, onlyDirectTags);
}

async function openSearch(knowledgeBaseId: KnowledgeBaseId, query: SearchQuery, options: MatchOptions) {
  const matcher = await openMatcher(knowledgeBaseId, query, options);
  return new MatchSearch(await getTinyGraphAsync(knowledgeBaseId), query, matcher, options);
}

/** The first results are shown before the last ones are found: small steps come first. */
const FIRST_STEP = 100;
const LARGEST_STEP = 2000;
/** Reading a few notes is faster than looking through texts. */
const FEW = 500;
/** With more it is faster to look through all. */
const MANY = 100_000;

class MatchSearch {
  constructor(
    private readonly index: TinyGraph,
    private readonly query: SearchQuery,
    private readonly matcher: QueryMatcher,
    private readonly options: MatchOptions,
  ) {}

  async run(): Promise<number[]> {
    const { limit = Number.POSITIVE_INFINITY, onlyDirectTags, onFirst, rankOf } = this.options;
    const findText = async (condition: SearchQuery, text: string) => (await this.findText(condition, text)).zibs;
    const candidates = await new QueryCandidates(this.index, { findText, onlyDirectTags }).of(this.query);
    const slices = new TimeSlices();
    const listed = await this.possibleAmong(candidates, slices);
    const possible = rankOf && listed.length > limit ? await inOrderOf(listed, rankOf, slices) : listed;
    if (possible.length > FEW) await this.lookThroughTexts(possible);
    const found: number[] = [];
    for (let from = 0, step = FIRST_STEP; from < possible.length && found.length < limit; from += step) {
      if (from > 0) step = Math.min(2 * step, LARGEST_STEP);
      const isFirst = found.length === 0;
      found.push(...(await matching(this.matcher, possible.slice(from, from + step))));
      if (isFirst && found.length > 0) await onFirst?.(found);
      await slices.pause();
    }
    return found.slice(0, limit);
  }

  /** Nearly all notes may hold a short text. */
  private async possibleAmong(candidates: readonly number[], slices: TimeSlices): Promise<number[]> {
    const { isListed = () => true } = this.options;
    const possible: number[][] = [];
    for (let from = 0; from < candidates.length; from += LARGEST_STEP) {
      possible.push(this.matcher.possibleAmong(candidates.slice(from, from + LARGEST_STEP).filter(isListed)));
      await slices.pause();
    }
    return possible.flat();
  }

  private async lookThroughTexts(zibs: readonly number[]): Promise<void> {
    const ofRows = new Set(conditionsIn(this.query, false));
    for (const condition of conditionsIn(this.query)) {
      const text = soughtText(condition);
      // The texts of cells stand in notes of their own.
      const among = ofRows.has(condition) && zibs.length < MANY ? zibs : undefined;
      if (text) await this.findText(condition, text, among);
    }
  }

  private async findText(condition: SearchQuery, text: string, among?: readonly number[]): Promise<TextHits> {
    const known = this.matcher.textHits.get(condition);
    if (known) return known;
    const zibs = await notesThatMayHold(text, this.index.knowledgeBaseId, among);
    const hits = { zibs, areAll: !among };
    this.matcher.textHits.set(condition, hits);
    return hits;
  }
}

/** The greatest first. There may be as many as there are notes. */
async function inOrderOf(
  zibs: readonly number[],
  rankOf: (zib: number) => number,
  slices: TimeSlices,
): Promise<number[]> {
  const ranks = new Float64Array(zibs.length);
  for (const [index, zib] of zibs.entries()) {
    ranks[index] = rankOf(zib);
    if (index % LARGEST_STEP === 0) await slices.pause();
  }
  const places = Uint32Array.from(zibs.keys()).sort((a, b) => ranks[b]! - ranks[a]!);
  return Array.from(places, (place) => zibs[place]!);
}

/** Those that match, in their order. */
export async function matching(matcher: QueryMatcher, zibs: readonly number[]): Promise<number[]> {
  const matches = new Set<number>();
  let open = zibs;
  do {
    open = open.filter((zib) => {
      const answer = matcher.matches(zib);
      if (answer) matches.add(zib);
      return answer === undefined;
    });
  } while (open.length > 0 && (await matcher.readWanted()));
  return zibs.filter((zib) => matches.has(zib));
}

async function decide(matcher: QueryMatcher, ask: () => Answer): Promise<boolean> {
  let answer = ask();
  while (answer === undefined && (await matcher.readWanted())) answer = ask();
  return answer ?? false;
}

function nodesIn(query: SearchQuery, withCells = true): SearchQuery[] {
  if (query.exp === "GetSlot" && !withCells) return [query];
  const children = "exp1" in query ? [query.exp1] : "exps" in query ? [query.exps].flat() : [];
  return [query, ...children.flatMap((child) => nodesIn(child, withCells))];
}

export const conditionsIn = (query: SearchQuery, withCells = true) =>
  nodesIn(query, withCells).filter((node) => node.exp === "Expression");

const columnsIn = (query: SearchQuery): string[] =>
  nodesIn(query).flatMap((node) => (node.exp === "GetSlot" && node.slotZibId) || []);

function idsIn(query: SearchQuery): string[] {
  const ids = conditionsIn(query).flatMap((node) =>
    "zibIds" in node ? (node.zibIds ?? []) : "zibId" in node ? [node.zibId] : [],
  );
  return [...new Set([...columnsIn(query), ...ids].filter((id) => !!id) as string[])];
}
