/*
 * Turns stored HTML into a fragment that can be put on a page. Formula sources are escaped before
 * the cleaning, so that it doesn't take them for elements, and are drawn only at the end. In
 * between, ids get a prefix, links to other places open a new tab, and images stored locally get
 * their real address.
 */
import { addressOfFile, LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { bringImageFile } from "#client/model/files/stored_images.ts";
import { cleanArticle } from "#client/ui/clean_html.ts";
import { loadTypesetter } from "#client/ui/formulas/typesetting.ts";
import { showListNumbers } from "./list_numbers.ts";
import { DRAWN } from "./text_ranges.ts";

/**
 * Gives each rendering its own ids, so that one article can be shown twice at once. In the third,
 * "note" becomes "zq-html-3-note", and links to "#note" follow.
 */
let lastArticle = 0;

/** The stored article as it is shown. It is cleaned again: files also come from backups and other devices. */
export async function renderArticle(html: string, knowledgeBaseId: string): Promise<DocumentFragment> {
  const article = await cleanArticle(withFormulasAsText(html));
  const prefix = `zq-html-${++lastArticle}-`;
  for (const element of article.querySelectorAll("[id]")) element.id = prefix + element.id;
  for (const link of article.querySelectorAll("a[href]")) {
    const href = link.getAttribute("href")!;
    if (href.startsWith("#")) link.setAttribute("href", `#${prefix}${href.slice(1)}`);
    else Object.assign(link, { target: "_blank", rel: "noopener noreferrer" });
  }
  showListNumbers(article);
  for (const image of article.querySelectorAll("img")) {
    const source = image.getAttribute("src")!;
    if (!source.startsWith(LOCAL_FILE_PLACEHOLDER)) continue;
    // Listens before the address is set, and only once, so a second failure doesn't ask for the
    // file again. `source` still holds the placeholder address.
    image.addEventListener("error", () => void bringImageFile(image, source, knowledgeBaseId), { once: true });
    image.src = addressOfFile(source, knowledgeBaseId);
  }
  for (const formula of article.querySelectorAll("inline_math, block_math")) {
    formula.replaceWith(await drawFormula(formula.textContent ?? "", formula.localName === "block_math"));
  }
  return article;
}

/** What stands in a formula is its source, also where it looks like an element. */
function withFormulasAsText(html: string): string {
  return html.replace(/<(inline_math|block_math)>([\s\S]*?)<\/\1>/gi, (_, name: string, source: string) => {
    // Sources may come escaped or not: "a < b" and "a &lt; b" both end up as "a &lt; b". The
    // ampersand is decoded last, or "&amp;lt;" would turn into "<" instead of "&lt;".
    const text = source
      .replace(/&lt;/g, "<")
      .replace(/&gt;/g, ">")
      .replace(/&quot;/g, '"')
      .replace(/&#39;/g, "'")
      .replace(/&amp;/g, "&");
    const escaped = text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;");
    return `<${name}>${escaped}</${name}>`;
  });
}

async function drawFormula(source: string, isBlock: boolean): Promise<Element> {
  const element = document.createElement(isBlock ? "div" : "span");
  // By this attribute, highlights treat the formula as one piece and read its source instead of
  // the drawn text.
  element.setAttribute(DRAWN, source);
  const drawn = (await loadTypesetter(source))(source, isBlock);
  // The typesetter makes neither links nor handlers, whatever the source says.
  if ("html" in drawn) element.innerHTML = drawn.html;
  else {
    element.textContent = source;
    element.style.color = "#cc0000";
    element.title = drawn.problem;
  }
  return element;
}
