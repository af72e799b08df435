import { Cards } from "#client/cards/card/card_collection.ts";
import type { Card } from "#client/cards/card/card_object.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { soughtText } from "#client/search/query/matching/candidates.ts";
import { conditionsIn, openMatcher } from "#client/search/query/matching/matches.ts";
import { notesThatMayHold } from "#client/search/query/matching/text_hits.ts";
import { type CardTableFilter, FastSession } from "#client/settings/fast_session.ts";
import { type CardListing, type CardOrder, COMES_LAST, inOrder } from "#client/storage/tinygraph/queries/card_list.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { asksForDisabledCards, queryOfFilter, sortOfFilter } from "./card_filter.ts";

/** What the graph index doesn't know is read from the cards and their notes. */
export type CardValue = (card: Card, zib: ZibObject) => number | string;

export interface CardTableSort {
  column: string;
  by: CardOrder | CardValue;
  isDescending: boolean;
}

export interface CardList extends CardListing {
  /** In the chosen documents, before anything was filtered. */
  total: number;
}

interface Listing {
  knowledgeBaseId: string;
  filter: CardTableFilter;
  /** A newer list is wanted: this one is given up. */
  signal: AbortSignal;
  /** Hears of what is found while the search goes on. */
  onFound(list: CardList): void;
}

const STEP = 1000;
const SHOW_FOUND_EVERY_MS = 500;

/** Nothing when it was given up. */
export async function loadCardTableCards(listing: Listing): Promise<CardList | undefined> {
  const { knowledgeBaseId, filter, signal, onFound } = listing;
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const documents = await graph.zibIdToNumberIdMapper.getPresentNumberIdsAsync(filter.documents);
  const decks = documents.filter((document) => document !== undefined);
  if (decks.length < filter.documents.length) {
    // Somebody has deleted them since. With another filter the list is made anew.
    const present = filter.documents.filter((_, index) => documents[index] !== undefined);
    FastSession.cardTableFilter.set({ ...filter, documents: present });
    return undefined;
  }
  const all = graph.cardsToList(decks);
  const query = queryOfFilter(filter);
  const withDisabled = filter.showDisabledCards || asksForDisabledCards(query);
  const list = (cards: Uint32Array): CardList => ({
    ...graph.listCards(cards, { sort: sortOfFilter(filter), withDisabled }),
    total: all.length,
  });
  const found = query ? await cardsMatching(graph, query, all, signal, (some) => onFound(list(some))) : all;
  if (signal.aborted) return undefined;
  const listed = list(found);
  return withDisabled ? withoutReplaced(graph, listed) : listed;
}

/** When notes were merged there can be two cards of one type. The one that rests for good says nothing new. */
async function withoutReplaced(graph: TinyGraph, list: CardList): Promise<CardList> {
  const retired = graph.retiredBesideEnabled(list.cards);
  if (retired.length === 0) return list;
  const numbers = new Set(retired.flatMap(({ card, enabled }) => [card, ...enabled]));
  const documents = await Cards(graph.knowledgeBaseId).findManyFromNumberIdsAsync([...numbers]);
  const typeOf = new Map(documents.map((card) => [card[X_NUMBER_ID], card.cardType]));
  const isReplaced = ({ card, enabled }: (typeof retired)[number]) =>
    enabled.some((other) => typeOf.get(other) === typeOf.get(card));
  const replaced = new Set(retired.filter(isReplaced).map(({ card }) => card));
  return { ...list, cards: list.cards.filter((card) => !replaced.has(card)) };
}

/** The same cards in another order. Nothing when it was given up. */
export async function sortCards(
  knowledgeBaseId: string,
  list: CardList,
  { by, isDescending }: CardTableSort,
  signal: AbortSignal,
): Promise<CardList | undefined> {
  const cards =
    typeof by === "string"
      ? (await getTinyGraphAsync(knowledgeBaseId)).cardsInOrder(list.cards, by, isDescending)
      : await inOrderOfValues(knowledgeBaseId, list.cards, by, isDescending, signal);
  return signal.aborted ? undefined : { ...list, cards };
}

/** A condition on cards is asked of each card by itself, as `cardMatchesSearchQuery` does for one. */
async function cardsMatching(
  graph: TinyGraph,
  query: SearchQuery,
  cards: Uint32Array,
  signal: AbortSignal,
  onFound: (cards: Uint32Array) => void,
): Promise<Uint32Array> {
  const matcher = await openMatcher(graph.knowledgeBaseId, query);
  for (const condition of conditionsIn(query)) {
    const text = soughtText(condition);
    if (text)
      matcher.textHits.set(condition, { zibs: await notesThatMayHold(text, graph.knowledgeBaseId), areAll: true });
  }
  const found: number[] = [];
  const slices = new TimeSlices();
  let shownAt = performance.now();
  for (let from = 0; from < cards.length && !signal.aborted; from += STEP) {
    const matching = new Set<number>();
    const step = [...cards.subarray(from, from + STEP)];
    let open = step;
    do {
      open = open.filter((card) => {
        const answer = matcher.matches(graph.zibOfCard(card), card);
        if (answer) matching.add(card);
        return answer === undefined;
      });
    } while (open.length > 0 && (await matcher.readWanted()));
    for (const card of step) if (matching.has(card)) found.push(card);
    if (performance.now() - shownAt > SHOW_FOUND_EVERY_MS) {
      onFound(Uint32Array.from(found));
      shownAt = performance.now();
    }
    await slices.pause();
  }
  return Uint32Array.from(found);
}

/** Reads each card and its note once. */
async function inOrderOfValues(
  knowledgeBaseId: string,
  cards: Uint32Array,
  readValue: CardValue,
  isDescending: boolean,
  signal: AbortSignal,
): Promise<Uint32Array<ArrayBuffer>> {
  const values = new Map<number, number | string>();
  const slices = new TimeSlices();
  for (let from = 0; from < cards.length && !signal.aborted; from += STEP) {
    const documents = await Cards(knowledgeBaseId).findManyFromNumberIdsAsync([...cards.subarray(from, from + STEP)]);
    await Promise.all(
      documents.map(async (card) => {
        const zib = await card.getZibAsync();
        // A value may name the line that the note tells something of, or the first cell of its row.
        const path = (await zib?.getAncestorsAsync()) ?? [];
        if (zib?.getSlotThisRepresentsId()) await path.at(-2)?.childrenZibAsync();
        const texts = path.flatMap(({ key, value }) => [key, value]);
        await Promise.all(texts.map((text) => loadReferencedZibs(text, knowledgeBaseId)));
        if (zib) values.set(card[X_NUMBER_ID]!, readValue(card, zib));
      }),
    );
    await slices.pause();
  }
  const ranks = rankOf(new Set(values.values()));
  const keys = cards.map((card) => ranks.get(values.get(card) ?? "") ?? COMES_LAST);
  return inOrder(cards, keys, isDescending);
}

/** Numbers by size, texts by the alphabet. Cards without a text come last, whichever way. */
export function rankOf(values: ReadonlySet<number | string>): Map<number | string, number> {
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  const inOrderOfSize = [...values]
    .filter((value) => value !== "")
    .sort((one, other) =>
      typeof one === "number" && typeof other === "number" ? one - other : compare(String(one), String(other)),
    );
  return new Map(inOrderOfSize.map((value, rank) => [value, rank]));
}
