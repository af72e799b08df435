import { diffArrays } from "diff";
import { editDistance } from "#client/runtime/values/edit_distance.ts";
import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";
import { hasOtherPrefix, isSameAnswer } from "#client/runtime/values/same_answer.ts";
import type { Fuzziness } from "../../queue_settings.ts";

/** How a typed answer compares. With "typos" it still counts as remembered. */
export type Verdict = "match" | "match-typos" | "mismatch";

export function compareAnswers(typed: string, correct: string, fuzziness: Fuzziness): Verdict {
  // An accent may be a sign of its own.
  if (typed.trim().normalize() === correct.trim().normalize()) return "match";
  if (fuzziness !== "fuzzy_match") return "mismatch";
  if (isSameAnswer(correct, typed)) return differsInDetail(typed, correct) ? "match-typos" : "match";
  const [spelt, wanted] = [withoutSlips(typed, correct), correct].map(withoutAccents);
  return isSameAnswer(wanted!, spelt!) ? "match-typos" : "mismatch";
}

/** Something small that a card may be about: "a mangé" isn't "mangé". It counts as known, but shows. */
function differsInDetail(typed: string, correct: string): boolean {
  const [word, wanted] = [typed, correct].map((text) => smallFirstWord.exec(text)?.[1]?.toLowerCase());
  return word !== wanted || differsInCapitals(typed, correct) || hasOtherVowelSigns(typed, correct);
}

const smallFirstWord = /^[\s\p{P}]*(an?|to)\s+(?=\p{L}{2})/iu;

/**
 * Among short symbols, "Dm7" isn't "DM7". Who types only small letters means any, and the first capital says something only in "bxc3" and
 * the like.
 */
function differsInCapitals(typed: string, correct: string): boolean {
  if (hasOtherPrefix(correct, typed)) return true;
  const [given, wanted] = [typed, correct].map((text) => text.normalize("NFKC"));
  if (!/\p{Lu}/u.test(given!) || longerWord.test(wanted!)) return false;
  const [letters, wantedLetters] = [given!, wanted!].map((text) => text.replace(/\P{L}+/gu, ""));
  const start = /^\p{L}+\d/u.test(wanted!) ? 0 : 1;
  return (
    letters!.toLowerCase() === wantedLetters!.toLowerCase() && letters!.slice(start) !== wantedLetters!.slice(start)
  );
}

/** Roman numerals are none. */
const longerWord = /(?<!\p{L})(?![ivx]+(?!\p{L}))\p{L}{3}(?!\d)/iu;

/** Vowel signs may be left out, but others make another word. */
function hasOtherVowelSigns(typed: string, correct: string): boolean {
  const [signs, wanted] = [typed, correct].map(signsOfLetters);
  return signs!.some((own, i) => !!wanted![i]?.length && own.some((sign) => !wanted![i]!.includes(sign)));
}

/** Without those that only help to read aloud. */
const signsOfLetters = (text: string): string[][] =>
  (
    text
      .normalize("NFD")
      .replace(/[\u0591-\u05af\u05bd\u0640\u06d6-\u06ed]/g, "")
      .match(/\p{L}\p{M}*/gu) ?? []
  ).map((letter) => [...letter].slice(1));

/** Each misspelt word gives way to that of the card at the same place. */
function withoutSlips(typed: string, correct: string): string {
  const words = correct.match(wholeWords) ?? [];
  const plain = (word: string) => removeDiacritics(word.toLowerCase());
  let place = 0;
  return typed.replace(wholeWords, (word) => {
    const wanted = words[place++];
    return wanted && isSlip(plain(word), plain(wanted)) ? wanted : word;
  });
}

const wholeWords = /[\p{L}\p{M}]+/gu;

/** Of Latin and Greek letters: in other scripts they make other letters, or only help to read. */
const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/(?<=[\p{Script=Latin}α-ω])[\u0300-\u036f]+/giu, "");

/**
 * Two neighbours have changed places, or letters are missing or too many. Another letter makes another word: "abduction" is not
 * "adduction". In scripts without capitals a letter more can mean something else, too, or be a word.
 */
function isSlip(typed: string, word: string): boolean {
  if (word.length < 5 || typed[0] !== word[0] || !/^\p{Ll}+$/u.test(typed + word)) return false;
  if (typed.length === word.length) {
    const at = [...word].findIndex((letter, i) => letter !== typed[i]);
    return typed === word.slice(0, at) + word[at + 1] + word[at] + word.slice(at + 2);
  }
  const difference = Math.abs(typed.length - word.length);
  return difference <= Math.max(1, Math.floor(word.length / 8)) && editDistance(typed, word, difference) === difference;
}

export interface DiffPart {
  text: string;
  /** Typed but wrong, or missing. Nothing for what is right. */
  kind?: "extra" | "missing";
}

/** From the typed answer to the correct one, for reading: letters that agree by chance don't break up what differs. */
export function diffAnswers(typed: string, correct: string): DiffPart[] {
  const [from, to] = [charactersOf(typed), charactersOf(correct)];
  const areCapitalsWrong = differsInCapitals(typed, correct);
  const asCompared = (sign: string) => (areCapitalsWrong ? sign : sign.toLowerCase());
  const comparator = (one: string, other: string) => asCompared(one) === asCompared(other);
  const parts = diffArrays(from, to, { comparator }).map(({ added, removed, value }): DiffPart => {
    const text = value.join("");
    return added || removed ? { text, kind: added ? "missing" : "extra" } : { text };
  });
  const isRelated = parts.some(
    ({ kind, text }) => !kind && (text.length >= SHORTEST_AGREEMENT || text.length * 2 >= to.length),
  );
  if (isRelated) return readable(parts);
  const whole: DiffPart[] = [
    { text: from.join(""), kind: "extra" },
    { text: to.join(""), kind: "missing" },
  ];
  return whole.filter(({ text }) => text !== "");
}

/** Each with the accents above and below it. */
const charactersOf = (text: string): string[] =>
  text
    .trim()
    .normalize()
    .replace(/\s+/g, " ")
    .match(/.\p{M}*/gsu) ?? [];

const SHORTEST_AGREEMENT = 3;

/** Joins differences that only a letter or two stand between. */
function readable(parts: readonly DiffPart[]): DiffPart[] {
  const joined: DiffPart[] = [];
  let extra = "";
  let missing = "";
  const close = () => {
    if (extra) joined.push({ text: extra, kind: "extra" });
    if (missing) joined.push({ text: missing, kind: "missing" });
    extra = missing = "";
  };
  parts.forEach((part, i) => {
    const isBetween = !part.kind && i > 0 && i < parts.length - 1;
    if (part.kind === "extra") extra += part.text;
    else if (part.kind === "missing") missing += part.text;
    else if (isBetween && part.text.length < SHORTEST_AGREEMENT) {
      extra += part.text;
      missing += part.text;
    } else {
      close();
      joined.push(part);
    }
  });
  close();
  return joined;
}
