import { Tracker } from "#client/runtime/signals/tracker.ts";
import { contributionPoints } from "./contributions.ts";
import { AppEvents } from "./plugin_protocol.ts";
import { type WidgetInstance, widgetInstances } from "./widget_instance.ts";

/** Keeps the styles that plugins have registered on the page. */
export function followPluginStyles(): void {
  const show = makeStylePlace();
  Tracker.autorun(() => {
    show(contributionPoints.CSS.getAll().map(({ css }) => css));
    for (const instance of widgetInstances.values()) tellStyles(instance);
  }, "pluginStyles");
}

/** Each call puts styles on the page in place of those of the last one. */
export function makeStylePlace(): (styles: readonly string[]) => void {
  let shown: CSSStyleSheet[] = [];
  return (styles) => {
    const next = styles.map(withoutAddresses);
    document.adoptedStyleSheets = [...document.adoptedStyleSheets.filter((sheet) => !shown.includes(sheet)), ...next];
    shown = next;
  };
}

/** A widget that wants to look like the page around it puts them on itself. */
export function tellStyles(instance: WidgetInstance): void {
  if (instance.isIndexWidget) return;
  const cssBlocks = contributionPoints.CSS.getAll().map(({ css }) => css);
  instance.dispatchEvent({ eventId: AppEvents.setCustomCSS, data: { cssBlocks, cssUrls: [] } });
}

/**
 * Styles can tell a server what stands in a field, by a picture that is loaded only when a letter matches. So a rule that names an
 * address is left out; pictures may stand in the text itself. Sheets made in this way load no others.
 */
function withoutAddresses(css: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  for (let index = sheet.cssRules.length - 1; index >= 0; index--) {
    if (namesAddress(sheet.cssRules[index]!.cssText)) sheet.deleteRule(index);
  }
  return sheet;
}

export function namesAddress(css: string): boolean {
  // "\75rl(" is "url(" as well.
  const plain = css
    .replace(/\\([0-9a-f]{1,6})\s?/gi, (_escape, code) =>
      String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)),
    )
    .replace(/\\(.)/g, "$1");
  // Sets of images take addresses as plain texts, which a variable can bring from elsewhere in the rule.
  return /url\(\s*(?!["']?(?:data:|#))/i.test(plain) || /(?:image-set|src)\(/i.test(plain);
}
