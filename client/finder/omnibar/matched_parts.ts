import { findMatches, type Match } from "#client/editor/line/find_matches.ts";

/** Characters that a row shows before the first match. */
const SHOWN_BEFORE = 40;
/** More than most rows have room for. Every further match would be an element of its own. */
const LONGEST_EXCERPT = 160;

export interface TextPart {
  text: string;
  start: number;
  isMatch: boolean;
}

/** Cuts the text into what the query has found, beginnings of words, and what lies between. */
export function findMatchedParts(text: string, query: string): TextPart[] {
  const parts: TextPart[] = [];
  let end = 0;
  const add = (to: number, isMatch: boolean) => {
    if (to > end) parts.push({ text: text.slice(end, to), start: end, isMatch });
    end = Math.max(end, to);
  };
  for (const { from, to } of beginningsOfWords(text, query)) {
    add(from, false);
    add(to, true);
  }
  add(text.length, false);
  return parts;
}

/** The part of a long text that shows why it was found. */
export function excerpt(text: string, query: string): string {
  const [first] = beginningsOfWords(text, query);
  let start = 0;
  if (first && first.from > SHOWN_BEFORE) {
    const blank = text.indexOf(" ", first.from - SHOWN_BEFORE);
    // Some scripts have no blanks, and neither has an address.
    start = blank >= 0 && blank < first.from ? blank + 1 : first.from;
  }
  const end = start + LONGEST_EXCERPT;
  return (start > 0 ? "…" : "") + text.slice(start, end) + (end < text.length ? "…" : "");
}

function beginningsOfWords(text: string, query: string): Match[] {
  return (
    query
      .split(/[\s"“”„]+/)
      .flatMap((word) => findMatches(text, word))
      // Two units hold any character.
      .filter(({ from }) => !/[\p{Script=Latin}\p{N}]$/u.test(text.slice(Math.max(from - 2, 0), from)))
      .sort((one, other) => one.from - other.from)
  );
}
