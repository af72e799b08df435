import { type RichText, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { isRichTextTextItem, textOfItem } from "./elements.ts";

/** Japanese texts for learners tell how words are read by small letters, raised behind their characters. */
export const isReadingOf = (raised: string, before: RichTextItem | undefined): boolean =>
  /\p{L}/u.test(raised) && /\p{Script=Han}$/u.test(textOfItem(before) ?? "");

export const withoutReadings = (text: RichText): RichText =>
  text.filter(
    (item, i) => !(isRichTextTextItem(item) && item[RichTextMark.SUPERSCRIPT] && isReadingOf(item.text, text[i - 1])),
  );
