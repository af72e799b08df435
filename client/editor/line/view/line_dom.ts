import { isTextItem, type LinearItem, type LinearPoint } from "../items/items.ts";
import { fillerOf, leafOf } from "./draw_line.ts";

export interface DomPoint {
  node: Node;
  offset: number;
}

/** Where a point lies in the element that shows the items. Beside a void item, it is in the text next to it. */
export function pointToDom(line: HTMLElement, items: readonly LinearItem[], point: LinearPoint): DomPoint | undefined {
  const element = line.children[point.path];
  if (!element) return undefined;
  const leaf = leafOf(element);
  if (!leaf || !isTextItem(items[point.path])) {
    return point.offset > 0
      ? pointToDom(line, items, { path: point.path + 1, offset: 0 })
      : pointToDom(line, items, { path: point.path - 1, offset: Number.POSITIVE_INFINITY });
  }
  const filler = fillerIndex(element, leaf);
  const length = leaf.textContent.length - (filler < 0 ? 0 : 1);
  let offset = Math.min(point.offset, length);
  if (filler >= 0 && offset > filler) offset++;
  for (const node of leaf.childNodes) {
    const nodeLength = node.textContent!.length;
    if (offset <= nodeLength) return { node, offset };
    offset -= nodeLength;
  }
  return { node: leaf, offset: 0 };
}

/** The point at a place in the line's element; nothing when the place lies outside it. */
export function domToPoint(line: HTMLElement, { node, offset }: DomPoint): LinearPoint | undefined {
  if (!line.contains(node)) return undefined;
  if (node === line) {
    const path = Math.min(offset, line.children.length - 1);
    return { path, offset: offset > path ? Number.POSITIVE_INFINITY : 0 };
  }
  let element = node;
  while (element.parentNode !== line) element = element.parentNode!;
  const path = [...line.childNodes].indexOf(element as ChildNode);
  const leaf = element instanceof Element ? leafOf(element) : null;
  if (!leaf) return { path, offset: offset > 0 ? 1 : 0 };
  const before = node === leaf.firstChild ? offset : lengthBefore(leaf, node, offset);
  const filler = fillerIndex(element, leaf);
  return { path, offset: filler >= 0 && before > filler ? before - 1 : before };
}

/** The text that a leaf shows, without the character that only gives the caret a place. */
export function readLeaf(itemElement: Element, leaf: HTMLElement): string {
  const text = leaf.textContent;
  const filler = fillerIndex(itemElement, leaf);
  return filler < 0 ? text : text.slice(0, filler) + text.slice(filler + 1);
}

/**
 * Whether something other than typing changed the element: a text that stands in no item, an item without its marks, or
 * an element inside a leaf. What was typed into such a structure belongs to no item.
 */
export function isStructureCorrupted(line: HTMLElement, items: readonly LinearItem[]): boolean {
  if (line.childNodes.length !== items.length) return true;
  return items.some((item, path) => {
    const element = line.childNodes[path];
    if (!(element instanceof HTMLElement) || element.dataset.linearEditorElementId !== item.elementId) return true;
    return isTextItem(item) && !holdsItsLeafOnly(element);
  });
}

function holdsItsLeafOnly(element: HTMLElement): boolean {
  const leaf = leafOf(element);
  return (
    leaf !== null && leaf.childElementCount === 0 && element.childNodes.length === 1 && leaf.parentNode === element
  );
}

function fillerIndex(itemElement: Node, leaf: HTMLElement): number {
  const filler = fillerOf(itemElement);
  return filler === "" ? -1 : leaf.textContent.lastIndexOf(filler);
}

function lengthBefore(leaf: HTMLElement, node: Node, offset: number): number {
  const range = document.createRange();
  range.selectNodeContents(leaf);
  if (range.comparePoint(node, offset) < 0) return 0;
  if (range.comparePoint(node, offset) === 0) range.setEnd(node, offset);
  return range.toString().length;
}
