import { diffArrays } from "diff";
import { trimmed } from "#client/editor/clipboard/markdown/line_syntax.ts";
import type { LineText } from "#client/editor/line/needs.ts";
import type { ComparedPart } from "#client/editor/outline/view/proposed_edits.ts";
import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { findWordMatches } from "../concepts/index/term_places.ts";
import { canBeCut, withClozesOnTheirWords } from "./kept_clozes.ts";

/*
 * A model sends a line back as it was shown it: without clozes, references and pictures, and with other signs. So what it has changed
 * is found between what it was shown and what it has sent, and only that is changed in the line.
 */

/** Whole lines, with the sign of a card between blanks. Both are read in the same way. */
export interface SentLine {
  shown: RichText;
  sent: RichText;
}

interface SentOptions {
  knowledgeBaseId: string;
  /** A sign that is new makes a card of the line. Else it belongs to the text. */
  readsCards: boolean;
  /** An element of what was sent, as it goes into a note. */
  settle?(item: RichTextItem): RichTextItem;
}

interface ChangedLine {
  key: ComparedPart[];
  /** Nothing when no back was sent: the present one stays. */
  value?: ComparedPart[];
  /** Another one than the line has had. */
  sign?: string;
}

/** What a model gets of a text. The name of a private note is none of it, and so stays as a picture does. */
export const wordsFor = (text: RichText | null | undefined, knowledgeBaseId: string): string =>
  RichTextStore.toStringWithoutMedia(text, { knowledgeBaseId, hidesZib: hidesPrivate(knowledgeBaseId) });

/** Each side by itself. */
export function changesOfLine({ key, value }: LineText, line: SentLine, options: SentOptions): ChangedLine {
  const { knowledgeBaseId, readsCards } = options;
  const isCard = value !== undefined && value.length > 0;
  const [shown, sent] = readSent(line, knowledgeBaseId);
  const signs = isCard ? signsOfCard(readText(key, knowledgeBaseId), shown, sent) : [];
  const [shownSign, sentSign = readsCards && !isCard ? newSign(shown, sent) : undefined] = signs;
  const [shownKey, shownValue = []] = sidesOf(shown, shownSign);
  const [sentKey, sentValue] = sidesOf(sent, sentSign);
  return {
    key: isNameOfProperty(key, knowledgeBaseId)
      ? [{ text: key }]
      : changesOfText(key, { shown: shownKey!, sent: sentKey! }, options),
    ...(sentValue && { value: changesOfText(value ?? [], { shown: shownValue, sent: sentValue }, options) }),
    ...(sentSign && sentSign.text !== shownSign?.text && { sign: sentSign.text }),
  };
}

/** By this reference a table finds the value behind it. */
function isNameOfProperty(key: RichText, knowledgeBaseId: string): boolean {
  const [item, ...others] = key.filter((each) => textOfItem(each)?.trim() !== "");
  if (others.length > 0 || !RichTextStore.isRichTextZibReferenceItem(item)) return false;
  return getZibCollection(knowledgeBaseId).findOne(item._id)?.getIsSlot() === true;
}

/** The line as it would be. */
export const changedLine = ({ key, value }: LineText, change: ChangedLine): LineText => ({
  key: withChanges(key, change.key),
  ...(change.value ? { value: withChanges(value ?? [], change.value) } : value && { value }),
});

function withChanges(text: RichText, parts: readonly ComparedPart[]): RichText {
  const left = joined(parts.filter(({ change }) => change !== "removed").flatMap((part) => part.text));
  // Where words have gone at an end, the space beside them stays behind.
  const changed = RichTextStore.equals(trimmed(text), text) ? trimmed(left) : left;
  return RichTextStore.equals(changed, text) ? text : changed;
}

interface Word {
  text: string;
  from: number;
  to: number;
  /** Its place among the words. */
  at: number;
  /** That it belongs to, where this can't be cut. */
  element?: PlacedItem;
}

interface PlacedItem {
  item: RichTextItem;
  from: number;
  to: number;
}

