import { editDistance } from "#client/runtime/values/edit_distance.ts";
import { getSentenceRanges } from "#client/runtime/values/sentences.ts";
import type { TextRange } from "./text_layout.ts";

export interface PageText {
  page: number;
  text: string;
}

interface FinderOptions {
  fuzzySearchAllPages?: boolean;
}

/** Pages before and behind the hint that are searched for a sentence that is written a little differently. */
const PAGES_AROUND_HINT = 20;
const PAGES_WITHOUT_HINT = 40;
/** Of the sentence's length. What differs more is another sentence. */
const MOST_DIFFERENT = 0.6;
const LETTERS_OF_CONTEXT = 40;

/** On which page each sentence stands. Of one that stands on several, the last. */
export function findPagesForSentences(
  pageTexts: readonly PageText[],
  sentences: readonly string[],
  hintPage: number | undefined,
  { fuzzySearchAllPages = false }: FinderOptions = {},
): (number | undefined)[] {
  const pages = pageTexts.map(({ page, text }) => ({ page, sentences: sentencesOf(text) }));
  const exact = new Map(pages.flatMap(({ page, sentences }) => sentences.map((each) => [each, page])));
  const from = hintPage === undefined ? 0 : Math.max(0, hintPage - PAGES_AROUND_HINT - 1);
  const to = hintPage === undefined ? PAGES_WITHOUT_HINT : hintPage + PAGES_AROUND_HINT;
  const candidates = fuzzySearchAllPages ? pages : pages.slice(from, to);
  return sentences.map((wanted) => {
    const page = exact.get(wanted);
    if (page !== undefined) return page;
    let least = MOST_DIFFERENT * Math.max(wanted.length, 1);
    let found: number | undefined;
    for (const candidate of candidates) {
      for (const sentence of candidate.sentences) {
        const distance = editDistance(wanted, sentence, least);
        if (distance > least || (distance === least && found !== undefined)) continue;
        least = distance;
        found = candidate.page;
      }
    }
    return found;
  });
}

/** What stands around a sentence where it is cited. */
export interface SentenceContext {
  contextBefore?: string;
  contextAfter?: string;
}

/** Where in the text the sentence stands that is most like this one. Of several that are the same, the context tells which. */
export function closestSentence(text: string, wanted: string, context: SentenceContext = {}): TextRange | undefined {
  const sentence = wanted.trim();
  const same = sentence ? placesOf(text, sentence) : [];
  if (same.length > 0) {
    const differences = same.map((range) => differenceOfContext(text, range, context));
    return same[differences.indexOf(Math.min(...differences))];
  }
  let least = MOST_DIFFERENT * Math.max(sentence.length, 1);
  let found: TextRange | undefined;
  for (const range of getSentenceRanges(text)) {
    const distance = editDistance(sentence, text.slice(range.start, range.end).trim(), least);
    if (distance > least || (distance === least && found)) continue;
    least = distance;
    found = range;
  }
  return found;
}

function placesOf(text: string, sentence: string): TextRange[] {
  const places: TextRange[] = [];
  for (let start = text.indexOf(sentence); start !== -1; start = text.indexOf(sentence, start + 1)) {
    places.push({ start, end: start + sentence.length });
  }
  return places;
}

function differenceOfContext(text: string, { start, end }: TextRange, context: SentenceContext): number {
  const before = context.contextBefore?.trim().slice(-LETTERS_OF_CONTEXT) ?? "";
  const after = context.contextAfter?.trim().slice(0, LETTERS_OF_CONTEXT) ?? "";
  const textBefore = text.slice(0, start).trimEnd();
  const textAfter = text.slice(end).trimStart();
  return (
    editDistance(before, textBefore.slice(textBefore.length - before.length)) +
    editDistance(after, textAfter.slice(0, after.length))
  );
}

const sentencesOf = (text: string) =>
  getSentenceRanges(text)
    .map(({ start, end }) => text.slice(start, end).trim())
    .filter(Boolean);
