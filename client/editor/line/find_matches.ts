import { textOfItem } from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { foldTypedSigns, toSearchable } from "#client/runtime/values/remove_diacritics.ts";

export interface Match {
  from: number;
  to: number;
  /** Only a part of a sign was sought, such as one "s" of "ß". */
  isInSign?: boolean;
}

export interface FindOptions {
  /** What is found will be replaced: blanks count, and capitals and rare signs that were typed mean themselves. */
  isForReplacing?: boolean;
}

const isAccent = /[\u0300-\u036f\u3099\u309a]/;

/** More in one line would only cost time. */
const MOST_MATCHES = 1000;

/**
 * Where the words stand in a text, whatever their case and accents. Each sign is compared on its own, so that the answer
 * counts in the text as it is: without its accents a text can be shorter, or longer.
 */
export function findMatches(text: string, query: string, { isForReplacing }: FindOptions = {}): Match[] {
  // Where "Mara" gets another name, a marathon stays one.
  const inCase = isForReplacing && query !== query.toLowerCase() ? asItIs : inLowerCase;
  const fold = isForReplacing ? foldForReplacing(query, inCase) : foldForFinding;
  const sought = isForReplacing ? fold(query) : fold(query).trim();
  if (!sought.trim()) return [];
  const starts: number[] = [];
  let compared = "";
  let at = 0;
  for (const sign of text) {
    // Taking signs apart costs much, and most texts have none that could be.
    const signs = sign < "\u0080" ? inCase(sign) : fold(sign);
    for (let i = 0; i < signs.length; i++) starts.push(at);
    compared += signs;
    at += sign.length;
  }
  starts.push(text.length);
  const matches: Match[] = [];
  for (let found = compared.indexOf(sought); found >= 0 && matches.length < MOST_MATCHES; ) {
    const end = found + sought.length;
    // Where a sign consists of several, the match takes in all of it.
    const isWithinSign = starts[end] === starts[end - 1];
    const to = isWithinSign ? starts.find((start) => start > starts[end])! : starts[end];
    // In files from a Mac, accents are signs of their own.
    const isInSign = isWithinSign || starts[found] === starts[found - 1] || isAccent.test(compared.charAt(end));
    // With a part of a sign, the rest would go too.
    if (!isInSign || !isForReplacing) matches.push({ from: starts[found], to, ...(isInSign && { isInSign }) });
    found = compared.indexOf(sought, end);
  }
  return matches;
}

/** Counted as positions in rich text are. References and the like stay whole: nothing in them is found. */
export function findMatchesInRichText(richText: RichText, query: string, options?: FindOptions): Match[] {
  return findMatches(richText.map((item) => textOfItem(item) ?? "\uFFFC").join(""), query, options);
}

/** As texts are compared when somebody looks for words in them. Web pages have blanks and hyphens that nobody types. */
export function foldForFinding(text: string): string {
  return toSearchable(text)
    .replace(/\p{Zs}/gu, " ")
    .replace(/\p{Cf}/gu, "")
    .replace(/[“”„«»]/g, '"');
}

const asItIs = (text: string): string => text;
const inLowerCase = (text: string): string => text.toLowerCase();

/**
 * "schon" is another word than "schön", and "lata" than "łata". Printed quotes and the like mean themselves only if they were typed.
 * Signs without words and numbers always do: where "'" becomes a stress mark, "kʼa" and ‘go’ stay.
 */
function foldForReplacing(query: string, inCase: (text: string) => string): (text: string) => string {
  // In small letters, "İ" has a dot too many.
  const exact = (text: string) => inCase(text).normalize("NFD").replaceAll("i\u0307", "i");
  const fold = (text: string) => exact(text).replace(/[^ıłøđðæ]+/g, foldTypedSigns);
  return /[\p{L}\p{N}]/u.test(query) && fold(query) === exact(query) ? fold : exact;
}
