import { findMatches } from "#client/editor/line/find_matches.ts";

/** A passage of an article: the paths of its first and last text from the article's root, and letters within them. */
export interface StoredRange {
  startXPath: string;
  startOffset: number;
  endXPath: string;
  endOffset: number;
  /** What it says. Older ones don't have it. */
  text?: string;
  /** The letters beside it, without blanks, to tell it from other places that say the same. Older ones don't have them. */
  lettersBefore?: string;
  lettersAfter?: string;
}

const LETTERS_BESIDE = 60;

/** Elements that the reader itself has put in place of something, such as a drawn formula, count as one. It holds their source. */
export const DRAWN = "data-drawn";

/** Whole formulas only. */
export function widenToDrawn(root: Element, { startContainer, startOffset, endContainer, endOffset }: Range): Range {
  const range = document.createRange();
  const [first, last] = [drawnAround(root, startContainer), drawnAround(root, endContainer)];
  if (first) range.setStartBefore(first);
  else range.setStart(startContainer, startOffset);
  if (last) range.setEndAfter(last);
  else range.setEnd(endContainer, endOffset);
  return range;
}

/** What is drawn would say everything twice: it has a text for screen readers. */
export function textOfRange(range: Range): string {
  const content = range.cloneContents();
  for (const drawn of content.querySelectorAll(`[${DRAWN}]`)) drawn.replaceWith(drawn.getAttribute(DRAWN)!);
  for (const block of content.querySelectorAll("p, li, h1, h2, h3, h4, h5, h6, td, th, br")) block.after(" ");
  return (content.textContent ?? "").replace(/\s+/g, " ");
}

/** For a range whose ends lie in nothing that is drawn. */
export function storeRange(root: Element, range: Range): StoredRange {
  const { startContainer, startOffset, endContainer, endOffset } = range;
  const [startXPath, endXPath] = [pathOf(root, startContainer), pathOf(root, endContainer)];
  const [before, after] = [document.createRange(), document.createRange()];
  before.setStart(root, 0);
  before.setEnd(startContainer, startOffset);
  after.setStart(endContainer, endOffset);
  after.setEnd(root, root.childNodes.length);
  const lettersBefore = lettersOf(before.toString()).slice(-LETTERS_BESIDE);
  const lettersAfter = lettersOf(after.toString()).slice(0, LETTERS_BESIDE);
  return { startXPath, startOffset, endXPath, endOffset, text: textOfRange(range), lettersBefore, lettersAfter };
}

/** Nothing when the article does not say it any more. One that was read anew may say it elsewhere. */
export function findRange(root: Element, stored: StoredRange): Range | undefined {
  const range = rangeAt(root, stored);
  if (stored.text === undefined || (range && textOfRange(range) === stored.text)) return range;
  // What was a text of its own then may stand in an element now.
  const counted = rangeAt(root, stored, placeInTexts);
  if (counted && lettersOf(textOfRange(counted)) === lettersOf(stored.text)) return counted;
  const { text, lettersBefore, lettersAfter } = stored;
  // What the site has added may stand right beside it, but hardly on both sides.
  return (
    findText(root, text, { isOnly: true }) ??
    findText(root, text, { isOnly: true, lettersBefore }) ??
    findText(root, text, { isOnly: true, lettersAfter })
  );
}

