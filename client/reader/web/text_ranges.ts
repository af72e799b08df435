/** A passage of an article: the paths of its first and last text from the article's root, and letters within them. */
export interface StoredRange {
  startXPath: string;
  startOffset: number;
  endXPath: string;
  endOffset: number;
}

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
export function storeRange(
  root: Element,
  { startContainer, startOffset, endContainer, endOffset }: Range,
): StoredRange {
  return { startXPath: pathOf(root, startContainer), startOffset, endXPath: pathOf(root, endContainer), endOffset };
}

/** Nothing when the article has no such place any more. */
export function findRange(root: Element, stored: StoredRange): Range | undefined {
  const start = nodeAt(root, stored.startXPath);
  const end = nodeAt(root, stored.endXPath);
  if (!start || !end) return undefined;
  const range = document.createRange();
  try {
    range.setStart(start, stored.startOffset);
    range.setEnd(end, stored.endOffset);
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
