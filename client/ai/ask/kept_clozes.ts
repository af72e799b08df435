import type { ComparedPart } from "#client/editor/outline/view/proposed_edits.ts";
import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  hintMarks,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { editDistance } from "#client/runtime/values/edit_distance.ts";
import { findWordMatches } from "../concepts/index/term_places.ts";
import { typosBetween, wordPlaces } from "./word_changes.ts";

const { CLOZE } = RichTextMark;

/** References, formulas, hints and pictures are whole. */
export const canBeCut = (item: RichTextItem): boolean =>
  typeof item === "string" ||
  (RichTextStore.isRichTextTextItem(item) && !("refersTo" in item) && !hintMarks.some((mark) => item[mark]));

const clozeOf = (item: RichTextItem | undefined): string | undefined =>
  typeof item === "object" ? (item as { [CLOZE]?: string })[CLOZE] : undefined;

/** All cards that a text makes by its clozes, those of formulas and pictures too. */
export const clozesIn = (text: RichText): ReadonlySet<string> => new Set(text.flatMap((item) => clozeOf(item) ?? []));

const SIGNS_AROUND = /^[^\p{L}\p{M}\p{N}]+|[^\p{L}\p{M}\p{N}]+$/gu;

interface Cloze {
  id: string;
  words: string;
  /** The words beside it. */
  before: string | undefined;
  behind: string | undefined;
}

interface Range {
  from: number;
  to: number;
}

/**
 * A cloze asks for its words, wherever a model has put them. It stays in its place where only these were corrected, and goes where they
 * are not said any more: on others it would ask for something else, with the history of before. `parts` have one item each. `wordsOf`
 * says what a model reads of a reference.
 */
export function withClozesOnTheirWords(
  before: RichText,
  parts: readonly ComparedPart[],
  wordsOf: (item: RichTextItem) => string,
): readonly ComparedPart[] {
  const all = clozesOfWords(before, wordsOf);
  if (all.length === 0) return parts;
  // Those of a reference that is still there go with it, and so with none of the words that came in its former place.
  const left = parts.flatMap(({ change, text: [item] }) =>
    change === "removed" || canBeCut(item!) ? [] : clozeOf(item),
  );
  const clozes = all.filter(({ id }) => !left.includes(id));
  const letters = parts.flatMap(lettersOf);
  const places = letters.flatMap(({ change, text: [item] }, i) => (change !== "removed" && canBeCut(item!) ? i : []));
  const itemAt = (place: number) => letters[places[place]!]!.text[0]!;
  const plain = places.map((i) => textOfItem(letters[i]!.text[0])).join("");
  const rangeOf = (id: string): Range => {
    const covered = places.flatMap((_, place) => (clozeOf(itemAt(place)) === id ? place : []));
    return { from: covered[0] ?? 0, to: (covered.at(-1) ?? -1) + 1 };
  };
  const wordsIn = ({ from, to }: Range) => plain.slice(from, to).trim();
  const wanted = new Map<Cloze, Range>();
  for (const cloze of clozes) {
    const range = rangeOf(cloze.id);
    if (wordsIn(range) === cloze.words) wanted.set(cloze, range);
  }
  const isFree = ({ from, to }: Range) => [...wanted.values()].every((other) => to <= other.from || from >= other.to);
  // Words that stood in the line all along are not those of the cloze, even if they are the same.
  const isSent = ({ from, to }: Range) => places.slice(from, to).some((i) => letters[i]!.change === "added");
  for (const rangesOf of [rangesOfWords, rangesOfCorrected]) {
    for (const cloze of clozes.filter((each) => !wanted.has(each))) {
      const found = rangesOf(cloze.words, plain).find((range) => isFree(range) && isSent(range));
      if (found) wanted.set(cloze, found);
    }
  }
  for (const cloze of clozes.filter((each) => !wanted.has(each))) {
    const range = rangeOf(cloze.id);
    if (range.to > range.from && isFree(range) && isCorrected(cloze, plain, range)) wanted.set(cloze, range);
  }
  const ids = new Set(all.map(({ id }) => id));
  const idAt = (place: number) => [...wanted].find(([, { from, to }]) => place >= from && place < to)?.[0].id;
  for (const [place, i] of places.entries()) {
    const [item] = letters[i]!.text;
    const [own, id] = [clozeOf(item), idAt(place)];
    if (own === id || (own && !ids.has(own))) continue;
    letters[i] = { ...letters[i]!, text: [withCloze(item!, id)] };
  }
  return withoutLostHints(before, letters);
}

