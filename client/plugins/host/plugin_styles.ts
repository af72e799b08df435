import { Tracker } from "#client/runtime/signals/tracker.ts";
import { type ContributionKinds, contributionPoints } from "./contributions.ts";
import { AppEvents } from "./plugin_protocol.ts";
import { type WidgetInstance, widgetInstances } from "./widget_instance.ts";

/** Keeps the styles that plugins have registered on the page. */
export function followPluginStyles(): void {
  const showAll = makeStylePlace();
  const showBlind = makeStylePlace((css) => namesAddress(css) || comparesWords(css));
  Tracker.autorun(() => {
    const mayReadNotes = ({ widgetInstance }: ContributionKinds["CSS"]) =>
      widgetInstance.pluginHost.userPluginInfo.userScopes.some(({ type }) => type === "All");
    const styles = contributionPoints.CSS.getAll();
    showAll(styles.filter(mayReadNotes).map(({ css }) => css));
    showBlind(styles.filter((style) => !mayReadNotes(style)).map(({ css }) => css));
    for (const instance of widgetInstances.values()) tellStyles(instance);
  }, "pluginStyles");
}

const sheetsOnPage = new Set<CSSStyleSheet>();
let timesAside = 0;

/** Each call puts styles on the page in place of those of the last one, without the rules that are refused. */
export function makeStylePlace(isRefused = namesAddress): (styles: readonly string[]) => void {
  let shown: CSSStyleSheet[] = [];
  return (styles) => {
    const next = styles.map((css) => {
      const sheet = new CSSStyleSheet({ disabled: timesAside > 0 });
      sheet.replaceSync(css);
      removeRules(sheet, isRefused);
      return sheet;
    });
    document.adoptedStyleSheets = [...document.adoptedStyleSheets.filter((sheet) => !shown.includes(sheet)), ...next];
    for (const sheet of shown) sheetsOnPage.delete(sheet);
    for (const sheet of next) sheetsOnPage.add(sheet);
    shown = next;
  };
}

/** While something is asked that counts: styles could lay the button that agrees over everything else. Answers what brings them back. */
export function putStylesAside(): () => void {
  const count = (by: number) => {
    timesAside += by;
    for (const sheet of sheetsOnPage) sheet.disabled = timesAside > 0;
  };
  count(1);
  return () => count(-1);
}

/** A widget that wants to look like the page around it puts them on itself. */
export function tellStyles(instance: WidgetInstance): void {
  if (instance.isIndexWidget) return;
  const cssBlocks = contributionPoints.CSS.getAll().map(({ css }) => css);
  instance.dispatchEvent({ eventId: AppEvents.setCustomCSS, data: { cssBlocks, cssUrls: [] } });
}

/** Also those within others, which stay. */
function removeRules(
  around: CSSStyleSheet | CSSGroupingRule | CSSStyleRule,
  isRefused: (css: string) => boolean,
): void {
  for (let index = around.cssRules.length - 1; index >= 0; index--) {
    const rule = around.cssRules[index]!;
    if (rule instanceof CSSGroupingRule || rule instanceof CSSStyleRule) removeRules(rule, isRefused);
    if (isRefused(rule.cssText)) around.deleteRule(index);
  }
}

/**
 * Styles can tell a server what stands in a field, by a picture that is loaded only when a letter matches. So a rule that names an
 * address is left out; pictures may stand in the text itself. Sheets made in this way load no others.
 */
export function namesAddress(css: string): boolean {
  const plain = withoutEscapes(css);
  // Sets of images take addresses as plain texts, which a variable can bring from elsewhere in the rule.
  return /url\(\s*(?!["']?(?:data:|#))/i.test(plain) || /(?:image-set|src)\(/i.test(plain);
}

/** None of them ever holds what people have written. */
const wordlessAttributes =
  /^(class|role|type|dir|data-test|aria-(selected|current|expanded|checked|pressed|disabled|hidden))$/i;

/**
 * Without an address, they still tell the plugin's own frame, which can be as wide as the letter that matches. A font can do the same, with
 * letters of different widths.
 */
export function comparesWords(css: string): boolean {
  const plain = withoutEscapes(css);
  const compared = Array.from(plain.matchAll(/\[([^[\]"'=]*)=/g), ([, name]) => name!.replace(/[~|^$*]$/, "").trim());
  return /@font-face|attr\(/i.test(plain) || compared.some((name) => !wordlessAttributes.test(name));
}

/** "\75rl(" is "url(" as well. */
const withoutEscapes = (css: string): string =>
  css
    .replace(/\\([0-9a-f]{1,6})\s?/gi, (_escape, code) =>
      String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)),
    )
    .replace(/\\(.)/g, "$1");
