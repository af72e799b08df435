import { ZibType } from "#client/records/stored_codes.ts";
import { hasAllWords, type SearchHit, type ZibHit } from "#client/search/search_hits.ts";
import { queryWords } from "#client/search/search_words.ts";

/**
 * Enter takes the first entry, and whoever writes on does not look at it. So the offer to make a note stands before all notes
 * that have only some of the typed words: "History of biology" must not become a reference to "Biology of the cell".
 */
export function withOfferBeforePartialHits(hits: readonly SearchHit[], isForReference = false): SearchHit[] {
  const offer = hits.find((hit) => hit.type !== "zib");
  if (!offer) return [...hits];
  const typed = queryWords(offer.text);
  const isMeant = (hit: ZibHit) => hasAllWords(hit, typed) && !(isForReference && isSentenceWith(offer.text, hit));
  const before = hits.slice(0, hits.indexOf(offer)).filter((hit) => hit.type === "zib" && isMeant(hit));
  return [...before, offer, ...hits.filter((hit) => hit !== offer && !before.includes(hit))];
}

/** "[[Rita Lang" means a person, and not the line "Guests: Rita Lang, Paul Kern". */
function isSentenceWith(name: string, { aliasId, isDocument, isFolder, isTag, text, zibType }: ZibHit): boolean {
  const isLine = !(aliasId || isDocument || isFolder || isTag) && zibType === ZibType.DEFAULT_TYPE;
  if (!isLine || !/^\p{Lu}/u.test(name)) return false;
  const at = text.toLowerCase().indexOf(name.toLowerCase());
  const isLetter = (sign: string | undefined) => /[\p{L}\p{N}]/u.test(sign ?? "");
  return at > 0 && !isLetter(text[at - 1]) && !isLetter(text[at + name.length]);
}
