import { dequal } from "dequal";
import { RichTextMark } from "#client/records/rich_text.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWorkInProgress,
  itemLength,
  type LinearItem,
  type LinearPoint,
  type TextItem,
  textItem,
  withoutPlaceholder,
} from "./items.ts";

export interface NormalizedText {
  items: readonly LinearItem[];
  /** Where a point of the given list lies now. */
  place(point: LinearPoint): LinearPoint;
}

/**
 * Brings a list into the form that every editor keeps: a text item (perhaps an empty one) stands before, between and
 * after void items, so that the caret always has a text to stand in; no two neighbours have the same marks; and a
 * placeholder stands only where there is nothing else.
 */
export function normalizeText(given: readonly LinearItem[]): NormalizedText {
  const items: LinearItem[] = [];
  /** For each given item, the item that holds it now and how much text stands before it there. */
  const places: { path: number; shift: number }[] = [];

  for (const item of given) {
    const last = items.at(-1);
    if (!isTextItem(item)) {
      if (!isTextItem(last)) items.push(textItem(""));
      places.push({ path: items.push(item) - 1, shift: 0 });
    } else if (isTextItem(last) && (isNothing(last) || isNothing(item) || haveSameMarks(last, item))) {
      places.push({ path: items.length - 1, shift: withoutPlaceholder(last.text).length });
      items[items.length - 1] = isNothing(item) ? last : isNothing(last) ? item : joinItems(last, item);
    } else {
      places.push({ path: items.push(item) - 1, shift: 0 });
    }
  }
  if (!isTextItem(items.at(-1))) items.push(textItem(""));
  for (const [path, item] of items.entries()) items[path] = withoutNeedlessPlaceholder(item);

  const isUnchanged = items.length === given.length && items.every((item, path) => item === given[path]);
  return {
    items: isUnchanged ? given : items,
    place({ path, offset }) {
      const place = places[path];
      if (place === undefined) return { path: items.length - 1, offset: itemLength(items.at(-1)!) };
      const [before, now] = [given[path], items[place.path]];
      const hasText = isTextItem(before) && isTextItem(now) && now.text !== EMPTY_ITEM_PLACEHOLDER;
      const inItem = hasText ? withoutPlaceholder(before.text.slice(0, offset)).length : offset;
      return { path: place.path, offset: Math.min(place.shift + inItem, itemLength(now)) };
    },
  };
}

/**
 * The same text with the ids of items that the editor already shows, so that only what differs is drawn anew: an image
 * whose upload has ended stays where it is.
 */
export function keepKnownItems(shown: readonly LinearItem[], next: readonly LinearItem[]): readonly LinearItem[] {
  const isSame = (a: LinearItem, b: LinearItem) => dequal({ ...a, elementId: "" }, { ...b, elementId: "" });
  const shorter = Math.min(shown.length, next.length);
  let start = 0;
  while (start < shorter && isSame(shown[start], next[start])) start++;
  let end = 0;
  while (end < shorter - start && isSame(shown[shown.length - 1 - end], next[next.length - 1 - end])) end++;
  const isChangedInPlace = shown.length === next.length;
  return next.map((item, path) => {
    if (path < start) return shown[path];
    if (path >= next.length - end) return shown[shown.length - next.length + path];
    const before = isChangedInPlace && shown[path].i === item.i ? shown[path] : item;
    return { ...item, elementId: before.elementId };
  });
}

/** An empty text without a reason to exist. An empty code line has one, and so has a search that waits for its words. */
function isNothing(item: TextItem): boolean {
  return item.text === "" && !item[RichTextMark.CODE] && !isWorkInProgress(item);
}

function haveSameMarks(a: TextItem, b: TextItem): boolean {
  return dequal({ ...a, text: "", elementId: "" }, { ...b, text: "", elementId: "" });
}

function joinItems(a: TextItem, b: TextItem): TextItem {
  return { ...a, text: a.text + b.text };
}

function withoutNeedlessPlaceholder(item: LinearItem): LinearItem {
  if (!isTextItem(item) || item.text.length < 2 || !item.text.includes(EMPTY_ITEM_PLACEHOLDER)) return item;
  return { ...item, text: withoutPlaceholder(item.text) || EMPTY_ITEM_PLACEHOLDER };
}
