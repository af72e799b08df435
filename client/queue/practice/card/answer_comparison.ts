import { diffArrays } from "diff";
import { editDistance } from "#client/runtime/values/edit_distance.ts";
import { numberSigns } from "#client/runtime/values/number_signs.ts";
import { foldLetters, foldTypedSigns } from "#client/runtime/values/remove_diacritics.ts";
import type { Fuzziness } from "../../queue_settings.ts";

/** How a typed answer compares. With "typos" it still counts as remembered. */
export type Verdict = "match" | "match-typos" | "mismatch";

export function compareAnswers(typed: string, correct: string, fuzziness: Fuzziness): Verdict {
  if (typed.trim() === correct.trim()) return "match";
  if (fuzziness !== "fuzzy_match") return "mismatch";
  const [a, b] = [comparable(typed), comparable(correct)];
  if (a === "") return "mismatch";
  const [signs, wantedSigns] = [signsOfLogic(typed), signsOfLogic(correct)];
  if (signs && wantedSigns && signs !== wantedSigns) return "mismatch";
  // "5m/s" is "5 m/s", but "1 5" is not "15".
  const withoutBlanks = (each: string) => each.replace(/(?<!\p{N}) | (?!\p{N})/gu, "");
  if (withoutBlanks(a) === withoutBlanks(b)) return "match";
  const [words, wanted] = [a.split(" "), b.split(" ")];
  const isSame = (word: string, i: number) => words[i] === word || isSlip(words[i]!, word);
  return words.length === wanted.length && wanted.every(isSame) ? "match-typos" : "mismatch";
}

/** Each of them means something else. Few keyboards have them, so an answer may do without. */
const signsOfLogic = (text: string): string =>
  text
    .normalize()
    .replaceAll("&&", "∧")
    .replaceAll("||", "∨")
    .replace(/[^∀∃∄∈∉∋∌∧∨∩∪⊂⊃↑↓]/gu, "");

/** Letters of scripts in which a single one need not be a word. */
const spacedWord =
  /^(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}])[\p{L}\p{M}])+$/u;

/**
 * Two neighbours have changed places, or letters are missing or too many. Another letter makes another word: "abduction" is not
 * "adduction".
 */
function isSlip(typed: string, word: string): boolean {
  if (word.length < 5 || typed[0] !== word[0] || !spacedWord.test(typed + word)) return false;
  if (typed.length === word.length) {
    const at = [...word].findIndex((letter, i) => letter !== typed[i]);
    return typed === word.slice(0, at) + word[at + 1] + word[at] + word.slice(at + 2);
  }
  const difference = Math.abs(typed.length - word.length);
  return difference <= Math.max(1, Math.floor(word.length / 8)) && editDistance(typed, word, difference) === difference;
}

/** What a keyboard has for signs from books and web pages. */
const typedSigns: Record<string, string> = {
  ...{ μ: "u", π: "pi" },
  ...{ "−": "-", "—": "-", "×": "*", "÷": "/", "⁄": "/", "±": "+-", "♭": "b", "♯": "#" },
  ...{ "≤": "<=", "≥": ">=", "=\u0338": "<>", "!=": "<>" },
};

/** "20.000", which is twenty in some regions. */
const withThousands = /(?<![\p{N}.,])[1-9]\p{N}{0,2}(?:\.\p{N}{3})+(?![\p{N}.])/gu;

/** Keeps what makes a difference, and nothing that only some keyboards have. */
function comparable(text: string): string {
  const letters = text
    // "10³" is not "103", nor "1½" "11/2".
    .replace(/(?<=\p{Nd})(?=[²³¹\u2070-\u207fˣ])/gu, "^")
    .replace(/(?<=\p{Nd})(?=[¼-¾⅐-⅞])/gu, " ")
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[−—×÷⁄±♭♯≤≥]|=\u0338|!=|(?<!\p{Script=Greek})[μπ](?!\p{Script=Greek})/gu, (sign) => typedSigns[sign]!)
    // "A → B" loses its sign below.
    .replace(/[-=]+>/g, " ")
    // Accents, but "й" and "ў" are letters of their own.
    .replace(/(?!(?<=[иу])\u0306)[\u0300-\u036f]|[\u0653-\u0655]|\ufe0f/g, "");
  const words = foldTypedSigns(foldLetters(letters))
    .normalize()
    // "4 x 5" and "4·5" are products.
    .replace(/(?<=\p{N} ?)[x·⋅](?= ?\p{N})/gu, "*")
    // "m^2" is "m2", and "SO4^2-" "SO42-".
    .replace(/(?<!(?<![a-z\p{N}])\p{N}+)\^/gu, "")
    // "3x²" looked like a product, too, and "3x^2" didn't.
    .replace(/(?<=\p{N} ?)\*(?= ?\p{N})/gu, "x")
    .replace(/[^\p{L}\p{M}\p{N}+\-/*=<>%#√^.,\s]/gu, "")
    .replace(withThousands, (number) => (numberSigns().thousands === "." ? number.replaceAll(".", "") : number))
    .replace(/(?<=\p{N})[, ](?=\p{N}{3}(?!\p{N}))/gu, "")
    .replace(/(?<![\p{L}\p{M}\p{N}])\.(?=\p{N})/gu, "0.")
    .replace(/(?<!\p{N})[.,]|[.,](?!\p{N})/gu, "")
    .replace(/\s+/g, " ")
    .trim()
    .replace(hyphens, " ");
  // Part of a word, such as "-itis".
  return words.replace(/^-?(\p{L}{3,})-?$/u, "$1");
}

/** Between words, as in "T-cell" or "Paris - the capital". Between single letters and numbers it is a minus, and before "sin x". */
const hyphens = /(?<=[\p{L}\p{M}]{2})( ?)-\1(?=[\p{L}\p{N}])|(?<=[\p{L}\p{M}\p{N}])-(?=[\p{L}\p{M}]{2})/gu;

export interface DiffPart {
  text: string;
  /** Typed but wrong, or missing. Nothing for what is right. */
  kind?: "extra" | "missing";
}

/** From the typed answer to the correct one, for reading: letters that agree by chance don't break up what differs. */
export function diffAnswers(typed: string, correct: string): DiffPart[] {
  const [from, to] = [charactersOf(typed), charactersOf(correct)];
  const comparator = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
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

const charactersOf = (text: string): string[] => [...text.trim().normalize().replace(/\s+/g, " ")];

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
