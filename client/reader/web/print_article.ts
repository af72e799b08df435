/*
 * Prepares a stored web article for printing: title, address and text go under one new element,
 * which is handed over as a sheet. The text is rendered first, then highlights are sought in it
 * and wrapped in spans, and only then is the whole laid out for the page setup. The sheet is
 * answered once each image is decoded or has failed, and its `dispose` takes the element away.
 */
import type { DocumentSheet } from "#client/editor/printing/document_sheet.ts";
import type { PageSetup } from "#client/editor/printing/page_setup.ts";
import { printDocument } from "#client/editor/printing/print_document.tsx";
import { layOutForPrint } from "#client/editor/printing/print_element.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { renderArticle } from "./render_article.ts";
import { findRange } from "./text_ranges.ts";
import { indexWebHighlights } from "./web_highlights.ts";
import { addressOfWebSource, loadArticle } from "./web_source.ts";
import "./article.css";

/** With what is marked in it. */
export function printArticle(source: ZibObject): void {
  printDocument(source, (_, setup) => makeArticleSheet(source, setup));
}

async function makeArticleSheet(source: ZibObject, setup: PageSetup): Promise<DocumentSheet> {
  const [element, title, address, article] = ["div", "h1", "p", "article"].map((name) => document.createElement(name));
  title.className = "font-[650] text-2xl text-balance";
  title.textContent = source.getKeyAsString();
  address.className = "mt-1.5 mb-6 text-ui break-all zq-clr-content-tertiary";
  address.textContent = addressOfWebSource(source) ?? "";
  article.className = "article";
  article.append(await renderArticle(await loadArticle(source), source.owner));
  await showHighlights(source, article);
  element.append(title, address, article);
  layOutForPrint(element, setup);
  // One that cannot be shown leaves its place empty.
  await Promise.all([...article.querySelectorAll("img")].map((image) => image.decode().catch(() => {})));
  return { element, dispose: () => element.remove() };
}

/** As elements of the text, which go along where a page ends. */
async function showHighlights(source: ZibObject, article: HTMLElement): Promise<void> {
  const index = indexWebHighlights(source);
  const highlights = await index.getHighlightsAsync();
  index.dispose();
  // All ranges are found before the first span is made, as spans would change the paths that
  // highlights are stored by. A highlight that isn't found is left out.
  const ranges = highlights.flatMap((highlight) => {
    const range = findRange(article, highlight);
    return range ? [{ color: highlight.color, range }] : [];
  });
  // A word marked within a marked sentence keeps its own colour.
  ranges.sort((a, b) => String(a.range).length - String(b.range).length);
  for (const { color, range } of ranges) {
    for (const text of textsWithin(range)) {
      // The shortest range comes first, so a marked word already has its span when the sentence
      // around it is due, and only the rest of the sentence gets the sentence's colour.
      if (text.parentElement?.dataset.highlight !== undefined) continue;
      const mark = document.createElement("span");
      mark.dataset.highlight = color;
      // The span takes the text's place before the text moves into it. The other way round, the
      // span would have to replace something within itself, which throws.
      text.replaceWith(mark);
      mark.append(text);
    }
  }
}

/** Parted where the range begins and ends. */
function textsWithin(range: Range): Text[] {
  const { startContainer, startOffset, endContainer, endOffset } = range;
  // The end is split first, as splitting at the start would leave an end in the same text beyond
  // its node. For letters 4 to 7 of "one two three", the first split leaves "one two" and the
  // second answers "two", where the range then begins.
  if (endContainer instanceof Text) endContainer.splitText(endOffset);
  if (startContainer instanceof Text) range.setStart(startContainer.splitText(startOffset), 0);
  const walker = document.createTreeWalker(range.commonAncestorContainer, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  // Begins with the root itself, which `nextNode()` would pass over: for a range within one text,
  // the common ancestor is that text.
  for (let node: Node | null = walker.currentNode; node; node = walker.nextNode()) {
    if (node instanceof Text && range.intersectsNode(node)) texts.push(node);
  }
  return texts;
}