/** In a text that was shown with its signs of Markdown once: nearest to where it stood in its paragraph, else the only place. */
export function findWithoutSigns(root: Element, stored: StoredRange): Range | undefined {
  const plain = (stored.text ?? "").replace(/[*_`~]+/g, "").trim();
  if (!plain) return undefined;
  const paragraph = nodeAt(root, stored.startXPath)?.parentElement;
  const before = (range: Range) => {
    const start = document.createRange();
    start.setStart(paragraph!, 0);
    start.setEnd(range.startContainer, range.startOffset);
    return start.toString().length;
  };
  // The signs before it have moved it to the front.
  const places = paragraph && root.contains(paragraph) ? findWords(paragraph, plain) : [];
  const place = places.findLast((range) => before(range) <= stored.startOffset) ?? places[0];
  return place ?? findText(root, plain, { isOnly: true });
}

/**
 * The first place with these letters, or with `isOnly` the one that has them, between those beside it. Blanks don't count: paragraphs
 * have none between them.
 */
export function findText(
  root: Element,
  text: string,
  { isOnly = false, lettersBefore = "", lettersAfter = "" } = {},
): Range | undefined {
  const letters = lettersOf(text);
  const nodes = textsIn(root);
  const all = nodes.map(({ data }) => lettersOf(data)).join("");
  const sought = lettersBefore + letters + lettersAfter;
  const found = all.indexOf(sought);
  if (letters === "" || found === -1 || (isOnly && all.includes(sought, found + 1))) return undefined;
  const start = found + lettersBefore.length;
  const [first, last] = [placeOfLetter(nodes, start), placeOfLetter(nodes, start + letters.length - 1)];
  const range = document.createRange();
  range.setStart(first.node, first.offset);
  range.setEnd(last.node, last.offset + 1);
  return range;
}

const lettersOf = (text: string) => text.replace(/\s/g, "");

function textsIn(root: Node): Text[] {
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  return nodes;
}

export const BLOCKS = "p, li, h1, h2, h3, h4, h5, h6, td, th, dt, dd, pre, blockquote, figcaption, summary, div";

/** All places with these words, whatever their case and accents, as far as each stands within one paragraph. Formulas are left out. */
export function findWords(root: Element, words: string): Range[] {
  const sought = words.trim().replace(/\s+/g, " ");
  const ranges: Range[] = [];
  let paragraph: Element | null = null;
  let text = "";
  let isBehindBlank = false;
  /** Without the blanks: the text has one wherever the page has some. */
  let pieces: { node: Text; offset: number; start: number }[] = [];
  const search = () => {
    const placeOf = (index: number) => {
      const { node, offset, start } = pieces.findLast((piece) => piece.start <= index)!;
      return [node, offset + index - start] as const;
    };
    for (const { from, to } of findMatches(text, sought)) {
      const range = document.createRange();
      range.setStart(...placeOf(from));
      const [node, offset] = placeOf(to - 1);
      range.setEnd(node, offset + 1);
      ranges.push(range);
    }
    text = "";
    pieces = [];
  };
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    if (drawnAround(root, node)) continue;
    const around = node.parentElement!.closest(BLOCKS);
    if (around !== paragraph) search();
    paragraph = around;
    for (const { 0: piece, index: offset } of node.data.matchAll(/\s+|\S+/g)) {
      const isBlank = piece.trim() === "";
      if (!isBlank) pieces.push({ node, offset, start: text.length });
      if (!isBlank) text += piece;
      else if (!isBehindBlank) text += " ";
      isBehindBlank = isBlank;
    }
  }
  search();
  return ranges;
}

function placeOfLetter(nodes: readonly Text[], index: number): { node: Text; offset: number } {
  let left = index;
  for (const node of nodes) {
    for (const { index: offset } of node.data.matchAll(/\S/g)) if (left-- === 0) return { node, offset };
  }
  throw new Error("The text has fewer letters");
}

type Place = readonly [node: Node, offset: number];

/** The place behind so many letters of what stands in the node. */
function placeInTexts(node: Node, letters: number): Place {
  if (node instanceof Text) return [node, letters];
  let left = letters;
  for (const text of textsIn(node)) {
    if (left <= text.length) return [text, left];
    left -= text.length;
  }
  return [node, node.childNodes.length];
}

function rangeAt(
  root: Element,
  stored: StoredRange,
  placeIn: typeof placeInTexts = (node, offset) => [node, offset],
): Range | undefined {
  const start = nodeAt(root, stored.startXPath);
  const end = nodeAt(root, stored.endXPath);
  if (!start || !end) return undefined;
  const range = document.createRange();
  try {
    range.setStart(...placeIn(start, stored.startOffset));
    range.setEnd(...placeIn(end, stored.endOffset));
    return range;
  } catch {
    return undefined;
  }
}

/** The place of each node among its siblings, from the root down. */
function pathOf(root: Element, node: Node): string {
  const steps: string[] = [];
  for (let current = node; current !== root; current = current.parentNode!) {
    steps.unshift(`node()[${[...current.parentNode!.childNodes].indexOf(current as ChildNode) + 1}]`);
  }
  return `/${steps.join("/")}`;
}

function nodeAt(root: Element, path: string): Node | undefined {
  let node: Node | undefined = root;
  for (const [, step] of path.matchAll(/\[(\d+)\]/g)) node = node?.childNodes[Number(step) - 1];
  return node;
}

function drawnAround(root: Element, node: Node): Element | undefined {
  const element = node instanceof Element ? node : node.parentElement;
  const drawn = element?.closest(`[${DRAWN}]`);
  return drawn && root.contains(drawn) ? drawn : undefined;
}
