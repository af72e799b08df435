import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";

/** Some servers say "de", others "German". Nothing for a language that nobody could choose. */
export function codeOfHeardLanguage(heard = ""): string | undefined {
  const wanted = heard.trim().toLowerCase();
  const english = new Intl.DisplayNames(["en"], { type: "language" });
  return AiLanguages.find(({ iso, name }) => {
    const englishName = english.of(iso)!;
    // "Norwegian Bokmål" is heard as "Norwegian".
    return [iso, name, englishName, englishName.split(" ")[0]!].some((each) => each.toLowerCase() === wanted);
  })?.iso;
}
