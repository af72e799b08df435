import { toDataUrl } from "#client/runtime/values/data_url.ts";

/**
 * The same SVG with the fonts that its words need, and the rules for formulas: those of the page reach no picture. Only the parts
 * of a font that are in use stand in it.
 */
export async function withStyles(svg: string): Promise<string> {
  // Fonts load when something is shown in them. What lies out of view has not been yet.
  const shown = document.createElement("div");
  shown.style.cssText = "position:fixed;visibility:hidden;pointer-events:none";
  shown.innerHTML = svg;
  document.body.append(shown);
  shown.getBoundingClientRect();
  await document.fonts.ready;
  const hasFormulas = shown.querySelector(".katex") !== null;
  shown.remove();
  const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules]);
  const fonts = await Promise.all(
    rules.filter((rule) => rule instanceof CSSFontFaceRule && isInUse(rule)).map(embedded),
  );
  const formulaRules = rules.filter((rule) => rule instanceof CSSStyleRule && rule.selectorText.includes(".katex"));
  const styles = [...fonts, ...(hasFormulas ? formulaRules.map(({ cssText }) => cssText) : [])];
  return svg.replace(">", () => `><style><![CDATA[${styles.join("")}]]></style>`);
}

async function embedded(rule: CSSRule): Promise<string> {
  const { style, parentStyleSheet } = rule as CSSFontFaceRule;
  const [, url] = /url\("?([^")]+)"?\)/.exec(style.getPropertyValue("src")) ?? [];
  if (!url) return "";
  const font = await fetch(new URL(url, parentStyleSheet?.href ?? document.baseURI));
  const descriptors = descriptorNames
    .filter((name) => style.getPropertyValue(name))
    .map((name) => `${name}:${style.getPropertyValue(name)}`)
    .join(";");
  return `@font-face{${descriptors};src:url(${await toDataUrl(await font.blob())})}`;
}

const descriptorNames = ["font-family", "font-weight", "font-style", "unicode-range"] as const;

function isInUse({ style }: CSSFontFaceRule): boolean {
  const family = plain(style.getPropertyValue("font-family"));
  if (!/inter|katex/.test(family)) return false;
  const wanted = [
    family,
    style.getPropertyValue("font-weight") || "normal",
    style.getPropertyValue("font-style") || "normal",
    plain(style.getPropertyValue("unicode-range") || "U+0-10FFFF"),
  ];
  return [...document.fonts].some(
    (font) =>
      font.status === "loaded" &&
      `${[plain(font.family), font.weight, font.style, plain(font.unicodeRange)]}` === `${wanted}`,
  );
}

const plain = (text: string) => text.replace(/["'\s]/g, "").toLowerCase();
