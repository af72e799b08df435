import { findMatchesInRichText, type Match } from "#client/editor/line/find_matches.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";

/** Of a sign that holds more than was sought, the rest would go too. */
export const replaceableMatches = (richText: RichText, query: string): Match[] =>
  findMatchesInRichText(richText, query).filter(({ isInSign }) => !isInSign);

/** Replaces every match, literally, in the format of its first letter. */
export function replaceText(richText: RichText, query: string, replacement: string): RichText {
  let result = richText;
  for (const { from, to } of replaceableMatches(richText, query).reverse()) {
    const [first] = RichTextStore.substring(result, from, from + 1);
    result = [
      ...RichTextStore.substring(result, 0, from),
      ...(replacement ? [RichTextStore.withText(first, replacement)] : []),
      ...RichTextStore.substring(result, to),
    ];
  }
  return RichTextStore.clean(result);
}
