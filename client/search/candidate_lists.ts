import { LONGEST_INDEXED_BEGINNING } from "./search_tables.ts";
import { indexWords } from "./search_words.ts";
import { shownText } from "./stored_rows.ts";

/**
 * What the index lists a row by besides its own words. Notes that are looked up by name have the first three. No text can
 * hold such a word: every mark is a word of its own.
 */
export const IS_TITLED = "!t";
export const beginsTitle = (word: string) => `^${word}`;
export const hasTitleWords = (count: number) => `=${count}`;
const isAbove = (word: string) => indexedBeginning(`>${word}`);

/** More of an ancestor's text would only repeat it below, in thousands of notes. */
const LONGEST_NAME_ABOVE = 200;

/** What everything below a note with this key is listed by. */
export function wordsHandedDown(key: string): string[] {
  return [...indexWords(shownText(key).slice(0, LONGEST_NAME_ABOVE))].map(isAbove);
}

/** More words only cost time: these narrow the choice enough, and the ranking looks at all. */
const MAX_WORDS = 4;

/**
 * The ways in which a row can answer the words, as queries of the full-text engine. The best row of the whole knowledge
 * base is among the first hundred of one of these lists, in the order of the index.
 */
export function candidateLists(allWords: readonly string[]): string[] {
  const words = chooseWords(allWords);
  const allHere = and(...words.map(here));
  const everywhere = anywhereButHereToo(words);
  return [
    ...words.flatMap((_, depth) => titlesBelow(words.slice(0, depth), words.slice(depth))),
    // Whole words count, and so do words in a row.
    ...(words.length === 1
      ? [and(exactly(IS_TITLED), exactly(words[0]))]
      : [and(exactly(IS_TITLED), allHere), allHere]),
    and(exactly(IS_TITLED), everywhere),
    everywhere,
  ];
}

/** Titles, of which those are meant that begin with `beginning`. */
export interface ListOfNames {
  list: string;
  beginning: string;
}

/**
 * The names that begin with the words, or with the last of them below notes that say the first. None for words that the
 * database compares otherwise than the ranking.
 */
export function listsOfNames(words: readonly string[]): ListOfNames[] {
  if (words.length > MAX_WORDS || !words.every((word) => /^[a-z0-9]+$/.test(word))) return [];
  return words.flatMap((_, depth) => {
    const [above, title] = [words.slice(0, depth), words.slice(depth)];
    const lists = titlesBelow(above, title);
    // A little better: the title says the first words too.
    if (depth > 0) lists.push(and(lists[0], ...above.map(here)));
    return lists.map((list) => ({ list, beginning: title.join(" ") }));
  });
}

/** Rows that say just these words: names, and any others. */
export function listsOfWholeTexts(words: readonly string[]): string[] {
  const chosen = chooseWords(words);
  return [titlesBelow([], words.slice(0, MAX_WORDS))[1]!, and(...chosen.map(exactly))];
}

/** None for one word, however often it was typed: the engine refuses a query without words. */
export function listsWithOneWordLess(allWords: readonly string[]): string[] {
  const words = chooseWords(allWords);
  if (words.length < 2) return [];
  return words.map((_, left) => anywhereButHereToo(words.toSpliced(left, 1)));
}

/** Narrows a list down to the rows that have these of their ancestors. */
export function withinList(list: string, handedDown: readonly string[]): string {
  return and(list, ...chooseWords(handedDown).map(exactly));
}

/** The first words name what stands above; the others begin the title, or are all of it. */
function titlesBelow(above: readonly string[], [first, ...others]: readonly string[]): string[] {
  const isBelow = above.filter(isTelling).map((word) => beginning(isAbove(word)));
  const title = [beginsTitle(first), ...others];
  return [
    and(...isBelow, ...title.slice(0, -1).map(exactly), beginning(title.at(-1)!)),
    and(...isBelow, ...title.map(exactly), exactly(hasTitleWords(new Set([first, ...others]).size))),
  ];
}

/** "The" and "of" stand above half of all rows: to go through these costs much and leaves out little. */
const isTelling = (word: string) => !/^[a-z]{1,3}$/.test(word);

/** A row below a matching title is no hit when it says none of the words itself. */
function anywhereButHereToo(words: readonly string[]): string {
  return words.length === 1 ? here(words[0]) : and(...words.map(anywhere), or(...words.map(here)));
}

/** The longest ones, in their order. */
function chooseWords(words: readonly string[]): readonly string[] {
  if (words.length <= MAX_WORDS) return words;
  const distinct = [...new Set(words)];
  const longest = new Set(distinct.toSorted((one, other) => other.length - one.length).slice(0, MAX_WORDS));
  return distinct.filter((word) => longest.has(word));
}

const here = (word: string) => beginning(word);
const anywhere = (word: string) => or(beginning(word), beginning(isAbove(word)));
const exactly = (word: string) => `"${word.replaceAll('"', '""')}"`;
const beginning = (word: string) => `${exactly(indexedBeginning(word))}*`;
const indexedBeginning = (word: string) =>
  word.length <= LONGEST_INDEXED_BEGINNING ? word : [...word].slice(0, LONGEST_INDEXED_BEGINNING).join("");
const and = (...parts: string[]) => `(${parts.join(" AND ")})`;
const or = (...parts: string[]) => `(${parts.join(" OR ")})`;
