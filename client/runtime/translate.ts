import { launchFacts } from "#libs/shared/launch_facts.ts";
import { translatedParts, weekChoice } from "./needs.ts";

type Value = string | number;
type Renderer<N> = (content: string) => N;

interface Catalogue {
  [englishText: string]: string;
}

const cataloguesByLanguage = new Map<string, Catalogue>();
let languageCode = "en";

/**
 * The text in the interface language. `{{name}}` stands for a value, `{{count, number}}` for a number as people write it.
 * Where a value is a function, it renders what stands between `<name>` and `</name>`, and the result is view content.
 * The tag tells translators where the text is used.
 */
export function translate(text: string, variables?: Record<string, Value>, tag?: string): string;
export function translate<N>(text: string, variables: Record<string, Value | Renderer<N>>, tag?: string): N;
export function translate(text: string, variables: Record<string, Value | Renderer<unknown>> = {}): unknown {
  const translated = cataloguesByLanguage.get(languageCode)?.[text] ?? text;
  const renderers = Object.entries(variables).filter((entry) => typeof entry[1] === "function");
  if (renderers.length === 0) return fillPlaceholders(translated, variables);

  const names = renderers.map(([name]) => name).join("|");
  // Splitting by a pattern with groups gives plain text, name, content, plain text, name, content and so on.
  const pieces = translated.split(new RegExp(`<(${names})>(.*?)</\\1>`, "gs"));
  const parts: unknown[] = [];
  for (let i = 0; i < pieces.length; i += 3) {
    const text = pieces[i];
    if (text) parts.push(fillPlaceholders(text, variables));
    const render = variables[pieces[i + 1]!] as Renderer<unknown> | undefined;
    if (render) parts.push(render(fillPlaceholders(pieces[i + 2]!, variables)));
  }
  return translatedParts().join(parts);
}

export function getInterfaceLanguageCode(): string {
  return languageCode;
}

export function setInterfaceLanguageCode(code: string): void {
  languageCode = code;
}

/** The translations of a language by their English texts. English itself needs none. */
export function installTranslations(code: string, catalogue: Catalogue): void {
  cataloguesByLanguage.set(code, catalogue);
}

/** A placeholder without a value stays, so that the mistake is seen. */
function fillPlaceholders(text: string, variables: Record<string, unknown>): string {
  if (!text.includes("{{")) return text;
  return text.replace(/\{\{\s*([^\s,}]+)\s*(,\s*number[^}]*)?\}\}/g, (placeholder, name: string, asNumber?: string) => {
    const value = variables[name];
    if (value === undefined || value === null) return placeholder;
    return asNumber ? formatNumber(Number(value)) : String(value);
  });
}

/** Interface codes that are no language codes of the platform. */
const platformCodes: Record<string, string> = { gr: "el" };

/** The interface language as `Intl` knows it, with dates and numbers as they are written where the user is. */
export function getInterfaceLocale(): string {
  const code = getInterfaceLanguageCode();
  const locale = platformCodes[code] ?? code;
  return launchFacts.region && !locale.includes("-") ? `${locale}-${launchFacts.region}` : locale;
}

/** Older platforms have a field for it, newer ones a method. */
interface LocaleWithWeek extends Intl.Locale {
  getWeekInfo?(): { firstDay: number };
  weekInfo?: { firstDay: number };
}

/** 0 is Sunday. Reactive. As long as nothing is chosen, the region counts. */
export function firstDayOfWeek(): number {
  const chosen = weekChoice().firstDay();
  if (chosen !== undefined) return chosen;
  const locale: LocaleWithWeek = new Intl.Locale(getInterfaceLocale());
  const week = locale.getWeekInfo?.() ?? locale.weekInfo;
  return locale.region && week ? week.firstDay % 7 : 1;
}

/** Making one takes longer than all else in a short text. */
let numberFormat: { languageCode: string; format: Intl.NumberFormat } | undefined;

function formatNumber(value: number): string {
  if (numberFormat?.languageCode !== languageCode) {
    const format = new Intl.NumberFormat(getInterfaceLocale());
    numberFormat = { languageCode, format };
  }
  return numberFormat.format.format(value);
}