interface ReadText {
  text: RichText;
  items: PlacedItem[];
  words: Word[];
}

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });
const SIGN = /^(?:>>|::|;;|<<|<>)$/;
/** To look at each of them more closely takes long. */
const ONE_WORD = new RegExp(`^(?:\\s+|[a-zA-Z\\d]+)$|${SIGN.source}`);

/** Blanks and breaks between two words are one word, equal to any others. Cut by language: not all scripts have blanks. */
function readText(text: RichText, knowledgeBaseId: string, isSent = false): ReadText {
  const read: ReadText = { text, items: [], words: [] };
  let end = 0;
  let plain = "";
  const addWords = (words: string, element?: PlacedItem) => {
    let from = end - words.length;
    for (const chunk of words.match(/\s+|\S+/g) ?? []) {
      const isOne = ONE_WORD.test(chunk) || isPicture(element?.item);
      for (const part of isOne ? [chunk] : Array.from(segmenter.segment(chunk), ({ segment }) => segment)) {
        const word = { text: /^\s/.test(part) ? " " : part, from, to: from + part.length, at: read.words.length };
        read.words.push({ ...word, ...(element && { element }) });
        from += part.length;
      }
    }
  };
  const endPlain = () => {
    addWords(plain);
    plain = "";
  };
  for (const item of text) {
    // A picture that was sent may be a new one.
    const words = isSent && isPicture(item) ? item.url : wordsFor([item], knowledgeBaseId);
    const placed = { item, from: end, to: end + words.length };
    read.items.push(placed);
    if (!canBeCut(item)) endPlain();
    end = placed.to;
    if (canBeCut(item)) plain += words;
    else addWords(words, placed);
  }
  endPlain();
  return read;
}

const isPicture = (item: RichTextItem | undefined): item is ImageElement => RichTextStore.isRichTextImageItem(item);

const readSent = ({ shown, sent }: SentLine, knowledgeBaseId: string) =>
  [readText(shown, knowledgeBaseId, true), readText(sent, knowledgeBaseId, true)] as const;

const signsIn = ({ words }: ReadText): Word[] => words.filter(({ text }) => SIGN.test(text));

/** Where the sides of a card meet, in what was shown and in what was sent. A front may have such signs, too. */
function signsOfCard(front: ReadText, shown: ReadText, sent: ReadText): [Word?, Word?] {
  const earlier = signsIn(front);
  const between = signsIn(shown)[earlier.length];
  if (!between) return [];
  const sentFor = sentWords(shown, sent);
  const isOwn = ({ text }: Word) => text === between.text;
  const own = signsIn(sent).filter(isOwn)[earlier.filter(isOwn).length];
  const others = signsIn(sent).filter((sign) => !isOwn(sign));
  const other = others[earlier.filter((sign) => !isOwn(sign)).length];
  return [between, sentFor.get(between) ?? signBeforeBack(sent, sentFor, between) ?? own ?? other];
}

/** The one behind which known words of the back begin: a new front may have lost its signs, and a new back may have got some. */
function signBeforeBack(sent: ReadText, sentFor: ReadonlyMap<Word, Word>, between: Word): Word | undefined {
  const known = [...sentFor].filter(([{ text }]) => text !== " ");
  const back = known.find(([{ at }]) => at > between.at)?.[1];
  const ofFront = new Set(known.flatMap(([{ at }, word]) => (at < between.at ? word : [])));
  const last = sent.words.slice(0, back?.at ?? 0).findLast((word) => SIGN.test(word.text) || ofFront.has(word));
  return last && SIGN.test(last.text) ? last : undefined;
}

function newSign(shown: ReadText, sent: ReadText): Word | undefined {
  const known = new Set(sentWords(shown, sent).values());
  const sign = signsIn(sent).find((each) => !known.has(each));
  return sign && sign.at > 0 && sign.at < sent.words.length - 1 ? sign : undefined;
}

function sidesOf({ items, text, words }: ReadText, sign: Word | undefined): [RichText, RichText?] {
  if (!sign) return [text];
  const end = words.at(-1)!.to;
  return [trimmed(piecesOf(items, 0, sign.from)), trimmed(piecesOf(items, sign.to, end))];
}

