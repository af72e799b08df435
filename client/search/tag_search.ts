import type { SearchOptions, SearchQueryText } from "./search.ts";
import type { SearchHit } from "./search_hits.ts";
import { searchWhileTyping } from "./search_session.ts";

/** A tag may stand behind many notes whose names begin alike. */
const LOOKED_AT_FOR_EACH = 4;

/** Where a tag is asked for: what is one already comes before other notes, and the exact name before all. */
export async function searchTagsWhileTyping(query: SearchQueryText, options: SearchOptions): Promise<SearchHit[]> {
  const { numResults = 8 } = options;
  const hits = await searchWhileTyping(query, { ...options, numResults: numResults * LOOKED_AT_FOR_EACH });
  return tagsFirst(hits, String(query), numResults);
}

export function tagsFirst(hits: readonly SearchHit[], query: string, count: number): SearchHit[] {
  const name = query.trim().toLowerCase();
  const rankOf = (hit: SearchHit) => {
    if (hit.type !== "zib") return 3;
    if (hit.isTag) return hit.text.trim().toLowerCase() === name ? 0 : 1;
    return 2;
  };
  const sorted = hits.toSorted((a, b) => rankOf(a) - rankOf(b));
  // The offer to make a new one is no hit, and always there.
  return [
    ...sorted.filter(({ type }) => type === "zib").slice(0, count),
    ...sorted.filter(({ type }) => type !== "zib"),
  ];
}
