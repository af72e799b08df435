/*
 * Lists the text marks that make an item a hint.
 */
import { RichTextMark } from "#client/records/rich_text.ts";

export const hintMarks = [
  RichTextMark.CLOZE_HINT,
  RichTextMark.CARD_HINT_FRONT,
  RichTextMark.CARD_HINT_BACK,
  RichTextMark.MULTILINE_CARD_HINT,
] as const;
