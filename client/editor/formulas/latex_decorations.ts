/*
 * Matches each text item of a line against the patterns and appends the finds to the caller's
 * `output`, with offsets that count from the start of the line.
 */
import { isTextItem, itemLength, type LinearItem } from "../line/items/items.ts";
import type { Decoration } from "../line/view/decorations.ts";

/**
 * Matches may overlap: the braces of "{{c1" are also decorated as brackets.
 */
const patterns: [pattern: RegExp, decoration: string][] = [
  [/\{\{c\d+(?=::)/g, "latexClozeDelimiter"],
  [/\\[A-Za-z]+/g, "latexControlSequence"],
  [/[{}[\]]/g, "latexBrackets"],
];

/** The signs of a source in colours of their own. */
export function latexDecorations(items: readonly LinearItem[], output: Decoration[]): void {
  let start = 0;
  for (const item of items) {
    if (isTextItem(item)) {
      for (const [pattern, decoration] of patterns) {
        for (const { index, 0: found } of item.text.matchAll(pattern)) {
          output.push({ startOffset: start + index, endOffset: start + index + found.length, decoration });
        }
      }
    }
    // Items without text take up room too; skipping them would shift later decorations.
    start += itemLength(item);
  }
}
