import { listMarkerKind, listMarkerPrefix } from "#client/model/rich_text/list_markers.ts";
import type { CopiedLine } from "./copied_lines.ts";

/** What stands before an entry of a list, for patterns. It has no groups of its own. */
export const LIST_SIGN = "(?:[-*+•◦▪‣–]|\\d{1,3}[.)])";

/** Behind this number, our own Markdown files write 1 before each item: lines below it have no room for more digits. */
const LAST_WRITTEN = 99;

/**
 * To be called with all lines of a text, before `takeAnswersFromBelow`. `signs` are what stood before them as items of a list, such as
 * "3." and "+". Lists are counted anew here and show no other signs, so what a sign says beyond that comes back to the front of the
 * line's words, and a line with such a number is no list item. A list item without a sign is the next one, whatever its number.
 * `areSeen`: the signs are those that a reader saw there, and not a way to write lists.
 */
export function settleListSigns(
  lines: readonly CopiedLine[],
  signs: ReadonlyMap<CopiedLine, string>,
  { goesOnWithList = false, areSeen = false } = {},
): void {
  const levels = signs.size > 0 ? [{ level: lines, listDepth: 1 }] : [];
  for (let next = levels.pop(); next; next = levels.pop()) {
    const { level, listDepth } = next;
    const own = level.map((line) => signs.get(line) ?? (line.kind?.isListItem ? "" : undefined));
    const words = signsThatAreWords(own, goesOnWithList && level === lines);
    const keepsLetters = !showsLetters(own, listDepth);
    // "No. 1" must not become an A. Where an item says no number, it has that of the list.
    const keepsNumbers = areSeen && !own.includes("") && listMarkerKind(listDepth) !== "1";
    const isKept = (sign: string) => (keepsLetters && letterSign.test(sign)) || (keepsNumbers && numberSign.test(sign));
    for (const [at, line] of level.entries()) {
      if (own[at] && (words[at] || isKept(own[at]))) putBack(own[at], line);
      if (line.children.length > 0)
        levels.push({ level: line.children, listDepth: line.kind?.isListItem ? listDepth + 1 : 1 });
    }
  }
}

/** Such as "b)", "(b)" and "IV." */
const letterSign = /^\(?([a-z]+)[.)]$/i;
/** Such as "3." and "(3)" */
const numberSign = /^\(?(\d+)/;

/** Whether lists have the same letters here. A motion speaks of its "b)", which must not become a 2. */
function showsLetters(signs: readonly (string | undefined)[], listDepth: number): boolean {
  let place = 0;
  return signs.every((sign) => {
    place = sign === undefined ? 0 : place + 1;
    const letters = letterSign.exec(sign ?? "")?.[1];
    return !letters || `${letters.toUpperCase()}.` === listMarkerPrefix(place, listDepth);
  });
}

function putBack(sign: string, line: CopiedLine): void {
  const [first, ...rest] = line.key;
  if (first === undefined) line.key = [sign];
  else line.key = typeof first === "string" ? [`${sign} ${first}`, ...rest] : [`${sign} `, first, ...rest];
  const { isListItem: _, ...kind } = line.kind ?? {};
  if (Object.keys(kind).length > 0) line.kind = kind;
  else delete line.kind;
}

const signOfRow = new RegExp(`^\\s*(${LIST_SIGN})\\s+`);

/** The same for rows that stay a text. None of them is blank. */
export function withoutListSigns(rows: readonly string[]): string[] {
  const found = rows.map((row) => signOfRow.exec(row));
  const areWords = signsThatAreWords(found.map((sign) => sign?.[1]));
  return rows.map((row, at) => (areWords[at] ? row : row.slice(found[at]?.[0].length ?? 0)));
}

/**
 * Of the signs of rows that follow each other, for each whether it says more than that there is a list: a number that isn't its place,
 * and plus and minus side by side. All numbers of a list stay or go together, or "1. May, 3. October" would lose one of its days.
 */
function signsThatAreWords(signs: readonly (string | undefined)[], goesOnWithList = false): boolean[] {
  const isBalance = signs.includes("+") && signs.some((sign) => sign === "-" || sign === "–");
  const areWords = signs.map((sign) => isBalance && sign !== undefined && /^[-+–]$/.test(sign));
  const isNumbered = (at: number) => signs[at] === "" || numberSign.test(signs[at] ?? "");
  for (let from = 0; from < signs.length; from++) {
    let end = from;
    while (end < signs.length && isNumbered(end)) end++;
    const numbers = signs.slice(from, end).map((sign) => Number(numberSign.exec(sign!)?.[1]));
    const said = goesOnWithList && from === 0 ? numbers.findIndex((number) => !Number.isNaN(number)) : -1;
    if (!countUp(numbers, said < 0 ? 1 : numbers[said] - said)) areWords.fill(true, from, end);
    from = end;
  }
  return areWords;
}

/** Markdown may also write 1 before all of them. */
function countUp(numbers: readonly number[], first: number): boolean {
  const isInPlace = (number: number, at: number) =>
    Number.isNaN(number) || number === first + at || (number === 1 && at >= LAST_WRITTEN);
  return numbers.every(isInPlace) || numbers.every((number) => number === 1);
}
