import { dequal } from "dequal/lite";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { isRichTextTextItem, textOfItem, withText } from "./elements.ts";

type Maybe = RichText | null | undefined;

/** Whether there is nothing to see: no element and no character, white space included. */
export function empty(richText: Maybe): boolean {
  return !richText || richText.every((item) => !item || textOfItem(item) === "");
}

/**
 * Joins neighbouring strings and drops what is empty. Stops short of a normal form on purpose: strings that an empty
 * element kept apart stay two, and a text element without marks stays an element.
 */
export function clean(richText: RichText): RichText;
export function clean(richText: Maybe): RichText | undefined;
export function clean(richText: Maybe): RichText | undefined {
  if (!richText) return undefined;
  const items = [...richText];
  for (let i = 0; i < items.length; ) {
    const item = items[i];
    const next = items[i + 1];
    if (typeof item === "string" && typeof next === "string") items.splice(i, 2, item + next);
    else if (isDroppable(item)) items.splice(i, 1);
    else i++;
  }
  return items.filter((item) => item);
}

function isDroppable(item: RichTextItem | undefined): boolean {
  return (
    isRichTextTextItem(item) &&
    !item.text &&
    !(item.workInProgressZib || item.workInProgressTag || item.workInProgressPortal || item[RichTextMark.CODE])
  );
}

export interface TrimOptions {
  /** White space after a cloze stays. */
  preventTrimEndForCloze?: boolean;
  preserveTrailingLineBreaks?: boolean;
}

export function trim(richText: RichText, options?: TrimOptions): RichText;
export function trim(richText: Maybe, options?: TrimOptions): RichText | undefined;
export function trim(richText: Maybe, options: TrimOptions = {}): RichText | undefined {
  if (!richText) return undefined;
  const items = [...clean(richText)];
  const first = textOfItem(items[0]);
  if (first !== undefined) items[0] = withText(items[0]!, first.trimStart());

  const beforeLast = items.at(-2);
  const endsWithCloze = isRichTextTextItem(beforeLast) && beforeLast[RichTextMark.CLOZE];
  const last = textOfItem(items.at(-1));
  if (last !== undefined && !(options.preventTrimEndForCloze && endsWithCloze)) {
    const kept = last.trimEnd();
    const lineBreaks = options.preserveTrailingLineBreaks ? last.slice(kept.length).replace(/[^\r\n]/g, "") : "";
    items[items.length - 1] = withText(items.at(-1)!, kept + lineBreaks);
  }
  return clean(items);
}

/** Whether both hold the same content, however it is cut into items. */
export function equals(a: Maybe, b: Maybe): boolean {
  if (!a || !b) return !a && !b;
  return a === b || dequal(comparable(a), comparable(b));
}

function comparable(richText: RichText): RichTextItem[] {
  const items: RichTextItem[] = [];
  for (const item of richText) {
    if (!item || textOfItem(item) === "") continue;
    const compared = withoutIdleFields(item);
    const before = items.at(-1);
    if (typeof compared === "string" && typeof before === "string") items[items.length - 1] = before + compared;
    else items.push(compared);
  }
  return items;
}

function withoutIdleFields(item: RichTextItem): RichTextItem {
  if (typeof item === "string") return item;
  const set = Object.entries(item).filter(([key, value]) => value !== undefined && key !== "elementId");
  const isPlainText = item.i === RichTextElementKind.TEXT && set.length === 2;
  return isPlainText ? item.text : (Object.fromEntries(set) as unknown as RichTextItem);
}
