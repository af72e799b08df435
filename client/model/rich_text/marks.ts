/*
 * Sets and clears marks on a range of a rich text. `toggleMarkOnRange` only decides between
 * setting and clearing; `modifyMarkOnRange` cuts the text into three parts and sends the middle
 * one through `withMark`, item by item. Plain strings become text elements when marked, and turn
 * back into strings once no other property is left.
 */
import {
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type RichTextMarks,
} from "#client/records/rich_text.ts";
import { isRichTextTextItem, isRichTextZibReferenceItem } from "./elements.ts";
import { length, substring } from "./positions.ts";

type MarkValue<Mark extends RichTextMark> = RichTextMarks[Mark] | false;

/** Sets the mark on what lies between the positions, or clears it with `false`. */
export function modifyMarkOnRange<Mark extends RichTextMark>(
  richText: RichText,
  start: number,
  end: number,
  mark: Mark,
  value: MarkValue<Mark>,
): RichText {
  if (end <= start) return richText;
  return [
    ...substring(richText, 0, start),
    ...substring(richText, start, end).map((item) => withMark(item, mark, value)),
    ...substring(richText, Math.min(end, length(richText))),
  ].filter((item) => item !== "");
}

/** Clears the mark when the whole range has it, else sets it. */
export function toggleMarkOnRange(richText: RichText, start: number, end: number, mark: RichTextMark): RichText {
  const covered = substring(richText, start, end).filter((item) => canHaveMark(item, mark));
  // A plain string has no marks, so a half bold range first becomes bold throughout, and a second
  // toggle clears it. The length check matters because `every` is true for an empty list.
  const isSet = covered.length > 0 && covered.every((item) => typeof item === "object" && (item as any)[mark]);
  return modifyMarkOnRange(richText, start, end, mark, !isSet as MarkValue<RichTextMark>);
}

/** Whole images and formulas can stand in a cloze too; other marks are for texts and references. */
function canHaveMark(item: RichTextItem, mark: RichTextMark): boolean {
  if (typeof item === "string" || isRichTextTextItem(item) || isRichTextZibReferenceItem(item)) return true;
  return mark === RichTextMark.CLOZE && (item.i === RichTextElementKind.IMAGE || item.i === RichTextElementKind.LATEX);
}

function withMark(item: RichTextItem, mark: RichTextMark, value: unknown): RichTextItem {
  if (!canHaveMark(item, mark) || (typeof item === "string" && !value)) return item;
  const element: Record<string, unknown> =
    typeof item === "string" ? { i: RichTextElementKind.TEXT, text: item } : { ...item };
  if (value) element[mark] = value;
  else delete element[mark];
  // The two exclude each other: setting one drops the other.
  if (value && mark === RichTextMark.SUPERSCRIPT) delete element[RichTextMark.SUBSCRIPT];
  if (value && mark === RichTextMark.SUBSCRIPT) delete element[RichTextMark.SUPERSCRIPT];
  // Two keys are just `i` and `text`: a bold "cat" without its `b` goes back to "cat", while a
  // second mark keeps the element.
  const isPlainText = element.i === RichTextElementKind.TEXT && Object.keys(element).length === 2;
  return isPlainText ? (element.text as string) : (element as unknown as RichTextItem);
}