/** Those that stand in one piece, on words alone or on one reference. Others stay where the comparison has them. */
function clozesOfWords(text: RichText, wordsOf: (item: RichTextItem) => string): Cloze[] {
  const pieces: (Range & { id: string })[] = [];
  for (const [i, item] of text.entries()) {
    const id = clozeOf(item);
    const last = pieces.at(-1);
    if (id && last?.id === id && last.to === i) last.to++;
    else if (id) pieces.push({ id, from: i, to: i + 1 });
  }
  const plain = (from: number, to?: number) =>
    text
      .slice(from, to)
      .map((item) => textOfItem(item) ?? "\uFFFC")
      .join("");
  return pieces
    .filter(({ from, to }) => to - from === 1 || text.slice(from, to).every(canBeCut))
    .filter(({ id }) => pieces.filter((piece) => piece.id === id).length === 1)
    .map(({ id, from, to }) => ({
      id,
      words: (canBeCut(text[from]!) ? plain(from, to) : wordsOf(text[from]!)).trim(),
      before: wordBefore(plain(0, from)),
      behind: wordBehind(plain(to)),
    }))
    .filter(({ words }) => words !== "");
}

const wordBefore = (text: string) => /\S+(?=\s*$)/.exec(text)?.[0];
const wordBehind = (text: string) => /\S+/.exec(text)?.[0];

const rangesOfWords = (words: string, plain: string): Range[] =>
  findWordMatches(plain, words).map(({ start, end }) => ({ from: start, to: end }));

/** Where as many words stand that differ by typos only, those with the fewest first. */
function rangesOfCorrected(words: string, plain: string): Range[] {
  const count = wordPlaces(words).length;
  if (count === 0) return [];
  const all = wordPlaces(plain);
  return all
    .slice(count - 1)
    .map((last, i) => ({ from: all[i]!.from, to: last.to }))
    .map((range) => ({ ...range, typos: typosBetween(words, plain.slice(range.from, range.to)) }))
    .filter(({ typos }) => typos < Number.POSITIVE_INFINITY)
    .sort((a, b) => a.typos - b.typos);
}

function isCorrected({ words, before, behind }: Cloze, plain: string, { from, to }: Range): boolean {
  if (before === wordBefore(plain.slice(0, from)) && behind === wordBehind(plain.slice(to))) return true;
  return editDistance(words, plain.slice(from, to).trim()) <= words.length / 2;
}

/** Whether a text is about something else than a line with clozes: it says none of their words, nor all that is around them. */
export function asksForOthers(line: RichText, text: string): boolean {
  const wordsIn = (items: RichText) =>
    items.map((item) => (textOfItem(item) ?? "").replace(SIGNS_AROUND, "")).filter(Boolean);
  const clozes = wordsIn(line.filter((item) => clozeOf(item)));
  const isSaid = (words: string) => rangesOfWords(words, text).length > 0;
  if (clozes.length === 0 || clozes.some((words) => isSaid(words) || rangesOfCorrected(words, text).length > 0)) {
    return false;
  }
  // Each of several is asked for by the others.
  return clozesIn(line).size > 1 || !wordsIn(line.filter((item) => !clozeOf(item))).every(isSaid);
}

function lettersOf(part: ComparedPart): ComparedPart[] {
  const [item] = part.text;
  if (part.change === "removed" || item === undefined || !canBeCut(item)) return [part];
  return textOfItem(item)!
    .split("")
    .map((letter) => ({ ...part, text: [withText(item, letter)] }));
}

function withCloze(item: RichTextItem, id: string | undefined): RichTextItem {
  const { [CLOZE]: _, ...marks } =
    typeof item === "string" ? { i: RichTextElementKind.TEXT, text: item } : (item as any);
  if (id) return { ...marks, [CLOZE]: id };
  return Object.keys(marks).length > 2 ? marks : marks.text;
}

/** A hint stands behind its cloze, and goes with it. */
function withoutLostHints(before: RichText, parts: readonly ComparedPart[]): ComparedPart[] {
  const left = clozesIn(parts.flatMap(({ change, text }) => (change === "removed" ? [] : text)));
  const isLost = (item: RichTextItem | undefined) => {
    const owner = item === undefined ? -1 : before.indexOf(item) - 1;
    const id = clozeOf(before[owner]);
    return typeof item === "object" && RichTextMark.CLOZE_HINT in item && id !== undefined && !left.has(id);
  };
  return parts.filter(({ text: [item] }) => !isLost(item));
}