/** What was sent for the words that were shown, as far as it is the same. */
function sentWords(shown: ReadText, sent: ReadText): Map<Word, Word> {
  const same = runsOf(shown.words, sent.words).filter(({ isSame }) => isSame);
  return new Map(same.flatMap(({ before, after }) => before.map((word, i): [Word, Word] => [word, after[i]!])));
}

interface Run {
  before: Word[];
  after: Word[];
  isSame: boolean;
}

function runsOf(before: readonly Word[], after: readonly Word[]): Run[] {
  const runs: Run[] = [];
  let [from, to] = [0, 0];
  const textOf = ({ text }: Word) => text;
  for (const { added, removed, value } of diffArrays(before.map(textOf), after.map(textOf))) {
    const isSame = !added && !removed;
    const last = runs.at(-1);
    const run = isSame || !last || last.isSame ? { before: [], after: [], isSame } : last;
    if (run !== last) runs.push(run);
    if (!added) run.before.push(...before.slice(from, (from += value.length)));
    if (!removed) run.after.push(...after.slice(to, (to += value.length)));
  }
  return runs;
}

const { BOLD, CLOZE, INLINE_CODE, INLINE_LINK, INLINE_LINK_URL, ITALIC } = RichTextMark;
/** Models are shown these, and so can take them away. */
const shownMarks: readonly RichTextMark[] = [BOLD, ITALIC, INLINE_CODE];
/** A typo within one of these is no reason to lose it. */
const marksOfPlace: readonly RichTextMark[] = [CLOZE, INLINE_LINK, INLINE_LINK_URL];

type Marks = Partial<Record<RichTextMark, unknown>>;
const marksOf = (item: RichTextItem | undefined): Marks => (typeof item === "object" ? (item as Marks) : {});

/** The parts of a text as they stay, go and come. */
function changesOfText(whole: RichText, line: SentLine, options: SentOptions): ComparedPart[] {
  // No model sees a blank at the end. Plugins do, and may take it away.
  const end = blankAtEnd(line.shown) ? "" : blankAtEnd(whole);
  const last = whole.at(-1);
  const text = end ? [...whole.slice(0, -1), withText(last!, textOfItem(last)!.slice(0, -end.length))] : whole;
  const present = readText(text, options.knowledgeBaseId);
  const [shown, sent] = readSent(line, options.knowledgeBaseId);
  const isFormatted = [...line.shown, ...line.sent].some((item) => typeof item !== "string");
  const sentFor = sentWords(shown, sent);
  const shownFor = new Map([...sentFor].map(([before, after]) => [after, before]));
  const { kept, repeated } = keptWords(present, shown, sentFor);
  keepElementsWhole({ present, sent, kept, shownFor });

  const known = new Set([...repeated, ...[...kept.values()].flatMap((stays) => stays.sent)]);
  const parts: ComparedPart[] = [];
  const add = (item: RichTextItem, change?: ComparedPart["change"]) => {
    if (item !== "") parts.push({ text: [item], ...(change && { change }) });
  };
  let next = 0;
  /** `marks`: of what follows. */
  const addUpTo = (end: number, marks: Marks) => {
    const place = marksOfAdded(parts, marks);
    for (let from = next; from < end; from++) {
      if (known.has(sent.words[from]!)) continue;
      let to = from + 1;
      while (to < end && !known.has(sent.words[to]!)) to++;
      for (const item of piecesOf(sent.items, sent.words[from]!.from, sent.words[to - 1]!.to)) {
        add(withMarks(options.settle?.(item) ?? item, place), "added");
      }
      from = to;
    }
    next = Math.max(next, end);
  };
  /** What takes the place of words stands before what follows them, also before what was never shown, such as a blank at the end. */
  const addInPlaceOfGone = (place: number) => {
    if (parts.at(-1)?.change !== "removed") return;
    const following = present.words.find((word) => word.from >= place && kept.get(word)?.sent.length);
    addUpTo(following ? kept.get(following)!.sent[0]!.at : sent.words.length, {});
  };
  const begun = new Set<Word>();
  for (const { item, from, to } of present.items) {
    if (from === to) {
      addInPlaceOfGone(to);
      keepBlankBefore(parts);
      add(item);
    }
    for (const word of present.words) {
      if (word.to <= from || word.from >= to) continue;
      const isFirst = !begun.has(word);
      begun.add(word);
      const stays = kept.get(word);
      const [first] = stays?.sent ?? [];
      if (isFirst && first) {
        addUpTo(first.at, marksOf(item));
        next = Math.max(next, stays!.sent.at(-1)!.at + 1);
      } else if (isFirst && stays) addInPlaceOfGone(word.to);
      if (word.element) {
        // With the first of its words.
        if (word.from === from) add(item, stays ? undefined : "removed");
        continue;
      }
      const own = textOfItem(item)!.slice(Math.max(word.from, from) - from, Math.min(word.to, to) - from);
      if (!stays?.isSame || !isFormatted) add(withText(item, own), stays ? undefined : "removed");
      else {
        const before = shownFor.get(first!)!;
        for (const [i, letter] of [...own.split("")].entries()) {
          const place = Math.max(word.from, from) - word.from + i;
          const marksAt = ({ items }: ReadText, { from: start, to: end }: Word) =>
            marksOf(itemAt(items, Math.min(start + place, end - 1)));
          add(withSentMarks(withText(item, letter), marksAt(shown, before), marksAt(sent, first!)));
        }
      }
    }
  }
  addUpTo(sent.words.length, {});
  const named = withNamedReferences(parts, options.knowledgeBaseId);
  const placed = withClozesOnTheirWords(text, named, (item) => wordsFor([item], options.knowledgeBaseId));
  return joinedParts([...placed, ...(end ? [{ text: [withText(last!, end)] }] : [])]);
}

