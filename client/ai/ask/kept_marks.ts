import type { ComparedPart } from "#client/editor/outline/view/proposed_edits.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import { type RichText, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { findWordMatches } from "../concepts/index/term_places.ts";
import { wordChanges } from "./word_changes.ts";

/** What a model gets of a text. The name of a private note is none of it, and so stays as a picture does. */
export const wordsFor = (text: RichText | null | undefined, knowledgeBaseId: string): string =>
  RichTextStore.toStringWithoutMedia(text, { knowledgeBaseId, hidesZib: hidesPrivate(knowledgeBaseId) });

/**
 * A text with other words. What stays the same keeps its formats, references, clozes and images, and with them its cards; only what
 * is new is plain.
 */
export function withOtherWords(text: RichText, words: string, knowledgeBaseId: string): RichText {
  const wordsOf = (item: RichTextItem) => wordsFor([item], knowledgeBaseId);
  const changes = changesOf(text.map(wordsOf).join(""), words);
  const changed: RichTextItem[] = [];
  let start = 0;
  for (const item of text) {
    const own = wordsOf(item);
    const end = start + own.length;
    changed.push(changes.takeAdded(start));
    const canBeCut = typeof item === "string" || RichTextStore.isRichTextTextItem(item);
    // A picture has no words that could have gone. A reference goes with any of its own.
    if (!canBeCut && changes.isWhole(start, end)) changed.push(item);
    else {
      for (let from = start; from < end; ) {
        const to = changes.nextAddition(from + 1, end);
        const part = changes.kept(own.slice(from - start, to - start), from);
        changed.push(typeof item === "string" || !canBeCut || part === "" ? part : { ...item, text: part });
        if (to < end) changed.push(changes.takeAdded(to));
        from = to;
      }
    }
    start = end;
  }
  changed.push(changes.takeAdded(start));
  return joined(changed);
}

/** What `withOtherWords` changes, for who is to see it. */
export function comparedWords(text: RichText, words: string, knowledgeBaseId: string): ComparedPart[] {
  const wordsOf = (item: RichTextItem) => wordsFor([item], knowledgeBaseId);
  const changes = changesOf(text.map(wordsOf).join(""), words);
  const parts: ComparedPart[] = [];
  const add = (item: RichTextItem, change?: ComparedPart["change"]) => {
    if (item !== "") parts.push({ text: [item], ...(change && { change }) });
  };
  let start = 0;
  for (const item of text) {
    const own = wordsOf(item);
    const end = start + own.length;
    const isOfText = typeof item === "string" || RichTextStore.isRichTextTextItem(item);
    if (!isOfText) {
      add(changes.takeAdded(start), "added");
      const isKept = changes.isWhole(start, end);
      add(item, isKept ? undefined : "removed");
      if (!isKept) add(changes.kept(own, start), "added");
    }
    for (let from = start; from < end; ) {
      add(changes.takeAdded(from), "added");
      const to = changes.nextChange(from + 1, end);
      const part = own.slice(from - start, to - start);
      // Nobody sees a space that goes at the end.
      const isKept = changes.isWhole(from, to) || part.trim() === "";
      if (isOfText) add(typeof item === "string" ? part : { ...item, text: part }, isKept ? undefined : "removed");
      from = to;
    }
    start = end;
  }
  add(changes.takeAdded(start), "added");
  return parts;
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

/** By their places in the text of before. */
function changesOf(before: string, after: string) {
  const isKept = new Uint8Array(before.length);
  const added = new Map<number, string>();
  let at = 0;
  for (const change of wordChanges(before, after)) {
    if (change.added) added.set(at, (added.get(at) ?? "") + change.value);
    else {
      if (!change.removed) isKept.fill(1, at, at + change.value.length);
      at += change.value.length;
    }
  }
  return {
    isWhole: (start: number, end: number) => isKept.subarray(start, end).every(Boolean),
    kept: (part: string, start: number) =>
      part
        .split("")
        .filter((_, i) => isKept[start + i])
        .join(""),
    /** Each is handed out once: a picture and the words behind it begin at the same place. */
    takeAdded(place: number): string {
      const text = added.get(place) ?? "";
      added.delete(place);
      return text;
    },
    /** Where other words are added, or where kept ones end or begin. */
    nextChange(from: number, end: number): number {
      for (let place = from; place < end; place++) {
        if (added.has(place) || isKept[place] !== isKept[place - 1]) return place;
      }
      return end;
    },
    nextAddition(from: number, end: number): number {
      for (let place = from; place < end; place++) if (added.has(place)) return place;
      return end;
    },
  };
}

function joined(items: readonly RichTextItem[]): RichText {
  const kept: RichTextItem[] = [];
  for (const item of items) {
    if (item === "") continue;
    if (typeof item === "string" && typeof kept.at(-1) === "string") kept.push((kept.pop() as string) + item);
    else kept.push(item);
  }
  return kept;
}
