import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import type { LineText } from "./needs.ts";

/** A line as its editor shows it: the key and, after the card delimiter, the value. */
export function richTextOfLine({ key, value }: LineText): RichText {
  return value ? [...key, { i: RichTextElementKind.CARD_DELIMITER }, ...value] : key;
}

export function lineTextOf(richText: RichText): LineText {
  const delimiter = richText.findIndex(
    (item) => typeof item !== "string" && item.i === RichTextElementKind.CARD_DELIMITER,
  );
  if (delimiter < 0) return { key: richText };
  return { key: richText.slice(0, delimiter), value: richText.slice(delimiter + 1) };
}
