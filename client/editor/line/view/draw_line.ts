import { dequal } from "dequal";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "../items/conversion.ts";
import { isTextItem, type LinearItem, type TextItem, type VoidItem } from "../items/items.ts";
import type { ItemDrawing } from "../needs.ts";
import { drawVoidItem } from "./item_drawings.ts";
import "./line.css";
import { keepKnownItems, normalizeText } from "../items/normalize_text.ts";
import { drawTextMarks, isInlineCodeBoundary } from "./text_marks.ts";

/**
 * Shows a text in an element, and answers its items. An editor mounted on the same element takes over what stands there:
 * both use the functions below, so nothing moves.
 */
export function renderLine(line: HTMLElement, richText: RichText): readonly LinearItem[] {
  const drawn = itemsDrawnFrom(line, richText);
  if (drawn) return drawn;
  line.classList.add("linear-editor");
  // By its first letters a text runs from the left or from the right.
  line.dir = "auto";
  const { items } = normalizeText(richTextToLinearEditorText(richText));
  // What somebody points at or presses stays in its place when words beside it change.
  const shown = drawnLines.get(line)?.items;
  const kept = shown ? keepKnownItems(shown, items) : items;
  drawItems(line, kept, richText);
  return kept;
}

/** Takes down what items keep running. The element itself may go without ceremony when it holds text alone. */
export function eraseLine(line: HTMLElement): void {
  drawItems(line, []);
  drawnLines.delete(line);
}

interface DrawnLine {
  items: readonly LinearItem[];
  /** What the items were made from, once somebody has asked. */
  richText?: RichText;
}
const drawnLines = new WeakMap<HTMLElement, DrawnLine>();

/** The items that the element shows, if they are those of this text. */
function itemsDrawnFrom(line: HTMLElement, richText: RichText): readonly LinearItem[] | undefined {
  const drawn = drawnLines.get(line);
  if (!drawn) return undefined;
  drawn.richText ??= linearEditorTextToRichText(drawn.items);
  return drawn.richText === richText || dequal(drawn.richText, richText) ? drawn.items : undefined;
}

/** Brings the element's children in line with the items. Elements of unchanged items are not touched. */
export function drawItems(line: HTMLElement, items: readonly LinearItem[], richText?: RichText): void {
  drawnLines.set(line, { items, richText });
  const elementsById = new Map<string, HTMLElement>();
  for (const child of [...line.childNodes]) {
    const id = child instanceof HTMLElement ? child.dataset.linearEditorElementId : undefined;
    if (id && drawnItems.has(child)) elementsById.set(id, child as HTMLElement);
    else child.remove();
  }
  let next = line.firstChild;
  for (const [path, item] of items.entries()) {
    const found = elementsById.get(item.elementId);
    elementsById.delete(item.elementId);
    const element = found ?? createItemElement(item);
    drawItem(element, item, fillerFor(items, path));
    if (isTextItem(item) && item[RichTextMark.INLINE_CODE]) {
      const marksAt = (at: number) => (isTextItem(items[at]) ? items[at] : undefined);
      element.classList.toggle("goes-on-before", !isInlineCodeBoundary(item, marksAt(path - 1)));
      element.classList.toggle("goes-on-after", !isInlineCodeBoundary(item, marksAt(path + 1)));
    }
    if (element === next) next = next.nextSibling;
    else line.insertBefore(element, next);
  }
  for (const element of elementsById.values()) removeItemElement(element);
}

interface DrawnItem {
  item?: LinearItem;
  /** Stands in the element alone, to give the caret a place: "" in most. */
  filler: string;
  inside?: ItemDrawing;
}
const drawnItems = new WeakMap<Node, DrawnItem>();

/** The character that was drawn into this item's leaf beyond its text. */
export function fillerOf(itemElement: Node): string {
  return drawnItems.get(itemElement)?.filler ?? "";
}

/** The browser has typed this item's text into the element: only its classes may have to change. */
export function takeOverTypedItem(itemElement: Element, item: TextItem): void {
  drawnItems.get(itemElement)!.item = item;
  drawTextMarks(itemElement.firstChild as HTMLElement, item);
}

export function leafOf(itemElement: Element): HTMLElement | null {
  return itemElement.querySelector<HTMLElement>("[data-linear-editor-leaf]");
}

/** An empty text, and a line break at the very end, show no line to stand in without a character after them. */
function fillerFor(items: readonly LinearItem[], path: number): string {
  const item = items[path];
  if (!isTextItem(item)) return "";
  const isLast = path === items.length - 1;
  if (item.text !== "" && !(isLast && item.text.endsWith("\n"))) return "";
  // A line may break after the first, so a long word after it would leave an empty line above itself.
  return path === 0 && !isLast ? "\u2060" : "\u200B";
}

const emptyElements = new Map<string, HTMLElement>();

/** Copies of one finished element cost half of building each: hundreds appear in a frame of scrolling. */
function createItemElement(item: LinearItem): HTMLElement {
  let empty = emptyElements.get(item.i);
  if (!empty) emptyElements.set(item.i, (empty = createEmptyElement(item)));
  const element = empty.cloneNode(true) as HTMLElement;
  element.setAttribute("data-linear-editor-element-id", item.elementId);
  drawnItems.set(element, { filler: "" });
  return element;
}

function createEmptyElement(item: LinearItem): HTMLElement {
  const element = document.createElement("span");
  element.dataset.linearEditorText = "true";
  element.dataset.linearEditorItemType = item.i;
  const inner = element.appendChild(document.createElement("span"));
  inner.className = "linear-editor-item";
  if (isTextItem(item)) {
    inner.dataset.linearEditorEditableLeaf = "true";
    inner.dataset.linearEditorLeaf = "true";
  } else {
    element.contentEditable = "false";
  }
  return element;
}

function drawItem(element: HTMLElement, item: LinearItem, filler: string): void {
  const drawn = drawnItems.get(element)!;
  if (isTextItem(item)) drawTextItem(element, item, filler, drawn);
  else drawVoid(element, item, drawn);
  drawn.item = item;
  drawn.filler = filler;
}

function drawTextItem(element: HTMLElement, item: TextItem, filler: string, drawn: DrawnItem): void {
  const leaf = element.firstChild as HTMLElement;
  const text = item.text + filler;
  const node = leaf.firstChild;
  if (!(node instanceof Text) || node.nextSibling) leaf.textContent = text;
  else if (node.data !== text) node.data = text;
  if (drawn.item !== item) drawTextMarks(leaf, item);
}

function drawVoid(element: HTMLElement, item: VoidItem, drawn: DrawnItem): void {
  if (drawn.item === item || (drawn.item && dequal(drawn.item, item))) return;
  if (drawn.item && drawn.inside?.update) {
    drawn.inside.update(item);
    return;
  }
  drawn.inside?.remove?.();
  const host = element.firstChild as HTMLElement;
  host.replaceChildren();
  drawn.inside = drawVoidItem(host, item);
}

function removeItemElement(element: HTMLElement): void {
  drawnItems.get(element)?.inside?.remove?.();
  element.remove();
}
