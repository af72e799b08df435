import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { textOfItem, withText } from "./elements.ts";

/**
 * Positions in a text count as the line editor counts them: one for each UTF-16 unit of text and one for every other
 * element. Carets, focus and the canvas use the same numbers.
 */
export const itemLength = (item: RichTextItem): number => textOfItem(item)?.length ?? 1;

export function length(richText: RichText | null | undefined): number {
  return richText?.reduce((sum, item) => sum + itemLength(item), 0) ?? 0;
}

type SkipItem = (item: RichTextItem) => boolean;

/** Stands for an element in the plain string that `indexOf` searches. No text contains it by itself. */
const ELEMENT = "\uFFFC";

/** The position of the first occurrence from `from` on, also across items. Items that `skip` accepts are not searched. */
export function indexOf(richText: RichText, text: string, from = 0, skip?: SkipItem): number | undefined {
  const searched = richText.map((item) =>
    skip?.(item) ? ELEMENT.repeat(itemLength(item)) : (textOfItem(item) ?? ELEMENT),
  );
  const index = searched.join("").indexOf(text, from);
  return index < 0 ? undefined : index;
}

export interface SubstringOptions {
  /** Appended when something was cut off at the end. */
  suffix?: RichTextItem;
  onlyTruncateAtWordBreak?: boolean;
}

export function substring(richText: RichText, start: number, end?: number, options?: SubstringOptions): RichText;
export function substring(
  richText: RichText | null | undefined,
  start: number,
  end?: number,
  options?: SubstringOptions,
): RichText | undefined;
export function substring(
  richText: RichText | null | undefined,
  start: number,
  end?: number,
  options: SubstringOptions = {},
): RichText | undefined {
  if (!richText) return undefined;
  if (!start && end === undefined) return richText;
  const result: RichTextItem[] = [];
  const stop = end ?? Number.POSITIVE_INFINITY;
  let at = 0;
  for (const item of richText) {
    const itemStart = at;
    at += itemLength(item);
    // An empty item belongs to what follows its position, so that cutting a text in two loses nothing.
    if (itemStart >= stop || at < start || (at === start && itemStart < at)) continue;
    const text = textOfItem(item);
    if (text === undefined) result.push(item);
    else {
      const cutAtEnd = stop - itemStart;
      const isCut = cutAtEnd < text.length;
      const wordEnd = isCut && options.onlyTruncateAtWordBreak ? endOfWord(text, cutAtEnd) : cutAtEnd;
      result.push(withText(item, text.slice(Math.max(0, start - itemStart), wordEnd)));
    }
  }
  if (options.suffix !== undefined && stop < at && start <= stop) result.push(options.suffix);
  return result;
}

/** The last white space up to `index`, or `index` itself within the first word. */
function endOfWord(text: string, index: number): number {
  if (/\s/.test(text[index] ?? " ")) return index;
  const before = text.slice(0, index).search(/\s\S*$/);
  return before > 0 ? before : index;
}
