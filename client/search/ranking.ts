import { ZibType } from "#client/records/stored_codes.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import type { ZibSearchInfo } from "./search_info.ts";
import { normalizeSearchQuery, splitSearchWords } from "./search_words.ts";

/** A query as the ranking compares it. Make it once for all entries. */
export interface RankedQuery {
  /** In the form of `normalizeSearchQuery`, each beginning with a blank. */
  words: readonly string[];
  phrases: readonly string[];
  /** The whole query in the same form. */
  text: string;
  /** How much of the ancestors' texts belongs to the note that is searched below: that part is no match. */
  ancestorTextStartIndexNotReference: number;
  ancestorTextStartIndexReference: number;
  /** A phrase that only a reference in the key says does not count. */
  exactTextReferenceMode: boolean;
  searchContextZibId?: string;
  now: number;
}

export interface SearchMatchInfo {
  keyHasSearchText: boolean;
  keyHasSearchTextOrReference: boolean;
  valueHasSearchText: boolean;
  valueHasSearchTextOrReference: boolean;
  searchAliasHasSearchText: boolean;
  /** Words and phrases found in the entry or above it. */
  tokensInSearchText: number;
}

/** More than all that speaks for an entry together: what has only some of the words stands below all that has every one. */
const MISSING_WORDS_PENALTY = 1_000_000;
const RECENCY_HALF_LIFE = 180 * ONE_DAY_MS;

/** How well an entry answers the query, as a sum of named costs: the smallest comes first. */
export function rankSearchMatch(entry: ZibSearchInfo, query: RankedQuery, ownWords = findOwnWords(entry, query.words)) {
  const matchInfo = findMatches(entry, query);
  const { keyHasSearchText, keyHasSearchTextOrReference, valueHasSearchText, searchAliasHasSearchText } = matchInfo;
  const hasAllWords = query.words.length === matchInfo.tokensInSearchText;
  const numAbove = countWordsAbove(entry, query.words);
  const place = placeCosts(entry, query.words, numAbove, hasAllWords, ownWords);
  const recency = decayedRecencyCount(entry.REC_FREQ_COUNTER, entry.REC_FREQ_TIME, query.now);
  // One literal: this runs for a thousand entries at every key.
  const costBreakdown = {
    static: staticSearchCost(entry),
    hasPrefixBonus: place.hasPrefixBonus,
    exactKeyMatchBonus: place.exactKeyMatchBonus,
    exactWordMatchBonus: place.exactWordMatchBonus,
    hierarchicalBonus: place.hierarchicalBonus,
    onlyMatchRefsPenalty: keyHasSearchTextOrReference && !keyHasSearchText && !isNamedAbove(entry, query) ? 200_000 : 0,
    tokenMatchBonus: -10_000 * matchInfo.tokensInSearchText,
    missingWordsPenalty: countMissing(query, matchInfo) > 0 ? MISSING_WORDS_PENALTY : 0,
    searchAliasBonus: searchAliasHasSearchText ? -10_000 : 0,
    wordOrderBonus: -1000 * wordOrderScore(query.words, entry.RAW_KEY_TEXT),
    recFreqBonus: -1000 * Math.sqrt(Math.max(recency, 0)),
    timePenalty: timePenalty(query.now - entry.CREATED_AT),
    isSearchContextBonus: entry.ZIB_ID === query.searchContextZibId ? -10 : 0,
    onlyKeyMatchBonus: keyHasSearchText && !valueHasSearchText ? -10 : 0,
    onlyValueTextPenalty: valueHasSearchText && !keyHasSearchText ? entry.VALUE_TEXT_COST : 0,
  };
  let cost = 0;
  for (const name in costBreakdown) cost += costBreakdown[name as keyof typeof costBreakdown];
  return { cost, costBreakdown, matchInfo };
}

/** Whatever stands above the entry, its cost is not below this. `entry` has no texts of ancestors. */
export function lowestSearchCost(entry: ZibSearchInfo, query: RankedQuery): number {
  const { words } = query;
  const ownWords = findOwnWords(entry, words);
  const { cost, costBreakdown, matchInfo } = rankSearchMatch(entry, query, ownWords);
  const numMissing = countMissing(query, matchInfo);
  const sumOf = (place: PlaceCosts) =>
    place.hasPrefixBonus + place.exactKeyMatchBonus + place.exactWordMatchBonus + place.hierarchicalBonus;
  let bestPlace = 0;
  for (let numAbove = 0; numAbove <= words.length; numAbove++) {
    bestPlace = Math.min(bestPlace, sumOf(placeCosts(entry, words, numAbove, true, ownWords)));
  }
  const penalties = costBreakdown.onlyMatchRefsPenalty + costBreakdown.missingWordsPenalty;
  return cost - penalties - 10_000 * numMissing - sumOf(costBreakdown) + bestPlace;
}

