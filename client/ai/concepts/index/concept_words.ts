/** A term in a text, between two places. */
export interface ConceptOccurrence {
  text: string;
  start: number;
  end: number;
}

const WORD = /[^\s→←↔―↕↑↓]+/g;
const SIGNS_BEHIND = /[.,;:!?)\]}"'`]+$/;

/** The words of a text that name something known, with the signs behind them left out. */
export function scanWordsForConcepts(text: string, isKnown: (word: string) => boolean): ConceptOccurrence[] {
  return [...text.matchAll(WORD)].flatMap(({ 0: run, index }) => {
    const word = run.replace(SIGNS_BEHIND, "");
    return word && isKnown(word) ? [{ text: word, start: index, end: index + word.length }] : [];
  });
}

/** Each term once, where it comes first. Of two that overlap, the one that reaches further back stays. */
export function firstMentions(text: string, found: readonly ConceptOccurrence[]): ConceptOccurrence[] {
  const byName = new Map<string, ConceptOccurrence>();
  for (const each of found) {
    const name = each.text.toLowerCase();
    if (!byName.has(name)) byName.set(name, each);
  }
  const fromTheEnd = [...byName.values()].sort((a, b) => b.end - a.end || a.start - b.start);
  let limit = Number.POSITIVE_INFINITY;
  return fromTheEnd
    .filter(({ start, end }) => {
      if (end > limit || !isWhole(text, start, end)) return false;
      limit = start;
      return true;
    })
    .reverse();
}

const isWhole = (text: string, start: number, end: number) =>
  !/[\p{L}\p{N}_]$/u.test(text.slice(Math.max(0, start - 2), start)) &&
  !/^[\p{L}\p{N}_]/u.test(text.slice(end, end + 2));
