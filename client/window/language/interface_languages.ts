/**
 * Holds the table of languages that the interface can be shown in, and answers questions about
 * them by their stored code. The helpers for the platform's code and the direction share one exact
 * search of the table and fall back where it finds nothing: to the code itself, and to
 * left-to-right. A browser's tag takes a path of its own, since it may carry a region and is
 * compared with the platform's codes too.
 */
export interface InterfaceLanguage {
  code: string;
  /** In the language itself. */
  name: string;
  isRightToLeft?: boolean;
  /** The code by which platform and date library know it, where that is another one. */
  platformCode?: string;
  /** The date library's words and forms. English is built in. */
  loadDateLocale?: () => Promise<unknown>;
}

/** The languages that the interface can speak. Their codes are stored. */
export const InterfaceLanguages: readonly InterfaceLanguage[] = [
  { code: "en", name: "English" },
  { code: "ar", name: "العربية", isRightToLeft: true, loadDateLocale: () => import("dayjs/locale/ar.js") },
  { code: "cs", name: "Čeština", loadDateLocale: () => import("dayjs/locale/cs.js") },
  { code: "da", name: "Dansk", loadDateLocale: () => import("dayjs/locale/da.js") },
  { code: "de", name: "Deutsch", loadDateLocale: () => import("dayjs/locale/de.js") },
  { code: "es", name: "Español", loadDateLocale: () => import("dayjs/locale/es.js") },
  { code: "fi", name: "Suomi", loadDateLocale: () => import("dayjs/locale/fi.js") },
  { code: "fr", name: "Français", loadDateLocale: () => import("dayjs/locale/fr.js") },
  { code: "gr", name: "Ελληνικά", platformCode: "el", loadDateLocale: () => import("dayjs/locale/el.js") },
  { code: "he", name: "עברית", isRightToLeft: true, loadDateLocale: () => import("dayjs/locale/he.js") },
  { code: "hi", name: "हिन्दी", loadDateLocale: () => import("dayjs/locale/hi.js") },
  { code: "id", name: "Bahasa Indonesia", loadDateLocale: () => import("dayjs/locale/id.js") },
  { code: "it", name: "Italiano", loadDateLocale: () => import("dayjs/locale/it.js") },
  { code: "ja", name: "日本語", loadDateLocale: () => import("dayjs/locale/ja.js") },
  { code: "ko", name: "한국어", loadDateLocale: () => import("dayjs/locale/ko.js") },
  { code: "nl", name: "Nederlands", loadDateLocale: () => import("dayjs/locale/nl.js") },
  { code: "no", name: "Norsk", platformCode: "nb", loadDateLocale: () => import("dayjs/locale/nb.js") },
  { code: "pl", name: "Polski", loadDateLocale: () => import("dayjs/locale/pl.js") },
  { code: "pt-br", name: "Português (Brasil)", loadDateLocale: () => import("dayjs/locale/pt-br.js") },
  { code: "ru", name: "Русский", loadDateLocale: () => import("dayjs/locale/ru.js") },
  { code: "sv", name: "Svenska", loadDateLocale: () => import("dayjs/locale/sv.js") },
  { code: "tr", name: "Türkçe", loadDateLocale: () => import("dayjs/locale/tr.js") },
  { code: "uk", name: "Українська", loadDateLocale: () => import("dayjs/locale/uk.js") },
  { code: "vi", name: "Tiếng Việt", loadDateLocale: () => import("dayjs/locale/vi.js") },
  { code: "zh", name: "简体中文", platformCode: "zh-cn", loadDateLocale: () => import("dayjs/locale/zh-cn.js") },
];

/**
 * Case counts: "pt-br" is found, "pt-BR" is not.
 */
export function findInterfaceLanguage(code: string): InterfaceLanguage | undefined {
  return InterfaceLanguages.find((language) => language.code === code);
}

export function platformLanguageCode(code: string): string {
  // "gr" becomes "el" and "no" becomes "nb". "de" has no other code and an unknown one has no
  // entry, so both come back unchanged.
  return findInterfaceLanguage(code)?.platformCode ?? code;
}

export function getLanguageDirection(code: string): "ltr" | "rtl" {
  return findInterfaceLanguage(code)?.isRightToLeft ? "rtl" : "ltr";
}

/** The one that people's browsers speak, by its tag, such as "pt-BR". Nothing where the interface doesn't know it. */
export function browserInterfaceLanguage(tag = navigator.language): InterfaceLanguage | undefined {
  // The codes in the table are in lower case, so "pt-BR" would match nothing as it stands.
  const whole = tag.toLowerCase();
  const [base] = whole.split("-");
  // Must not be called with undefined: that would equal the missing platformCode of English, the
  // first entry. Splitting a string gives at least one part, so the base is there.
  const find = (wanted?: string) =>
    InterfaceLanguages.find(({ code, platformCode }) => code === wanted || platformCode === wanted);
  // The whole tag goes first, or "pt-BR" would be cut to "pt", which no entry has. "de-AT" is only
  // found by its base "de".
  return find(whole) ?? find(base);
}
