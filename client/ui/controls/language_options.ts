import { getInterfaceLocale } from "#client/runtime/translate.ts";
import type { SelectOption } from "./select.tsx";

interface NamedLanguage {
  iso: string;
  name: string;
  /** Where another code than `iso` is stored. */
  value?: string;
}

/** To choose from: each language is named in itself, and found by its name in that of the interface, too. */
export function languageOptions(languages: readonly NamedLanguage[]): SelectOption<string>[] {
  const names = new Intl.DisplayNames([getInterfaceLocale()], { type: "language" });
  return languages.map(({ iso, name, value = iso }) => ({ value, label: name, keywords: names.of(iso) }));
}
