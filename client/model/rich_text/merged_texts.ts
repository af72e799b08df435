import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { itemLength, substring } from "./positions.ts";

/** What two windows have made of one text. Where both have typed at the same place, `theirs` comes first. No word is lost. */
export function mergeTexts(base: RichText, mine: RichText, theirs: RichText): RichText {
  const [own, other] = [changeOf(base, mine), changeOf(base, theirs)];
  const [first, second] = own.to <= other.from && own.from < other.from ? [own, other] : [other, own];
  const [from, to] = [Math.min(first.from, second.from), Math.max(first.to, second.to)];
  const isApart = first.to <= second.from;
  /** Of words that both have changed, both are kept. */
  const stretchOf = (change: TextChange) => [
    ...substring(base, from, change.from),
    ...change.added,
    ...substring(base, change.to, to),
  ];
  return joined([
    ...substring(base, 0, from),
    ...(isApart
      ? [...first.added, ...substring(base, first.to, second.from), ...second.added]
      : [...stretchOf(other), ...stretchOf(own)]),
    ...substring(base, to),
  ]);
}

/** Where a place in the text has gone with a change of it. */
export function followChange(before: RichText, after: RichText, offset: number): number {
  const { from, to, length } = changeOf(before, after);
  return offset > from && offset >= to ? offset + length - (to - from) : offset;
}

interface TextChange {
  from: number;
  to: number;
  added: RichText;
  length: number;
}

function changeOf(before: RichText, after: RichText): TextChange {
  const [a, b] = [unitsOf(before), unitsOf(after)];
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a[start] === b[start]) start++;
  let end = 0;
  while (end < shorter - start && a[a.length - 1 - end] === b[b.length - 1 - end]) end++;
  const added = start < b.length - end ? substring(after, start, b.length - end) : [];
  return { from: start, to: a.length - end, added, length: b.length - end - start };
}

/** Each position with all that it looks like. */
function unitsOf(text: RichText): string[] {
  return text.flatMap((item) => {
    if (typeof item === "string") return item.split("");
    const { text: words, ...look } = item as { text?: unknown };
    const marks = JSON.stringify(look);
    return typeof words === "string" && itemLength(item) === words.length
      ? words.split("").map((character) => character + marks)
      : [JSON.stringify(item)];
  });
}

function joined(text: RichText): RichText {
  const result: RichTextItem[] = [];
  for (const item of text) {
    const last = result.at(-1);
    if (typeof item === "string" && typeof last === "string") result[result.length - 1] = last + item;
    else if (item !== "") result.push(item);
  }
  return result;
}
