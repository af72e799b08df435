import { hasAllWords, type SearchHit } from "#client/search/search_hits.ts";
import { queryWords } from "#client/search/search_words.ts";

/**
 * Enter takes the first entry, and whoever writes on does not look at it. So the offer to make a note stands before all notes
 * that have only some of the typed words: "History of biology" must not become a reference to "Biology of the cell".
 */
export function withOfferBeforePartialHits(hits: readonly SearchHit[]): SearchHit[] {
  const offer = hits.find((hit) => hit.type !== "zib");
  if (!offer) return [...hits];
  const typed = queryWords(offer.text);
  const before = hits.slice(0, hits.indexOf(offer)).filter((hit) => hit.type === "zib" && hasAllWords(hit, typed));
  return [...before, offer, ...hits.filter((hit) => hit !== offer && !before.includes(hit))];
}
