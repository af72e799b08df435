import { getInterfaceLocale } from "#client/runtime/translate.ts";

const languagesByScript: readonly [script: RegExp, language: string][] = [
  [/[\p{Script=Hiragana}\p{Script=Katakana}]/u, "ja"],
  [/\p{Script=Hangul}/u, "ko"],
  [/\p{Script=Han}/u, "zh"],
  [/[іїєґ]/iu, "uk"],
  [/\p{Script=Cyrillic}/u, "ru"],
  [/\p{Script=Greek}/u, "el"],
  [/\p{Script=Hebrew}/u, "he"],
  [/\p{Script=Arabic}/u, "ar"],
  [/\p{Script=Devanagari}/u, "hi"],
  [/\p{Script=Thai}/u, "th"],
];
const inLatinLetters = "en de es fr it pt nl sv da nb fi pl cs sk hr sl ro hu tr vi id ca".split(" ");

/**
 * The language of a sentence that somebody learns to say: a voice for another one would say it wrongly. Its letters tell, or
 * else what is written around it, the nearest text first: "How do you say in French …". Nothing when neither does.
 */
export function languageOfAnswer(answer: string, around: readonly (string | null | undefined)[]): string | undefined {
  const [, byLetters] = languagesByScript.find(([script]) => script.test(answer)) ?? [];
  if (byLetters) return byLetters;
  // One's own language is only named to tell it from the other.
  const own = new Intl.Locale(getInterfaceLocale()).language;
  const named = around.map((text) => languagesNamedIn(text ?? ""));
  const other = named.flat().find((language) => language !== own);
  return other ?? named.flat()[0];
}

function languagesNamedIn(text: string): string[] {
  const names = [...new Set([getInterfaceLocale(), "en"])].map(
    (each) => new Intl.DisplayNames(each, { type: "language" }),
  );
  const isNamed = (name: string) =>
    // "Polish", not "polish". In other languages the name may begin with a small letter, and has endings.
    [name, name[0]!.toUpperCase() + name.slice(1)].some((each) => new RegExp(`(?<!\\p{L})${each}`, "u").test(text));
  return inLatinLetters.filter((language) => names.some((of) => isNamed(of.of(language)!)));
}
