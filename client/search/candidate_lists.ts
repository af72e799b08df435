import { LONGEST_INDEXED_BEGINNING } from "./search_tables.ts";

/**
 * What the index lists a row by besides its own words. Notes that are looked up by name have the first two. No text can
 * hold such a word: every mark is a word of its own.
 */
export const IS_TITLED = "!t";
export const beginsTitle = (word: string) => `^${word}`;
export const isAbove = (word: string) => `>${word}`;

/** More words only cost time: these narrow the choice enough, and the ranking looks at all. */
const MAX_WORDS = 4;

/**
 * The ways in which a row can answer the words, as queries of the full-text engine. The best row of the whole knowledge
 * base is among the first hundred of one of these lists, in the order of the index.
 */
export function candidateLists(allWords: readonly string[]): string[] {
  const words = chooseWords(allWords);
  const everywhere = anywhereButHereToo(words);
  return [
    // The first words name what stands above, the next one begins the title.
    ...words.map((word, depth) =>
      and(
        ...words.slice(0, depth).map((above) => beginning(isAbove(above))),
        beginning(beginsTitle(word)),
        ...words.slice(depth + 1).map(anywhere),
      ),
    ),
    ...(words.length === 1 ? [and(exactly(IS_TITLED), exactly(words[0]))] : []),
    and(exactly(IS_TITLED), everywhere),
    everywhere,
  ];
}

export function listsWithOneWordLess(allWords: readonly string[]): string[] {
  const words = chooseWords(allWords);
  return words.map((_, left) => anywhereButHereToo(words.toSpliced(left, 1)));
}

/** A row below a matching title is no hit when it says none of the words itself. */
function anywhereButHereToo(words: readonly string[]): string {
  return words.length === 1 ? here(words[0]) : and(...words.map(anywhere), or(...words.map(here)));
}

/** The longest ones, in their order. */
function chooseWords(words: readonly string[]): readonly string[] {
  if (words.length <= MAX_WORDS) return words;
  const longest = new Set(words.toSorted((one, other) => other.length - one.length).slice(0, MAX_WORDS));
  return words.filter((word) => longest.has(word));
}

const here = (word: string) => beginning(word);
const anywhere = (word: string) => or(beginning(word), beginning(isAbove(word)));
const exactly = (word: string) => `"${word.replaceAll('"', '""')}"`;
const beginning = (word: string) => `${exactly([...word].slice(0, LONGEST_INDEXED_BEGINNING).join(""))}*`;
const and = (...parts: string[]) => `(${parts.join(" AND ")})`;
const or = (...parts: string[]) => `(${parts.join(" OR ")})`;