function blankAtEnd(text: RichText): string {
  const last = text.at(-1);
  return last !== undefined && canBeCut(last) ? (/(?<=\S)\s+$/.exec(textOfItem(last)!)?.[0] ?? "") : "";
}

/** A reference whose words were sent as others, such as with a capital, leads where it did. */
function withNamedReferences(parts: readonly ComparedPart[], knowledgeBaseId: string): ComparedPart[] {
  const left = [...parts];
  for (const gone of parts) {
    const [item] = gone.text;
    if (gone.change !== "removed" || !RichTextStore.isRichTextZibReferenceItem(item)) continue;
    const name = wordsFor([item], knowledgeBaseId).trim();
    const names = [name, name.charAt(0).toUpperCase() + name.slice(1)];
    for (const [i, { change, text }] of left.entries()) {
      const words = change === "added" && canBeCut(text[0]!) ? textOfItem(text[0])! : "";
      const place = findWordMatches(words, name).find(({ start, end }) => names.includes(words.slice(start, end)));
      if (!place) continue;
      const rest = [words.slice(0, place.start), words.slice(place.end)].map((part): ComparedPart[] =>
        part ? [{ change, text: [withText(text[0]!, part)] }] : [],
      );
      left.splice(i, 1, ...rest[0]!, { text: [item] }, ...rest[1]!);
      left.splice(left.indexOf(gone), 1);
      break;
    }
  }
  return left;
}

/** What has no words stays apart from those before it. */
function keepBlankBefore(parts: ComparedPart[]): void {
  const last = parts.at(-1);
  const isBlank = last?.change === "removed" && textOfItem(last.text[0])?.trim() === "";
  const before = parts.findLast(({ change }) => change !== "removed");
  if (isBlank && before && !/\s$/.test(textOfItem(before.text.at(-1)) ?? "")) parts.splice(-1, 1, { text: last.text });
}

interface Stays {
  /** What was sent for it: nothing for what was never shown. */
  sent: Word[];
  /** Letter by letter. Else for several words, or in another form. */
  isSame: boolean;
}

