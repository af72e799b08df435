/**
 * A mail that looks the same without its style sheets: the page's policy goes for frames too, and leaves only styles of single elements in
 * force. Rules for small or dark screens don't count.
 */
export function withInlinedStyles(html: string): string {
  const mail = new DOMParser().parseFromString(html, "text/html");
  const rules = [...mail.querySelectorAll("style")].flatMap((style) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(style.textContent);
    style.remove();
    return [...sheet.cssRules].flatMap((rule) => (rule instanceof CSSStyleRule ? partsOf(rule) : []));
  });
  // Each goes before those that count more, and all before what the element says itself.
  for (const { selector, css } of rules.sort((a, b) => a.weight - b.weight).reverse()) {
    for (const element of mail.querySelectorAll(selector)) {
      element.setAttribute("style", `${css} ${element.getAttribute("style") ?? ""}`);
    }
  }
  return `<!doctype html>${mail.documentElement.outerHTML}`;
}

function partsOf({ selectorText, style: { cssText: css } }: CSSStyleRule) {
  return selectorText.split(/,(?![^([]*[)\]])/).map((selector) => {
    const count = (part: RegExp) => selector.match(part)?.length ?? 0;
    return { selector, css, weight: 1e4 * count(/#/g) + 100 * count(/[.:[]/g) + count(/(^|[\s>+~])[a-z]/gi) };
  });
}