function countMissing({ words, phrases }: RankedQuery, { tokensInSearchText }: SearchMatchInfo): number {
  return words.length + phrases.length - tokensInSearchText;
}

/** The part of the cost that no query changes. The index sorts by it. */
export function staticSearchCost(entry: StaticFacts): number {
  let cost = 400 * entry.ZIB_DEPTH + entry.TEXT_COST + entry.EXTRA_INFO_COST;
  if (entry.IS_WEBSITE) cost += 5000;
  if (entry.IS_WEBSITE_LINK) cost += 5000;
  if (entry.IS_DOCUMENT) cost -= 2000;
  if (entry.TYPE === ZibType.CONCEPT) cost -= 500;
  if (entry.EMPTY_KEY_NOT_REF) cost += 100;
  return cost - Math.sqrt(entry.NUM_REFERENCES) - Math.sqrt(entry.NUM_TYPE_CHILDREN_LAZY_CACHE);
}

/** What is left of a count, half of which fades every 180 days. */
export function decayedRecencyCount(count: number, time: number, now: number): number {
  return count * 0.5 ** ((now - time) / RECENCY_HALF_LIFE);
}

/** Concepts, descriptors and documents are looked up by their names. */
export function isTitled(entry: Pick<ZibSearchInfo, "TYPE" | "IS_DOCUMENT">): boolean {
  return entry.TYPE === ZibType.CONCEPT || entry.TYPE === ZibType.DESCRIPTOR || entry.IS_DOCUMENT;
}

export type StaticFacts = Pick<
  ZibSearchInfo,
  | "IS_WEBSITE"
  | "IS_WEBSITE_LINK"
  | "IS_DOCUMENT"
  | "ZIB_DEPTH"
  | "TYPE"
  | "TEXT_COST"
  | "NUM_REFERENCES"
  | "NUM_TYPE_CHILDREN_LAZY_CACHE"
  | "EXTRA_INFO_COST"
  | "EMPTY_KEY_NOT_REF"
>;

function findMatches(entry: ZibSearchInfo, query: RankedQuery): SearchMatchInfo {
  const { words, phrases, text, exactTextReferenceMode } = query;
  const { KEY_NOT_REF_TEXT, KEY_REF_TEXT, VALUE_NOT_REF_TEXT, VALUE_REF_TEXT } = entry;
  const isAbove = (token: string) =>
    entry.ancestor_not_ref_text.includes(token, query.ancestorTextStartIndexNotReference);
  const isInWords = (field: string) => words.some((word) => field.includes(word));
  const isInPhrases = (field: string) => phrases.some((phrase) => field.includes(phrase));

  const keyHasSearchText = isInWords(KEY_NOT_REF_TEXT) || isInPhrases(KEY_NOT_REF_TEXT);
  const searchAliasHasSearchText = text !== "" && entry.SEARCH_ALIASES_AS_STRING.includes(text);
  let tokensInSearchText = 0;
  for (const word of words) {
    const isFound =
      KEY_NOT_REF_TEXT.includes(word) ||
      KEY_REF_TEXT.includes(word) ||
      VALUE_NOT_REF_TEXT.includes(word) ||
      VALUE_REF_TEXT.includes(word) ||
      isAbove(word) ||
      entry.ancestor_ref_text.includes(word, query.ancestorTextStartIndexReference);
    if (isFound) tokensInSearchText++;
  }
  for (const phrase of phrases) {
    if (KEY_NOT_REF_TEXT.includes(phrase) || VALUE_NOT_REF_TEXT.includes(phrase) || isAbove(phrase)) {
      tokensInSearchText++;
    }
  }
  return {
    keyHasSearchText,
    keyHasSearchTextOrReference:
      keyHasSearchText || isInWords(KEY_REF_TEXT) || (!exactTextReferenceMode && isInPhrases(entry.RAW_KEY_TEXT)),
    valueHasSearchText: isInWords(VALUE_NOT_REF_TEXT) || isInPhrases(VALUE_NOT_REF_TEXT),
    valueHasSearchTextOrReference: isInWords(VALUE_REF_TEXT) || isInPhrases(VALUE_REF_TEXT),
    searchAliasHasSearchText,
    tokensInSearchText: searchAliasHasSearchText ? words.length + phrases.length : tokensInSearchText,
  };
}

function isNamedAbove({ ancestor_not_ref_text }: ZibSearchInfo, { words, phrases }: RankedQuery): boolean {
  const isThere = (token: string) => ancestor_not_ref_text.includes(token);
  return words.some(isThere) || phrases.some(isThere);
}

