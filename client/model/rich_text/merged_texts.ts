/*
 * Merges two edits of one base text by comparing positions, each reduced to a string of its
 * character and marks. If one side has the same words as the base, its mark changes are replayed
 * on the other side's text, at places moved by `followChange`. Otherwise both edits become
 * replaced ranges of the base, applied in order when they don't overlap and written one after the
 * other when they do. Results pass through `joined`, so neighbouring plain strings become one.
 */
import { dequal } from "dequal/lite";
import { type RichText, type RichTextItem, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { modifyMarkOnRange } from "./marks.ts";
import { itemLength, length, substring } from "./positions.ts";

/** What two windows have made of one text. Where both have typed at the same place, `theirs` comes first. No word is lost. */
export function mergeTexts(base: RichText, mine: RichText, theirs: RichText): RichText {
  const [words, myWords, theirWords] = [base, mine, theirs].map(wordsOf) as [RichText, RichText, RichText];
  // Who has only marked words has not written them anew.
  if (dequal(words, myWords)) return withMarks(base, mine, theirs, (at) => followChange(words, theirWords, at));
  if (dequal(words, theirWords)) return withMarks(base, theirs, mine, (at) => followChange(words, myWords, at));
  // The sort is stable, so listing `theirs` first puts its words first where both insert at one
  // place.
  const changes = [...changesOf(base, theirs), ...changesOf(base, mine)].sort(
    (one, other) => one.from - other.from || one.to - other.to,
  );
  // Ranges may touch but not overlap; the last one is compared with itself and passes.
  const isApart = changes.every(({ to }, i) => to <= (changes[i + 1]?.from ?? to));
  if (!isApart) return keepBoth(base, changeOf(base, theirs), changeOf(base, mine));
  const merged: RichText = changes.flatMap(({ from, added }, i) => [
    ...substring(base, changes[i - 1]?.to ?? 0, from),
    ...added,
  ]);
  return joined([...merged, ...substring(base, changes.at(-1)!.to)]);
}

const allMarks = Object.values(RichTextMark);

/**
 * Clearing marks can leave split strings, ["a ", "cat"] for "a cat", and `dequal` compares item by
 * item, so they must be joined.
 */
const wordsOf = (text: RichText): RichText =>
  joined(allMarks.reduce((words, mark) => modifyMarkOnRange(words, 0, length(words), mark, false), text));

/** Gives a text the marks that were set and cleared between two others, which have the same words. */
function withMarks(before: RichText, after: RichText, text: RichText, placeOf: (at: number) => number): RichText {
  for (const mark of allMarks) {
    // One value per position; the two lists line up because both texts have the same words.
    const [old, now] = [before, after].map((each) =>
      each.flatMap((item) =>
        new Array(itemLength(item)).fill(typeof item === "string" ? undefined : (item as RichTextMarks)[mark]),
      ),
    ) as [unknown[], unknown[]];
    for (let from = 0, to = 0; from < now.length; from = to) {
      while (to < now.length && now[to] === now[from] && old[to] === old[from]) to++;
      const value = (now[from] ?? false) as RichTextMarks[typeof mark];
      if (now[from] !== old[from]) text = modifyMarkOnRange(text, placeOf(from), placeOf(to), mark, value);
    }
  }
  return joined(text);
}

/** Of words that both have changed, both are kept. */
function keepBoth(base: RichText, first: TextChange, second: TextChange): RichText {
  const [from, to] = [Math.min(first.from, second.from), Math.max(first.to, second.to)];
  // Base text that this side left alone within the shared range is filled in, so each version
  // reads whole.
  const stretchOf = (change: TextChange) => [
    ...substring(base, from, change.from),
    ...change.added,
    ...substring(base, change.to, to),
  ];
  return joined([...substring(base, 0, from), ...stretchOf(first), ...stretchOf(second), ...substring(base, to)]);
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

/** Who has typed at two places has left what is between them. */
function changesOf(before: RichText, after: RichText): TextChange[] {
  const change = changeOf(before, after);
  const { from, to } = change;
  const between = unitsOf(substring(before, from, to));
  const added = unitsOf(change.added);
  // "a cat" to "so a cat sat" is at first one change from 0 to 3 that adds "so a cat s". The
  // replaced "a c" is found in that at 3, which leaves two insertions: "so " at 0 and "at s" at 3.
  const start = added.findIndex((_, i) => between.every((unit, j) => unit === added[i + j]));
  if (between.length === 0 || start < 0) return [change];
  const end = start + between.length;
  return [
    { from, to: from, added: substring(change.added, 0, start), length: start },
    { from: to, to, added: substring(change.added, end), length: added.length - end },
  ];
}

function changeOf(before: RichText, after: RichText): TextChange {
  const [a, b] = [unitsOf(before), unitsOf(after)];
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a[start] === b[start]) start++;
  let end = 0;
  // The shared end must not reach into the shared start: from "aa" to "aaa" the start takes 2, the
  // end gets 0, and one "a" is added at 2.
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
    // Units must match positions, so an item is split only if it takes one position per character;
    // else it is a single unit.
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
