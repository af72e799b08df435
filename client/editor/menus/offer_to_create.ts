import { ZibType } from "#client/records/stored_codes.ts";
import { hasAllWords, type SearchHit, type ZibHit } from "#client/search/search_hits.ts";
import { normalizeSearchQuery, queryWords } from "#client/search/search_words.ts";

/**
 * Enter takes the first entry, and whoever writes on does not look at it. So the offer to make a note stands before all notes
 * that have only some of the typed words: "History of biology" must not become a reference to "Biology of the cell".
 */
export function withOfferBeforePartialHits(hits: readonly SearchHit[], wanted?: "reference" | "tag"): SearchHit[] {
  const offer = hits.find((hit) => hit.type !== "zib");
  if (!offer) return [...hits];
  const typed = queryWords(offer.text);
  const isOnlyMentioned = (hit: ZibHit) => {
    // "##meeting" means a tag, and not the document "Team meeting 4 January".
    if (wanted === "tag" && !beginsWith(offer.text, hit)) return !hit.isTag;
    // Nor does "##scene" mean the line "Scene 1: the storm". "##urg" means the line "Urgent" in a list of tags.
    if (wanted === "tag") return isLine(hit) && queryWords(hit.text).length > typed.length;
    return wanted === "reference" && (isSentenceWith(offer.text, hit) || isParagraphWith(offer.text, hit));
  };
  const isMeant = (hit: ZibHit) => hasAllWords(hit, typed) && !isOnlyMentioned(hit);
  const before = hits.slice(0, hits.indexOf(offer)).filter((hit) => hit.type === "zib" && isMeant(hit));
  return [...before, offer, ...hits.filter((hit) => hit !== offer && !before.includes(hit))];
}

/**
 * "[[Rita Lang" means the note that was made by these words before, or the row of a table, and not the document "Rita Lang and sons". A line
 * within other notes that says just this, as in a diary, comes behind documents that say it, too, and before all else.
 */
export function withNamedNoteFirst(hits: readonly SearchHit[], typed: string): SearchHit[] {
  const words = queryWords(typed);
  const isNamedLine = (hit: SearchHit) => hit.type === "zib" && isNamed(hit, typed) && isLine(hit) && !hit.hasTag;
  const firstPlain = hits.some(isNamedLine) ? hits.findIndex((hit) => hit.type === "zib" && isPlain(hit)) : 0;
  const rankOf = (hit: SearchHit) => {
    if (isNamedLine(hit)) return 2;
    if (hit.type !== "zib") return 3;
    if (isNamed(hit, typed) && !hit.isFieldValue) return 0;
    return hits.indexOf(hit) < firstPlain && hasAllWords({ ...hit, path: [] }, words) ? 1 : 3;
  };
  return hits.toSorted((one, other) => rankOf(one) - rankOf(other));
}

/** Many keep a project in a folder with a note of the same name. "[[Heat pump" means that note, though the folder stands higher. */
export function withNotesBeforeTheirFolders(hits: readonly SearchHit[]): SearchHit[] {
  const ordered = [...hits];
  for (const folder of hits) {
    if (folder.type !== "zib" || !folder.isFolder) continue;
    const isItsNote = (hit: SearchHit) =>
      hit.type === "zib" && hit.isDocument && hit.path.at(-1)?.zibId === folder.zibId && isNamed(hit, folder.text);
    const [at, from] = [ordered.indexOf(folder), ordered.findIndex(isItsNote)];
    if (from > at) ordered.splice(at, 0, ...ordered.splice(from, 1));
  }
  return ordered;
}

const isNamed = ({ text }: ZibHit, name: string) => normalizeSearchQuery(text) === normalizeSearchQuery(name);

const beginsWith = (name: string, { text }: ZibHit) =>
  normalizeSearchQuery(text).startsWith(normalizeSearchQuery(name));

const isPlain = ({ aliasId, isDocument, isFolder, isTag, zibType }: ZibHit) =>
  !(aliasId || isDocument || isFolder || isTag) && zibType === ZibType.DEFAULT_TYPE;

const isLine = (hit: ZibHit) => isPlain(hit) && hit.path.length > 0;

/** "[[Rita Lang" means a person, and not the line "Guests: Rita Lang, Paul Kern". */
function isSentenceWith(name: string, hit: ZibHit): boolean {
  if (!isPlain(hit) || !/^\p{Lu}/u.test(name)) return false;
  const { text } = hit;
  const at = text.toLowerCase().indexOf(name.toLowerCase());
  const isLetter = (sign: string | undefined) => /[\p{L}\p{N}]/u.test(sign ?? "");
  return at > 0 && !isLetter(text[at - 1]) && !isLetter(text[at + name.length]);
}

/** Longer texts are no names. */
const LONGEST_NAME = 150;

/** "[[Müller 2019" means a source, and not the paragraph that cites it. That is found by its first words. */
function isParagraphWith(name: string, hit: ZibHit): boolean {
  if (!isPlain(hit) || hit.text.length <= LONGEST_NAME) return false;
  return !beginsWith(name, hit);
}
