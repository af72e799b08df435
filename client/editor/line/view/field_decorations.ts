/*
 * Finds what does not fit the type of a field and answers it as decorations. In a date field an
 * item is judged as a whole and marked by its path; in number and URL fields stretches of
 * characters are marked by offsets that count from the start of the line. Other types get no
 * marks.
 */
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { isTextItem, itemLength, type LinearItem, withoutPlaceholder } from "../items/items.ts";
import { isLink } from "../items/marks.ts";
import type { Decoration } from "./decorations.ts";

const decoration = "invalid_text";

/** Marks what a property of this type cannot hold. Nothing is refused: the user may be half way. */
export function invalidTextDecorations(items: readonly LinearItem[], fieldType: FieldType | undefined): Decoration[] {
  const output: Decoration[] = [];
  let start = 0;
  for (const [path, item] of items.entries()) {
    if (fieldType === FieldType.DATE && !isPartOfDate(item)) output.push({ path, decoration });
    // The text of a link is judged without a type, so it gets no stretches in number and URL
    // fields.
    const stretches = isTextItem(item) ? invalidStretches(item.text, isLink(item) ? undefined : fieldType) : [];
    for (const [from, to] of stretches) output.push({ startOffset: start + from, endOffset: start + to, decoration });
    start += itemLength(item);
  }
  return output;
}

/** A date is a reference to its day. */
function isPartOfDate(item: LinearItem): boolean {
  if (!isTextItem(item)) return item.i === RichTextElementKind.ZIB;
  // Beside the day, blank text may stand, and so may an inline link or a slash command still being
  // typed.
  return (
    Boolean(item.workInProgressSlashCommand || item[RichTextMark.INLINE_LINK]) || !withoutPlaceholder(item.text).trim()
  );
}

/**
 * Answers offsets within this one text, the end exclusive; "-1,200.5 kg or 3" as a number gives
 * [9, 11] and [12, 14].
 */
function invalidStretches(text: string, fieldType: FieldType | undefined): [from: number, to: number][] {
  if (fieldType === FieldType.NUMBER) {
    // "€ 12'500" and "−5" are sorted and found as numbers.
    return [...text.matchAll(/[^\d.,+\-%\s\p{Sc}'’−–]+/gu)].map(({ index, 0: found }) => [index, index + found.length]);
  }
  if (fieldType !== FieldType.URL || !text.trim()) return [];
  // Collects the gaps between addresses: in "see example.org now" the address takes 4 to 15, which
  // leaves [0, 4] and [15, 19]. Blank gaps are dropped at the end.
  const stretches: [number, number][] = [];
  let at = 0;
  for (const { index, 0: word } of text.matchAll(/\S+/g)) {
    if (!isAddress(word)) continue;
    stretches.push([at, index]);
    at = index + word.length;
  }
  stretches.push([at, text.length]);
  return stretches.filter(([from, to]) => text.slice(from, to).trim() !== "");
}

function isAddress(word: string): boolean {
  if (/^https?:\/\//i.test(word)) return URL.canParse(word);
  // "word" parses as a host too, so the name must be localhost or end in a dot and two or more
  // letters. canParse comes first because new URL throws.
  return URL.canParse(`https://${word}`) && /^localhost$|\.[a-z]{2,}$/.test(new URL(`https://${word}`).hostname);
}
