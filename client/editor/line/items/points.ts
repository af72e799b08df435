import { isTextItem, itemLength, type LinearItem, type LinearPoint, type LinearRange } from "./items.ts";

export interface LinearText {
  readonly text: readonly LinearItem[];
}

/** The length of everything before the point. An offset past the end of its item counts as the end of the item. */
export function pointToOffset({ text }: LinearText, point: LinearPoint): number {
  let offset = 0;
  for (let path = 0; path < point.path && path < text.length; path++) offset += itemLength(text[path]);
  const item = text[point.path];
  return item ? offset + Math.max(0, Math.min(point.offset, itemLength(item))) : offset;
}

/**
 * The point at an absolute offset, in a text item wherever one touches it; where two do, in the first, whose marks typed
 * text takes. Offsets past the end mean the end.
 */
export function offsetToPoint({ text }: LinearText, offset: number): LinearPoint {
  let start = 0;
  for (const [path, item] of text.entries()) {
    const end = start + itemLength(item);
    if (offset <= end && isTextItem(item)) return { path, offset: Math.max(0, offset - start) };
    start = end;
  }
  return endOfText({ text });
}

export function endOfText({ text }: LinearText): LinearPoint {
  return { path: Math.max(0, text.length - 1), offset: text.length > 0 ? itemLength(text[text.length - 1]) : 0 };
}

/** The parts of the items that lie in the range. The parts of a cut item keep its id. */
export function itemsAtRange(editor: LinearText, range: LinearRange): LinearItem[] {
  return sliceItems(editor.text, pointToOffset(editor, range.start), pointToOffset(editor, range.end));
}

/** The text between two absolute offsets, items at the edges cut. Empty text items at an edge are left out. */
export function sliceItems(text: readonly LinearItem[], from: number, to: number): LinearItem[] {
  const slice: LinearItem[] = [];
  let start = 0;
  for (const item of text) {
    const end = start + itemLength(item);
    if (start >= from && end <= to && (end > start || (start > from && end < to))) slice.push(item);
    else if (isTextItem(item) && start < to && end > from) {
      slice.push({ ...item, text: item.text.slice(Math.max(0, from - start), to - start) });
    }
    start = end;
  }
  return slice;
}
