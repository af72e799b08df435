/** Characters that a row shows before the first match. */
const SHOWN_BEFORE = 40;
const LONGEST_EXCERPT = 300;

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
    end = to;
  };
  for (const { index, 0: match } of matchesIn(text, query)) {
    add(index, false);
    add(index + match.length, true);
  }
  add(text.length, false);
  return parts;
}

/** The part of a long text that shows why it was found. */
export function excerpt(text: string, query: string): string {
  const [first] = matchesIn(text, query);
  const isFarAway = first && first.index > SHOWN_BEFORE;
  const start = isFarAway ? text.indexOf(" ", first.index - SHOWN_BEFORE) + 1 : 0;
  return (start > 0 ? "…" : "") + text.slice(start, start + LONGEST_EXCERPT);
}

function matchesIn(text: string, query: string): RegExpExecArray[] {
  const words = fold(query)
    .split(/[\s"“”„]+/)
    .filter(Boolean)
    .map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  if (words.length === 0) return [];
  // Scripts without blanks have no beginnings of words.
  return [...fold(text).matchAll(new RegExp(`(?<![a-z0-9])(?:${words.join("|")})`, "g"))];
}

/** Without accents and capitals, and of the same length. */
function fold(text: string): string {
  return text.replace(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize("NFD")[0]).toLowerCase();
}