interface PlaceCosts {
  hasPrefixBonus: number;
  exactKeyMatchBonus: number;
  exactWordMatchBonus: number;
  hierarchicalBonus: number;
}

interface OwnWords {
  /** From this word on, the entry's own texts hold all of the query. */
  allFrom: number;
  numWhole: number;
}

function findOwnWords(entry: ZibSearchInfo, words: readonly string[]): OwnWords {
  const fields = [entry.KEY_NOT_REF_TEXT, entry.KEY_REF_TEXT, entry.VALUE_NOT_REF_TEXT, entry.VALUE_REF_TEXT];
  const isWhole = (word: string) =>
    word.length > 1 && fields.some((field) => field.endsWith(word) || field.includes(`${word} `));
  return {
    allFrom: 1 + words.findLastIndex((word) => !fields.some((field) => field.includes(word))),
    numWhole: isTitled(entry) ? words.filter(isWhole).length : 0,
  };
}

/** Rewards names that begin with the query, or with what is left of it below ancestors that say its first words. */
function placeCosts(
  entry: ZibSearchInfo,
  words: readonly string[],
  numAbove: number,
  hasAllWords: boolean,
  { allFrom, numWhole }: OwnWords,
): PlaceCosts {
  const costs = { hasPrefixBonus: 0, exactKeyMatchBonus: 0, exactWordMatchBonus: 0, hierarchicalBonus: 0 };
  const isName = isTitled(entry);
  const compareName = (wanted: string) => {
    costs.hasPrefixBonus = entry.RAW_KEY_TEXT.startsWith(wanted) ? -100_000 : 0;
    costs.exactKeyMatchBonus = entry.RAW_KEY_TEXT === wanted ? -50_000 : 0;
  };
  if (isName && words.length > 0 && hasAllWords) {
    costs.exactWordMatchBonus = -500 * numWhole;
    compareName(words.join(""));
  }
  if (numAbove === words.length || numAbove < allFrom) return costs;
  costs.hierarchicalBonus = (isName ? -6500 : -1000) * numAbove;
  if (isName) compareName(words.slice(numAbove).join(""));
  return costs;
}

/** How many of the first words the ancestors say, in this order. */
function countWordsAbove(entry: ZibSearchInfo, words: readonly string[]): number {
  let [own, reference] = [-1, -1];
  for (const [count, word] of words.entries()) {
    const nextOwn = entry.ancestor_not_ref_text.indexOf(word, own + 1);
    const nextReference = nextOwn < 0 ? entry.ancestor_ref_text.indexOf(word, reference + 1) : -1;
    if (nextOwn >= 0) own = nextOwn;
    else if (nextReference >= 0) reference = nextReference;
    else return count;
  }
  return words.length;
}

/** n words in a row that the key has in a row count (n - 1)³; of runs that overlap, the best choice. */
function wordOrderScore(words: readonly string[], key: string): number {
  const best = new Array<number>(words.length + 1).fill(0);
  for (let word = words.length - 2; word >= 0; word--) {
    best[word] = best[word + 1];
    for (let place = key.indexOf(words[word]); place >= 0; place = key.indexOf(words[word], place + 1)) {
      const further = countFollowing(words, word, key, place);
      if (further > 0) best[word] = Math.max(best[word], further ** 3 + best[word + further + 1]);
    }
  }
  return best[0];
}

/** How many words follow the one at `place` in the key as they do in the query. */
function countFollowing(words: readonly string[], first: number, key: string, place: number): number {
  let next = first + 1;
  for (let end = key.indexOf(" ", place + 1); end >= 0; end = key.indexOf(" ", end + 1)) {
    if (next === words.length || !key.startsWith(words[next], end)) break;
    next++;
  }
  return next - first - 1;
}

/** Up to 10, reached after four days. */
function timePenalty(age: number): number {
  return age > 0 ? Math.min(Math.sqrt(age / 60_000) / 8, 10) : 0;
}

export type SearchCostBreakdown = ReturnType<typeof rankSearchMatch>["costBreakdown"];

export function makeRankedQuery(
  text: string,
  phrases: readonly string[],
  options: Partial<Omit<RankedQuery, "words" | "phrases" | "text">> = {},
): RankedQuery {
  const normalized = normalizeSearchQuery(text);
  return {
    words: splitSearchWords(normalized).map((word) => ` ${word}`),
    phrases: phrases.map(normalizeSearchQuery).filter(Boolean),
    text: normalizeSearchQuery([text, ...phrases].join(" ")),
    ancestorTextStartIndexNotReference: 0,
    ancestorTextStartIndexReference: 0,
    exactTextReferenceMode: false,
    now: Date.now(),
    ...options,
  };
}