/** The words that stay. */
function keptWords(present: ReadText, shown: ReadText, sentFor: ReadonlyMap<Word, Word>) {
  const kept = new Map<Word, Stays>();
  /** What only stands for something else, such as for a picture. */
  const repeated: Word[] = [];
  for (const { after, before, isSame } of runsOf(present.words, shown.words)) {
    if (isSame) {
      for (const [i, word] of before.entries()) {
        const same = sentFor.get(after[i]!);
        if (same) kept.set(word, { sent: [same], isSame });
      }
      continue;
    }
    const same = after.flatMap((word) => sentFor.get(word) ?? []);
    if (before.length === 0) repeated.push(...same);
    else if (same.length === after.length) for (const word of before) kept.set(word, { sent: same, isSame });
  }
  return { kept, repeated };
}

/** References and formulas stay or go with all of their words. Where words have become one, that takes their place. */
function keepElementsWhole(given: {
  present: ReadText;
  sent: ReadText;
  kept: Map<Word, Stays>;
  shownFor: ReadonlyMap<Word, Word>;
}): void {
  const { kept, present, sent, shownFor } = given;
  const wordsIn = ({ words }: ReadText, element: PlacedItem) => words.filter((word) => word.element === element);
  const isFormula = (element: PlacedItem | undefined) =>
    typeof element?.item === "object" && element.item.i === RichTextElementKind.LATEX;
  for (const element of sent.items) {
    const own = wordsIn(sent, element);
    if (own.length === 0) continue;
    const keepers = [...kept].filter(([, stays]) => stays.sent.some((word) => own.includes(word)));
    const isWhole = own.every((word) => keepers.some(([, stays]) => stays.sent.includes(word)));
    const isNew = !shownFor.get(own[0]!)?.element && keepers.some(([word]) => !word.element);
    if (!isWhole || isNew) for (const [word] of keepers) kept.delete(word);
  }
  const isWhole = (element: PlacedItem, own: readonly Word[]) => {
    const isPlainNow = own.some((word) => {
      const [first] = kept.get(word)?.sent ?? [];
      return first && isFormula(element) && isFormula(shownFor.get(first)?.element) && !first.element;
    });
    if (isPlainNow || !own.every((word) => kept.has(word))) return false;
    const places = new Set(own.flatMap((word) => kept.get(word)!.sent.map(({ at }) => at)));
    // Nothing else was sent between them.
    return places.size === 0 || Math.max(...places) - Math.min(...places) + 1 === places.size;
  };
  // What shares a word with one that goes, as the "s" behind a reference, goes with it, and another element perhaps by that.
  for (let size = -1; size !== kept.size; ) {
    size = kept.size;
    for (const element of present.items) {
      const own = wordsIn(present, element);
      if (own.length === 0 || isWhole(element, own)) continue;
      const shared = new Set(own.flatMap((word) => kept.get(word)?.sent ?? []));
      for (const [word, { sent: words }] of kept) {
        if (own.includes(word) || words.some((each) => shared.has(each))) kept.delete(word);
      }
    }
  }
}

/** Words that only take the place of others within a cloze or a link belong to it, and so do those between two words of one. */
function marksOfAdded(parts: readonly ComparedPart[], next: Marks): Marks {
  const last = parts.findLastIndex(({ change, text: [item] }) => change !== "removed" && item !== "");
  const gone = parts.slice(last + 1).filter(({ text: [item] }) => textOfItem(item)?.trim() !== "");
  const around =
    gone.length > 0 ? gone.map(({ text: [item] }) => marksOf(item)) : [marksOf(parts[last]?.text[0]), next];
  const shared = marksOfPlace.filter(
    (mark) => around[0]![mark] && around.every((marks) => marks[mark] === around[0]![mark]),
  );
  return Object.fromEntries(shared.map((mark) => [mark, around[0]![mark]]));
}

function withSentMarks(item: RichTextItem, shown: Marks, sent: Marks): RichTextItem {
  // A cloze gets an id of its own each time that a text is read.
  const valueIn = (marks: Marks, mark: RichTextMark) => (mark === CLOZE ? mark in marks : marks[mark]);
  const changed = Object.values(RichTextMark).filter((mark) => valueIn(sent, mark) !== valueIn(shown, mark));
  if (changed.length === 0) return item;
  const gone = changed.filter((mark) => !sent[mark] && shownMarks.includes(mark));
  const come = changed.filter((mark) => sent[mark]);
  const kept = Object.entries(marksOf(item)).filter(([mark]) => !gone.includes(mark as RichTextMark));
  return withMarks(
    textElement(textOfItem(item)!, Object.fromEntries(kept)),
    Object.fromEntries(come.map((mark) => [mark, sent[mark]])),
  );
}

