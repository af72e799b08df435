import type { SearchOptions, SearchQueryText } from "./search.ts";
import { hasAllWords, type SearchHit } from "./search_hits.ts";
import { searchWhileTyping } from "./search_session.ts";
import { normalizeSearchQuery, queryWords } from "./search_words.ts";

/** A tag may stand behind many notes whose names begin alike. */
const LOOKED_AT_FOR_EACH = 4;

/** Where a tag is asked for: what has exactly the name comes first, whether it is a tag already or not, and then tags. */
export async function searchTagsWhileTyping(query: SearchQueryText, options: SearchOptions): Promise<SearchHit[]> {
  const { numResults = 8 } = options;
  const hits = await searchWhileTyping(query, {
    ...options,
    wantsTag: true,
    numResults: numResults * LOOKED_AT_FOR_EACH,
  });
  return tagsFirst(hits, String(query), numResults);
}

export function tagsFirst(hits: readonly SearchHit[], query: string, count: number): SearchHit[] {
  const name = normalizeSearchQuery(query);
  const typed = queryWords(query);
  const rankOf = (hit: SearchHit) => {
    if (hit.type !== "zib") return 0;
    const rank = normalizeSearchQuery(hit.text) === name ? 0 : hasAllWords(hit, typed) ? 2 : 4;
    return hit.isTag ? rank : rank + 1;
  };
  const sorted = hits.toSorted((a, b) => rankOf(a) - rankOf(b));
  // The offer to make a new one is no hit, and always there.
  return [
    ...sorted.filter(({ type }) => type === "zib").slice(0, count),
    ...sorted.filter(({ type }) => type !== "zib"),
  ];
}
