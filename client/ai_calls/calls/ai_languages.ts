export interface AiLanguage {
  iso: string;
  /** In the language itself. */
  name: string;
}

const codes = [
  ...["ar", "bg", "bn", "ca", "cs", "da", "de", "el", "en", "es", "et", "fa", "fi", "fr", "he", "hi", "hr", "hu", "id"],
  ...["it", "ja", "ko", "lt", "lv", "ms", "nb", "nl", "pl", "pt", "ro", "ru", "sk", "sl", "sr", "sv", "ta", "th", "tr"],
  ...["uk", "ur", "vi", "zh"],
];

/** What AI can be told to write in, sorted by name. */
export const AiLanguages: readonly AiLanguage[] = codes
  .map((iso) => ({ iso, name: nameIn(iso) }))
  .sort((one, other) => one.name.localeCompare(other.name));

function nameIn(iso: string): string {
  const name = new Intl.DisplayNames([iso], { type: "language" }).of(iso) ?? iso;
  return name.charAt(0).toLocaleUpperCase(iso) + name.slice(1);
}
