/*
 * Works out where a caret lands when it steps through a list of items, with absolute offsets going
 * in and coming out. One step is repeated until the count is used up; it walks the items to the
 * one that holds the offset, and the unit decides how far to go inside it. Text is segmented item
 * by item, so a word whose letters are split between two items has a stop at their border.
 */
import { EMPTY_ITEM_PLACEHOLDER, isTextItem, itemLength, type LinearItem } from "./items.ts";

/** Steps of the caret. Each is whole graphemes; a void item is one step of every kind. */
export const MoveUnit = {
  /** A grapheme or a placeholder. Backwards, the vowel signs and accents of a letter are units: they are typed one by one. */
  UNIT: "unit",
  /** A grapheme that can be seen: placeholders are passed over. */
  CHARACTER: "character",
  WORD: "word",
} as const;
export type MoveUnit = (typeof MoveUnit)[keyof typeof MoveUnit];

const graphemes = new Intl.Segmenter(undefined, { granularity: "grapheme" });
const words = new Intl.Segmenter(undefined, { granularity: "word" });

/** The absolute offset that many steps away, at most the text's start or end. */
export function moveOffset(items: readonly LinearItem[], from: number, steps: number, unit: MoveUnit): number {
  let offset = from;
  for (let step = 0; step < Math.abs(steps); step++) {
    const next = steps < 0 ? stepBack(items, offset, unit) : stepForward(items, offset, unit);
    // A step that gets nowhere has met the edge of the text, so a large count ends early.
    if (next === offset) break;
    offset = next;
  }
  return offset;
}

function stepForward(items: readonly LinearItem[], offset: number, unit: MoveUnit): number {
  let start = 0;
  let at = offset;
  for (const item of items) {
    const end = start + itemLength(item);
    // On the border of two items the later one is entered; stepBack enters the earlier one.
    if (at < end) {
      if (!isTextItem(item)) return end;
      const text = item.text;
      if (unit === MoveUnit.WORD) {
        const word = wordAfter(text, at - start);
        if (word !== undefined) return start + word;
        // No word ends in the rest of this item, so the search goes on at the start of the next.
        at = end;
      } else if (unit === MoveUnit.CHARACTER && text[at - start] === EMPTY_ITEM_PLACEHOLDER) {
        at++;
        if (at < end) return stepForward(items, at, unit);
      } else {
        const grapheme = graphemes.segment(text).containing(at - start)!;
        return start + grapheme.index + grapheme.segment.length;
      }
    }
    start = end;
  }
  return at;
}

function stepBack(items: readonly LinearItem[], offset: number, unit: MoveUnit): number {
  let end = items.reduce((length, item) => length + itemLength(item), 0);
  let at = Math.min(offset, end);
  for (let path = items.length - 1; path >= 0; path--) {
    const item = items[path];
    const start = end - itemLength(item);
    if (at > start) {
      if (!isTextItem(item)) return start;
      const text = item.text;
      if (unit === MoveUnit.WORD) {
        const word = wordBefore(text, at - start);
        if (word !== undefined) return start + word;
        at = start;
      } else if (unit === MoveUnit.CHARACTER && text[at - start - 1] === EMPTY_ITEM_PLACEHOLDER) {
        at--;
        if (at > start) return stepBack(items, at, unit);
      } else {
        const { index, segment } = graphemes.segment(text).containing(at - start - 1)!;
        // After "e" with a combining accent, offset 2, a unit goes back to 1 but a character to 0.
        // A joined emoji fails the pattern and is passed as a whole.
        const isTypedSignBySign = unit === MoveUnit.UNIT && /^[\p{L}\p{M}\p{Cf}]+$/u.test(segment);
        return isTypedSignBySign ? at - lastSign(text.slice(0, at - start)).length : start + index;
      }
    }
    end = start;
  }
  return at;
}

/**
 * Takes a whole code point, so a surrogate pair is not halved. The text must not be empty.
 */
function lastSign(text: string): string {
  return /.$/su.exec(text)![0];
}

/**
 * The end of the first word that reaches past the offset: in "ab cd", 0 gives 2 and 2 gives 5.
 */
function wordAfter(text: string, offset: number): number | undefined {
  for (const { index, segment, isWordLike } of words.segment(text)) {
    if (isWordLike && index + segment.length > offset) return index + segment.length;
  }
  return undefined;
}

/**
 * The start of the last word that begins before the offset: in "ab cd", 5 gives 3 and 3 gives 0.
 */
function wordBefore(text: string, offset: number): number | undefined {
  let start: number | undefined;
  for (const { index, isWordLike } of words.segment(text)) {
    if (index >= offset) break;
    if (isWordLike) start = index;
  }
  return start;
}
