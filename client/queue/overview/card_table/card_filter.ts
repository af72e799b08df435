import { CardInfoField, type SearchQuery } from "#client/records/search_query.ts";
import { queryIsEmpty } from "#client/search/query/query_trees.ts";
import { type CardTableFilter, FastSession } from "#client/settings/fast_session.ts";
import { type CardSort, cardSorts } from "#client/storage/tinygraph/queries/card_list.ts";

/** What can be chosen at a press. How often a card was forgotten stands in the card alone. */
export type QuickFilter = CardSort | "struggling";
export const quickFilters: readonly QuickFilter[] = ["due", "new", "stale", "struggling", "notYetLearned", "disabled"];

const isStruggling: SearchQuery = {
  exp: "GetCardInfo",
  cardField: CardInfoField.IsLeech,
  exp1: { exp: "Expression", refType: "Checkbox", value: "checked" },
};

export const getDefaultCardTableFilter = (): CardTableFilter => ({
  ...FastSession.cardTableFilter.defaultValue,
  documents: [],
  tags: [],
});

export function isFiltered({ documents, tags, search, query, quickFilter }: CardTableFilter): boolean {
  return documents.length > 0 || tags.length > 0 || search.trim() !== "" || !!query || !!quickFilter;
}

/** What the graph can leave by itself. */
export const sortOfFilter = ({ quickFilter }: CardTableFilter): CardSort | undefined =>
  cardSorts.find((sort) => sort === quickFilter);

/** Nothing where the filter asks for nothing but documents and sorts of cards. */
export function queryOfFilter({ tags, search, query, quickFilter }: CardTableFilter): SearchQuery | undefined {
  // They may stand anywhere in the card.
  const words = search.split(/\s+/).filter(Boolean);
  const exps: SearchQuery[] = [
    ...tags.map((zibId): SearchQuery => ({ exp: "Expression", refType: "Tag", zibId })),
    ...words.map((text): SearchQuery => ({ exp: "Expression", refType: "Text", text, matcherType: "contains" })),
    ...(query && !queryIsEmpty(query) ? [query as SearchQuery] : []),
    ...(quickFilter === "struggling" ? [isStruggling] : []),
  ];
  return exps.length > 0 ? { exp: "And", exps } : undefined;
}

/** Whoever asks whether cards are enabled wants to see the others too. */
export function asksForDisabledCards(query: SearchQuery | undefined): boolean {
  switch (query?.exp) {
    case "And":
    case "Or":
      return query.exps.some(asksForDisabledCards);
    case "Not":
      return asksForDisabledCards(query.exp1);
    case "GetSlot":
      return asksForDisabledCards(query.exps);
    case "GetCardInfo":
      return query.cardField === CardInfoField.IsEnabled || asksForDisabledCards(query.exp1);
    default:
      return false;
  }
}
