import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";

/** In characters, with 1 for everything else: the offsets that carets have. */
export function lengthOfText(richText: RichText): number {
  let length = 0;
  for (const item of richText) {
    if (typeof item === "string") length += item.length;
    else length += item.i === RichTextElementKind.TEXT ? item.text.length : 1;
  }
  return length;
}
