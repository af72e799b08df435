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

export function storeRange(root: Element, range: Range): StoredRange | undefined {
  const start = pathOf(root, range.startContainer);
  const end = pathOf(root, range.endContainer);
  if (start === undefined || end === undefined) return undefined;
  const offsetIn = (node: Node, offset: number) => (drawnAround(root, node) ? 0 : offset);
  return {
    startXPath: start,
    startOffset: offsetIn(range.startContainer, range.startOffset),
    endXPath: end,
    endOffset: offsetIn(range.endContainer, range.endOffset),
  };
}

/** Nothing when the article has no such place any more. */
export function findRange(root: Element, stored: StoredRange): Range | undefined {
  const start = nodeAt(root, stored.startXPath);
  const end = nodeAt(root, stored.endXPath);
  if (!start || !end) return undefined;
  const range = document.createRange();
  try {
    range.setStart(start, stored.startOffset);
    if (isDrawn(end)) range.setEndAfter(end);
    else range.setEnd(end, stored.endOffset);
    return range;
  } catch {
    return undefined;
  }
}

/** The place of each node among its siblings, from the root down. */
function pathOf(root: Element, node: Node): string | undefined {
  const steps: number[] = [];
  let current: Node | null = drawnAround(root, node) ?? node;
  while (current && current !== root) {
    steps.unshift([...current.parentNode!.childNodes].indexOf(current as ChildNode));
    current = current.parentNode;
  }
  return current ? `/${steps.map((step) => `node()[${step + 1}]`).join("/")}` : undefined;
}

function nodeAt(root: Element, path: string): Node | undefined {
  let node: Node | undefined = root;
  for (const [, step] of path.matchAll(/\[(\d+)\]/g)) node = node?.childNodes[Number(step) - 1];
  return node;
}

const isDrawn = (node: Node): boolean => node instanceof Element && node.hasAttribute(DRAWN);

function drawnAround(root: Element, node: Node): Element | undefined {
  const element = node instanceof Element ? node : node.parentElement;
  const drawn = element?.closest(`[${DRAWN}]`);
  return drawn && root.contains(drawn) ? drawn : undefined;
}
