import { formulaOf } from "#client/editor/clipboard/html/html_parts.ts";

/** Of the libraries that typeset formulas in pages, and of what they have made of one already. */
const drawnFormulas = "mjx-container, .MathJax, .MathJax_Preview, .MathJax_Display, .katex-display, .katex, math";
const holders = `${drawnFormulas}, .mwe-math-element, [data-math], script[type^="math/tex"]`;
const notText = "pre, code, script, style, textarea, inline_math, block_math";
const signs = /\\\((.+?)\\\)|\\\[(.+?)\\\]|\$\$(.+?)\$\$/gs;

/** One without a source stays as it is drawn. */
function hasSourceBehind(drawn: Element): boolean {
  let next = drawn.nextElementSibling;
  while (next?.matches(drawnFormulas)) next = next.nextElementSibling;
  return !!next?.matches('script[type^="math/tex"]');
}

/** Pages have their formulas drawn by scripts, which don't run here. Puts the sources into the elements that articles have for them. */
export function markFormulas(page: Document): void {
  const elementFor = (source: string, isBlock: boolean) => {
    const element = page.createElement(isBlock ? "block_math" : "inline_math");
    element.textContent = source;
    return element;
  };
  const hasLibrary = [...page.scripts].some((script) => /mathjax|katex/i.test(script.src + script.text));
  for (const holder of page.querySelectorAll<HTMLElement>(holders)) {
    if (!page.contains(holder)) continue;
    const math = holder.querySelector("math");
    const formula =
      formulaOf(holder, holder.nodeName.toUpperCase()) ?? (math ? formulaOf(math as never, "MATH") : undefined);
    if (formula) holder.replaceWith(elementFor(formula.text, !!formula.block));
    else if (hasSourceBehind(holder)) holder.remove();
  }
  const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.data.search(signs) >= 0 && !text.parentElement?.closest(notText)) found.push(text);
  }
  for (const text of found) {
    const parts: (string | Element)[] = [];
    let end = 0;
    for (const { 0: whole, 1: inline, 2: block, 3: dollars, index } of text.data.matchAll(signs)) {
      const source = inline ?? block ?? dollars!;
      // Brackets of a program may be protected in the same way.
      if (!hasLibrary && !/\\[a-z]|[\^_=]/i.test(source)) continue;
      parts.push(text.data.slice(end, index), elementFor(source.trim(), inline === undefined));
      end = index + whole.length;
    }
    if (end > 0) text.replaceWith(...parts, text.data.slice(end));
  }
}
