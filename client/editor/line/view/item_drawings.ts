/*
 * Fills the host element of a void item. A drawing registered in `itemDrawings` goes before the
 * plain one for the same kind, and a kind that has neither only gets a class. The plain drawings
 * fill the host once and return undefined, so they hand back nothing that could update or remove
 * them.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import type { VoidItem } from "../items/items.ts";
import { type DrawItem, type ItemDrawing, type ItemDrawings, itemDrawings } from "../needs.ts";

export function drawVoidItem(host: HTMLElement, item: VoidItem): ItemDrawing | undefined {
  const draw = (itemDrawings()[item.i] ?? plainDrawings[item.i]) as DrawItem | undefined;
  if (draw) return draw(host, item);
  host.classList.add("item-stand-in");
  return undefined;
}

/** Enough to read a line by, for kinds whose own views are not loaded. */
const plainDrawings: ItemDrawings = {
  [RichTextElementKind.ZIB](host, reference) {
    host.classList.add("mark-inline-link");
    host.textContent = richTextToString([reference]);
    return undefined;
  },
  [RichTextElementKind.CARD_DELIMITER](host) {
    host.classList.add("card-delimiter");
    host.textContent = "→";
    return undefined;
  },
  [RichTextElementKind.IMAGE](host, { url, width, height, percent, title }) {
    const image = host.appendChild(document.createElement("img"));
    image.src = url;
    image.alt = title ?? "";
    image.draggable = false;
    // A missing or zero size sets no attribute, so the image keeps its natural one.
    if (width) image.width = width;
    if (height) image.height = height;
    // The style wins over the width attribute: with width 400 and percent 50, the image takes half
    // of its container.
    if (percent) image.style.width = `${percent}%`;
    return undefined;
  },
  // Without the default, the dataset would store the word "undefined".
  [RichTextElementKind.URL](host, { url, title, description = "" }) {
    host.classList.add("mark-inline-link-url");
    Object.assign(host.dataset, { linkUrl: url, linkDescription: description });
    // An empty title also falls back to the address, which `??` would not do.
    host.textContent = title || url;
    return undefined;
  },
  [RichTextElementKind.LATEX](host, { text }) {
    host.classList.add("mark-inline-code");
    host.textContent = text;
    return undefined;
  },
};