/** Those that it has stay as they are. */
function withMarks(item: RichTextItem, marks: Marks): RichTextItem {
  if (Object.keys(marks).length === 0) return item;
  if (typeof item === "string") return textElement(item, marks);
  return { ...marks, ...item } as RichTextItem;
}

function textElement(
  text: string,
  { i: _, text: __, ...marks }: Marks & { i?: unknown; text?: unknown },
): RichTextItem {
  return Object.keys(marks).length === 0 ? text : ({ ...marks, i: RichTextElementKind.TEXT, text } as RichTextItem);
}

const itemAt = (items: readonly PlacedItem[], place: number): RichTextItem | undefined =>
  items.find(({ from, to }) => place >= from && place < to)?.item;

/** What can't be cut comes whole, where it begins. */
const piecesOf = (items: readonly PlacedItem[], start: number, end: number): RichTextItem[] =>
  items.flatMap(({ item, from, to }) => {
    if (!canBeCut(item)) return from >= start && from < Math.max(end, start + 1) ? [item] : [];
    const part = textOfItem(item)!.slice(Math.max(start - from, 0), Math.max(end - from, 0));
    return part && to > start ? [withText(item, part)] : [];
  });

function joinedParts(parts: readonly ComparedPart[]): ComparedPart[] {
  const kept: { text: RichTextItem[]; change?: ComparedPart["change"] }[] = [];
  for (const { change, text } of parts) {
    const last = kept.at(-1);
    if (last && last.change === change) last.text.push(...text);
    else kept.push({ text: [...text], ...(change && { change }) });
  }
  return kept.map((part) => ({ ...part, text: joined(part.text) }));
}

/** Neighbours with the same marks are one. */
function joined(items: readonly RichTextItem[]): RichText {
  const kept: RichTextItem[] = [];
  for (const item of items) {
    if (item === "") continue;
    const last = kept.at(-1);
    const isSame =
      last !== undefined &&
      canBeCut(item) &&
      canBeCut(last) &&
      RichTextStore.equals([withText(last, "-")], [withText(item, "-")]);
    if (isSame) kept[kept.length - 1] = withText(last, textOfItem(last)! + textOfItem(item)!);
    else kept.push(item);
  }
  return kept;
}

/** A text that was written anew, with the references, links and formulas of another one wherever it names them. */
export function withNamedElements(written: RichText, before: RichText, knowledgeBaseId: string): RichText {
  const wordsOf = (item: RichTextItem) => wordsFor([item], knowledgeBaseId);
  const named = before
    .filter((item) => !isOnlyFormatted(item))
    .map((item) => ({ item, words: wordsOf(item) }))
    .sort((a, b) => b.words.length - a.words.length);
  const place = (text: RichText, { item, words }: (typeof named)[number]) =>
    text.flatMap((part) => (typeof part === "string" ? inPlaceOf(words, item, part) : [part]));
  return joined(named.reduce(place, written));
}

function inPlaceOf(words: string, item: RichTextItem, text: string): RichTextItem[] {
  let done = 0;
  const before = findWordMatches(text, words).flatMap(({ start, end }) => {
    const part = text.slice(done, start);
    done = end;
    return [part, item];
  });
  return [...before, text.slice(done)];
}

/** Pictures, drawings and recordings: no other words can name them. */
export const wordlessElementsOf = (text: RichText, knowledgeBaseId: string): RichText =>
  text.filter((item) => !isOnlyFormatted(item) && !wordsFor([item], knowledgeBaseId));

const isOnlyFormatted = (item: RichTextItem): boolean =>
  typeof item === "string" ||
  (RichTextStore.isRichTextTextItem(item) && !item[RichTextMark.INLINE_LINK] && !item[RichTextMark.INLINE_LINK_URL]);
