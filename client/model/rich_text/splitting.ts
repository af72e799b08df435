import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { textOfItem, withText } from "./elements.ts";

type SkipItem = (item: RichTextItem) => boolean;

/**
 * Cuts the text at every match of the separator, or with `recursive` off at the first only. A separator given as text is
 * read as a pattern too: for literal ones there is `splitRichText`. Empty pieces stay.
 */
export function split(
  richText: RichText | null | undefined,
  separator: string | RegExp | null | undefined,
  recursive = true,
  skip?: SkipItem,
): RichText[] {
  if (!richText || !separator) return [richText as RichText];
  const pattern = new RegExp(separator);
  const cutLength = typeof separator === "string" ? separator.length : 1;
  return cutAt(richText, recursive, skip, (text) => {
    const match = pattern.exec(text);
    // An empty match would cut off empty pieces for ever.
    return match?.[0] ? { index: match.index, length: cutLength } : undefined;
  });
}

/** Cuts the text at every occurrence of one of the texts. */
export function splitRichText(richText: RichText, separators: readonly string[]): RichText[] {
  return cutAt(richText, true, undefined, (text) => firstOf(text, separators));
}

/** Puts the replacement in place of every occurrence within one item. */
export function replaceAllWithRichText(
  richText: RichText,
  text: string,
  replacement: RichText,
  skip?: SkipItem,
): RichText {
  return join(
    replacement,
    cutAt(richText, true, skip, (searched) => firstOf(searched, [text])),
  );
}

export function join(separator: RichText, richTexts: readonly RichText[]): RichText {
  return richTexts.flatMap((richText, i) => (i ? [...separator, ...richText] : richText));
}

interface Cut {
  index: number;
  length: number;
}

function firstOf(text: string, separators: readonly string[]): Cut | undefined {
  let first: Cut | undefined;
  for (const separator of separators) {
    const index = separator ? text.indexOf(separator) : -1;
    if (index >= 0 && (!first || index < first.index)) first = { index, length: separator.length };
  }
  return first;
}

function cutAt(
  richText: RichText,
  everywhere: boolean,
  skip: SkipItem | undefined,
  findCut: (text: string) => Cut | undefined,
): RichText[] {
  const pieces: RichTextItem[][] = [[]];
  for (let item of richText) {
    while (pieces.length === 1 || everywhere) {
      const text = skip?.(item) ? undefined : textOfItem(item);
      const cut = text && findCut(text);
      if (!cut) break;
      pieces.at(-1)!.push(withText(item, text!.slice(0, cut.index)));
      pieces.push([]);
      item = withText(item, text!.slice(cut.index + cut.length));
    }
    pieces.at(-1)!.push(item);
  }
  return pieces;
}
