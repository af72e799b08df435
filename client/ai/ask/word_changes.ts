import { type ChangeObject, diffArrays } from "diff";
import { editDistance } from "#client/runtime/values/edit_distance.ts";

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });
const wordsOf = (text: string): string[] => Array.from(segmenter.segment(text), ({ segment }) => segment);

/** Word by word in every script. `diffWords` knows Latin words only, and cuts all others into letters. */
export const wordChanges = (before: string, after: string): ChangeObject<string>[] =>
  diffArrays(wordsOf(before), wordsOf(after)).map((change) => ({ ...change, value: change.value.join("") }));

/** Of the words alone, without blanks and signs. */
export const wordPlaces = (text: string): { from: number; to: number }[] =>
  Array.from(segmenter.segment(text)).flatMap(({ index, segment, isWordLike }) =>
    isWordLike ? { from: index, to: index + segment.length } : [],
  );

/** Whether some words stand in a text, and don't go on there within a word. Nothing stands in an empty text only. */
export function hasWords(text: string, words: string): boolean {
  if (!words) return !text;
  const segments = segmenter.segment(text);
  const isBetweenWords = (place: number) => (segments.containing(place)?.index ?? place) === place;
  for (let at = text.indexOf(words); at !== -1; at = text.indexOf(words, at + 1)) {
    if (isBetweenWords(at) && isBetweenWords(at + words.length)) return true;
  }
  return false;
}

/** How many letters were wrong in words that were corrected. Infinite for other words, and for another number. */
export function typosBetween(before: string, after: string): number {
  const digitsIn = (text: string) => text.replace(/\P{Nd}/gu, "");
  const most = before.length / 3;
  const typos =
    digitsIn(before) === digitsIn(after) ? editDistance(before.toLowerCase(), after.toLowerCase(), most) : most + 1;
  return typos <= most ? typos : Number.POSITIVE_INFINITY;
}

/** How much two texts have in common, from 0 to 1: the words that both have, of those of the longer one. */
export function likeness(one: string, other: string): number {
  const wordsIn = (text: string) =>
    Array.from(segmenter.segment(text.toLowerCase())).flatMap(({ segment, isWordLike }) => (isWordLike ? segment : []));
  const [words, rest] = [wordsIn(one), wordsIn(other)];
  const longest = Math.max(words.length, rest.length);
  const shared = words.filter((word) => {
    const at = rest.indexOf(word);
    if (at !== -1) rest.splice(at, 1);
    return at !== -1;
  });
  return shared.length / (longest || 1);
}
