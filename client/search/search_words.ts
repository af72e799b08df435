import { foldLetters, foldRareSigns } from "#client/runtime/values/remove_diacritics.ts";

/**
 * How texts are compared: notes, queries and index pass through the same functions here. A text that was prepared in
 * another way is found and then dropped, or never found.
 */

const LONGEST_TEXT = 10_000;

/** Written without blanks, so that each character can begin a word. The last three belong to Japanese syllables. */
const unspacedScripts = `${["Han", "Hiragana", "Katakana", "Thai", "Lao", "Khmer", "Myanmar"]
  .map((script) => `\\p{Script=${script}}`)
  .join("")}\\u3099\\u309a\\u30fc`;

const separators = new RegExp(`%7E|[\\s\\p{P}\\p{S}${unspacedScripts}]`, "gu");
const words = new RegExp(`%7E|[${unspacedScripts}]+|[\\p{P}\\p{S}]|[^\\s\\p{P}\\p{S}${unspacedScripts}]+`, "gu");
const unspacedRun = new RegExp(`^[${unspacedScripts}]`, "u");
/** Ends sentences and the like: people leave it out when they search. */
const looseMark = /^(?:%7E|(?![#&*@%])\p{P})$/u;

/** Without accents and invisible characters. Lower-case the text before: the stand-in for brackets holds a capital letter. */
function normalizeSearchText(text: string): string {
  const cut = text.slice(0, LONGEST_TEXT);
  if (isPlain(cut)) return cut;
  return foldRareSigns(foldLetters(cut.normalize("NFD")))
    .replace(/[\u0300-\u036f\ufe0f]|\p{Cf}/gu, "")
    .replace(/[~()]/g, "%7E ")
    .slice(0, LONGEST_TEXT);
}

/** Puts a blank before every word, so that " pho" is found where a word begins with "pho". */
export function spaceSearchTokens(text: string): string {
  const spaced = text.slice(0, LONGEST_TEXT).replace(separators, (match) => (match === " " ? match : ` ${match} `));
  return ` ${spaced.trim()}`;
}

/** The form in which all texts are compared. Empty for a text without words. */
export function normalizeSearchQuery(text: string): string {
  if (text === "") return "";
  const spaced = spaceSearchTokens(normalizeSearchText(text.trim().toLowerCase())).replace(/\s+/g, " ");
  return spaced === " " ? "" : spaced;
}

/** The words of a text in that form, marks included. */
export function splitSearchWords(normalized: string): string[] {
  return normalized.split(" ").filter(Boolean);
}

/**
 * The words under which the index lists a text. A stretch without blanks is listed by its overlapping pairs of characters
 * and its last one, so that every part of it can be found.
 */
export function indexWords(text: string): Set<string> {
  const found = new Set<string>();
  for (const [word] of normalizeSearchText(text.toLowerCase()).matchAll(words)) {
    if (!unspacedRun.test(word)) {
      found.add(word);
      continue;
    }
    const characters = [...word];
    for (const [index, character] of characters.entries()) found.add(character + (characters[index + 1] ?? ""));
  }
  return found;
}

/** The words by which the index is asked. Marks count only when there is nothing else. */
export function queryWords(text: string): string[] {
  const runs = [...normalizeSearchText(text.toLowerCase()).matchAll(words)].map(([word]) => word);
  const wanted = runs.some((word) => !looseMark.test(word)) ? runs.filter((word) => !looseMark.test(word)) : runs;
  return wanted.flatMap((word) => {
    if (!unspacedRun.test(word)) return word;
    const characters = [...word];
    return characters.length === 1
      ? word
      : characters.slice(1).map((character, index) => characters[index] + character);
  });
}

/** "cardCluster" as words: "Card Cluster". */
export function camelCaseToTitle(text: string): string {
  const words = text.replace(/[A-Z]/g, " $&");
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Most lines are: they take a third of the time. */
function isPlain(text: string): boolean {
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    if (code > 125 || code === 40 || code === 41) return false;
  }
  return true;
}
