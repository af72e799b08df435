/** The words by which one text is found in another that says the same in its own way. Without their endings. */

const WORD = /[\p{L}\p{M}\p{N}]+/gu;
const WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const HANGUL = /\p{sc=Hangul}/u;
/** Short ones stand in every sentence, but for numbers and abbreviations. Without blanks that is so of particles alone. */
function isTelling(word: string): boolean {
  if (WITHOUT_BLANKS.test(word)) return !/^(?:\p{sc=Hiragana}{1,2}|[的是在了和与為为有也而及])$/u.test(word);
  return word.length > (HANGUL.test(word) ? 1 : 3) || /^\d+$|.\p{Lu}/u.test(word);
}
const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/** Where others are looked for. */
export const allWordsOf = (text: string): ReadonlySet<string> => new Set(listWords(text).map(comparable));

/** What to look for: the words that say something. */
export function wordsOf(text: string): ReadonlySet<string> {
  const all = listWords(text);
  const telling = all.filter(isTelling);
  return new Set((telling.length > 0 ? telling : all).map(comparable));
}

const listWords = (text: string): string[] =>
  (text.match(WORD) ?? []).flatMap((run) =>
    WITHOUT_BLANKS.test(run) ? [...segmenter.segment(run)].map(({ segment }) => segment) : run,
  );

/** Many languages change the end of a word with its place in the sentence, as in "rybosomy" and "rybosomach". */
const comparable = (word: string) =>
  Array.from(word.toLowerCase().replace(/(?<=...)s$/, ""))
    .slice(0, HANGUL.test(word) ? 2 : 6)
    .join("");
