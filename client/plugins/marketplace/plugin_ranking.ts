import { normalizeSearchQuery, splitSearchWords } from "#client/search/search_words.ts";
import { FuzzyMatcher } from "#client/ui/hooks/use_fuzzy_search.ts";

type TextOf<Item> = (item: Item) => string | undefined;

/**
 * Those that a query finds, the best first: whole words before beginnings of words before parts of them, and all of these in the
 * title before the description. What only has the letters in their order comes last.
 */
export function rankMarketplaceItems<Item>(
  items: readonly Item[],
  query: string,
  titleOf: TextOf<Item>,
  descriptionOf: TextOf<Item>,
): readonly Item[] {
  const sought = normalizeSearchQuery(query);
  if (!sought) return items;
  const words = splitSearchWords(sought);
  const tiers = [titleOf, descriptionOf].flatMap((textOf) => {
    const textsOf = (item: Item) => normalizeSearchQuery(textOf(item) ?? "");
    const wordsOf = (item: Item) => splitSearchWords(textsOf(item));
    return [
      (item: Item) => words.every((word) => wordsOf(item).includes(word)),
      (item: Item) => words.every((word) => wordsOf(item).some((each) => each.startsWith(word))),
      (item: Item) => textsOf(item).includes(sought.trim()),
    ];
  });
  const close = [titleOf, descriptionOf].flatMap((textOf) =>
    new FuzzyMatcher(items, { textOf: (item) => textOf(item) ?? "" }).search(query),
  );
  return [...new Set([...tiers.flatMap((fits) => items.filter(fits)), ...close])];
}
