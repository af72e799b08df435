import {
  type RichTextElement,
  RichTextElementKind,
  RichTextMark,
  type RichTextMarks,
  type TextElement,
} from "#client/records/rich_text.ts";

/**
 * The text of one line as its editor holds it: elements only, each with an id that stays while the editor lives.
 * Lists and items are never changed in place.
 */
export type LinearItem = TextItem | VoidItem;
export type TextItem = TextElement & {
  elementId: string;
  decorations?: readonly string[];
  /** Of an open search or command that its note holds as it was typed: the signs that began it. */
  openedBy?: string;
};
export type VoidItem = Exclude<RichTextElement, TextElement> & { elementId: string };

/** A place in an item list. A void item has two offsets: 0 before it, 1 after it. */
export interface LinearPoint {
  path: number;
  offset: number;
}

/** Both ends as places, in the order of the text. */
export interface LinearRange {
  start: LinearPoint;
  end: LinearPoint;
}

/**
 * Fills items that must exist while they are empty: a new hint, an open search, the marks for what is typed next. Counts
 * as one character here and is in no stored text.
 */
export const EMPTY_ITEM_PLACEHOLDER = "\uFEFF";

const workInProgressFlags = [
  "workInProgressZib",
  "workInProgressTag",
  "workInProgressPortal",
  "workInProgressSlashCommand",
] as const;
export type WorkInProgressFlag = (typeof workInProgressFlags)[number];

const markKeys: ReadonlySet<string> = new Set(Object.values(RichTextMark));

let lastElementId = 0;

/** Unique in the page, so that a drawn line and the editor that takes it over can share items. */
export function nextElementId(): string {
  return (++lastElementId).toString(36);
}

export function textItem(text: string, marks?: RichTextMarks): TextItem {
  return { i: RichTextElementKind.TEXT, text, ...marks, elementId: nextElementId() };
}

export function isTextItem(item: LinearItem | undefined): item is TextItem {
  return item?.i === RichTextElementKind.TEXT;
}

export function itemLength(item: LinearItem): number {
  return isTextItem(item) ? item.text.length : 1;
}

export function marksOnTextItem(item: LinearItem | RichTextElement): RichTextMarks {
  return Object.fromEntries(Object.entries(item).filter(([field]) => markKeys.has(field)));
}

export function isWithoutText(item: TextItem): boolean {
  return item.text === "" || item.text === EMPTY_ITEM_PLACEHOLDER;
}

export function isWorkInProgress(item: LinearItem | undefined): item is TextItem {
  return isTextItem(item) && workInProgressFlags.some((flag) => item[flag]);
}

export function withoutWorkInProgress(item: TextItem): TextItem {
  const plain = { ...item };
  for (const flag of [...workInProgressFlags, "openedBy"] as const) delete plain[flag];
  return plain;
}

/** A search shows its words alone, a command also its signs. */
export function textAsTyped({ openedBy = "", text, workInProgressSlashCommand }: TextItem): string {
  return (workInProgressSlashCommand ? "" : openedBy) + withoutPlaceholder(text);
}

export function withoutPlaceholder(text: string): string {
  return text.includes(EMPTY_ITEM_PLACEHOLDER) ? text.replaceAll(EMPTY_ITEM_PLACEHOLDER, "") : text;
}
