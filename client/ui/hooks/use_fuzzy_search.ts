import { useMemo } from "react";
import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";

export interface FuzzyOptions<Item> {
  /** What an item is found by. Without it the items are their own texts. */
  textOf?(item: Item): string;
}

/** Finds the items of a short list in which the letters of a query stand in order, with or without others between them. */
export class FuzzyMatcher<Item> {
  private readonly texts: readonly string[];

  constructor(
    private readonly items: readonly Item[],
    { textOf = String }: FuzzyOptions<Item> = {},
  ) {
    this.texts = items.map((item) => compared(textOf(item)));
  }

  /** The closest first; those that are equally close keep their order. */
  search(query: string): Item[] {
    const sought = compared(query);
    return this.items
      .map((item, index) => ({ item, distance: distance(this.texts[index], sought) }))
      .filter(({ distance }) => distance < Number.POSITIVE_INFINITY)
      .sort((one, other) => one.distance - other.distance)
      .map(({ item }) => item);
  }
}

interface FuzzySearch<Item> {
  data: readonly Item[];
  query?: string;
  /** The same object from render to render. */
  options?: FuzzyOptions<Item>;
}

export function useFuzzySearch<Item>({ data, query = "", options }: FuzzySearch<Item>) {
  const matcher = useMemo(() => new FuzzyMatcher(data, options), [data, options]);
  const result = useMemo(() => (query === "" ? data : matcher.search(query)), [matcher, data, query]);
  return { matcher, result };
}

/** The whole text, its beginning, that of a word, any place, and then by how many others stand between the letters. */
function distance(text: string, sought: string): number {
  if (text.startsWith(sought)) return text === sought ? 0 : 1;
  if (text.includes(sought)) return text.includes(` ${sought}`) ? 2 : 3;
  let skipped = 0;
  let next = 0;
  for (const letter of sought.replaceAll(" ", "")) {
    const at = text.indexOf(letter, next);
    if (at < 0) return Number.POSITIVE_INFINITY;
    skipped += at - next;
    next = at + letter.length;
  }
  return 4 + skipped;
}

function compared(text: string): string {
  return removeDiacritics(text.trim().toLowerCase());
}
