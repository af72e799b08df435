import type { PageWords } from "../../needs.ts";

/*
 * What stands on a page of a PDF, point by point. The file knows only pieces of text and their places.
 */

/** Left, top, width and height as parts of the page. */
export type PageRect = readonly [number, number, number, number];

export interface PageItem {
  text: string;
  rects: readonly PageRect[];
}

const MOST_ITEMS = 12;
const SHORTEST_ITEM = 3;

const marker = /^(?:[•●▪■◦‣⁃*–—-]|\d{1,2}[.)]|[a-z][.)])\s+/i;
/** Page numbers, dates and whose slides they are. */
const furniture =
  /^(?:(?:page|slide|seite|p\.)?\s*\d+(?:\s*(?:\/|of|von)\s*\d+)?|©.*|copyright\b.*|\d{1,4}[./-]\d{1,2}[./-]\d{1,4})$/i;

/** Pieces that stand beside each other are one line. */
export function linesOfWords(words: readonly PageWords[]): PageItem[] {
  const lines: { text: string; rect: [number, number, number, number] }[] = [];
  for (const { text, left, top, width, height } of words) {
    const line = lines.at(-1);
    const [x, y, w, h] = line?.rect ?? [0, 0, 0, 0];
    const isBeside = line && Math.abs(top + height / 2 - (y + h / 2)) < Math.max(h, height) / 2 && left >= x + w / 2;
    if (isBeside) {
      line.text += ` ${text}`;
      if (width > 0) {
        const [right, bottom] = [Math.max(x + w, left + width), Math.max(y + h, top + height)];
        line.rect = [Math.min(x, left), Math.min(y, top), right - Math.min(x, left), bottom - Math.min(y, top)];
      }
    } else if (text.trim() && width > 0) lines.push({ text, rect: [left, top, width, height] });
  }
  return lines.map(({ text, rect }) => ({ text: text.replace(/\s+/g, " ").trim(), rects: [rect] }));
}

/** The points of a page, as its marks tell them apart. A page without marks has one for each line. */
export function readPdfPageItems(words: readonly PageWords[]): PageItem[] {
  const lines = linesOfWords(words).filter(({ text }) => !furniture.test(text));
  const hasMarks = lines.some(({ text }) => marker.test(text));
  const items: { text: string; rects: PageRect[] }[] = [];
  for (const { text, rects } of lines) {
    const last = items.at(-1);
    if (!hasMarks || marker.test(text)) items.push({ text: text.replace(marker, "").trim(), rects: [...rects] });
    else if (last) {
      last.text += ` ${text}`;
      last.rects.push(...rects);
    }
  }
  return items.filter(({ text }) => text.length >= SHORTEST_ITEM).slice(0, MOST_ITEMS);
}

const caption = /\b(?:fig(?:ure|\.)?|abb(?:ildung|\.)?|diagram|scheme|plate)\s*\d/iu;

/** What a drawing on the page is called, as the text says it. */
export const figureCaptionOn = (lines: readonly PageItem[]): string | undefined =>
  lines.find(({ text }) => caption.test(text))?.text;
