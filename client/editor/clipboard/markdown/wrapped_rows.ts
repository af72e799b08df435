import { fenceAround } from "#client/model/rich_text/markdown.ts";
import { indentOf } from "../line_nesting.ts";
import { rowsInCode } from "./code_fences.ts";
import { delimiter } from "./line_syntax.ts";
import { withLinksInPlace } from "./named_links.ts";
import { withFencesForPre, withoutElements } from "./page_elements.ts";

/** Rows of fewer letters are lines of their own: nobody wraps a text so early. */
const NARROWEST = 50;
/** Of wider rows, each is a thought that somebody has ended with Enter. */
const WIDEST = 120;
/** An address can't be broken, so its row says nothing about the width of the others. */
const LONG_WORD = /\S{40,}/;
const INDENT_OF_CODE = 4;

/** The signs with which a paragraph may begin. */
const itemSign = /^(?:[-*+•◦▪‣–]|\d{1,3}[.)]|\[\^[^\]\s]+\]:)\s+/;
const quoteSign = /^(?:>\s?)+/;
/** Of rows that are never part of a paragraph. */
const ownSign =
  /^(?:#{1,6}\s|\||\$\$|\\\[$|\[[^\]]+\]:|\\?\[!\w+\]|([-*_=])(?:\s*\1){2,}$|\\?<(?:!--|\/?(?:p|div|table|t[rdh]|h\d|br|hr|img|picture|source|details|summary|[uo]l|li|center|pre)\b))|\|$/i;
const todoSign = /^(?:\[[ xX]?\]|[☐☑☒])(?:\s|$)/;

interface Row {
  /** Without the signs before its words. */
  text: string;
  quote: string;
  indent: number;
  isItem: boolean;
  length: number;
  isAlone: boolean;
  /** Two blanks or a backslash say that the next row is another line. */
  hasBreak: boolean;
}

/**
 * Files for other programs wrap their paragraphs, mark code by its indentation, underline headings, and gather the addresses of
 * links at their end. Here each is one row, as people write a line.
 */
export function withoutWraps(text: string): string {
  const rows = withoutElements(withFences(withFencesForPre(text.split(/\r\n?|\n/))));
  const inCode = rowsInCode(rows);
  const joined: string[] = [];
  for (let at = 0; at < rows.length; at++) {
    const paragraph = [readRow(rows[at])];
    const goesOn = () => {
      const [first] = paragraph;
      const next = at + paragraph.length;
      if (next >= rows.length || inCode.has(at) || inCode.has(next) || first.isAlone || !first.text) return false;
      const row = readRow(rows[next]);
      const isPart = row.text !== "" && !row.isAlone && !row.isItem && !todoSign.test(row.text);
      if (isPart && row.quote === first.quote && row.indent < first.indent + INDENT_OF_CODE) paragraph.push(row);
      return paragraph.length === next - at + 1;
    };
    while (goesOn());
    const underline = rows[at + 1];
    if (paragraph.length === 1 && isUnderlined(paragraph[0], underline) && !inCode.has(at) && !inCode.has(at + 1)) {
      joined.push(`${underline.trim().startsWith("=") ? "#" : "##"} ${paragraph[0].text}`);
      at++;
      continue;
    }
    joined.push(...joinedRows(rows.slice(at, at + paragraph.length), paragraph));
    at += paragraph.length - 1;
  }
  return withLinksInPlace(joined).join("\n");
}

function readRow(row: string): Row {
  const quote = quoteSign.exec(row.trimStart())?.[0] ?? "";
  const content = row.trimStart().slice(quote.length).trimStart();
  const sign = itemSign.exec(content)?.[0] ?? "";
  const text = content.slice(sign.length).trim();
  const words = text.replace(/`[^`]*`/g, "");
  return {
    text,
    quote: quote.replace(/\s/g, ""),
    indent: indentOf(row) + sign.length,
    isItem: sign !== "",
    length: row.trimEnd().length,
    isAlone: ownSign.test(text) || delimiter.test(words),
    hasBreak: / {2}$/.test(row) || /(?<!\\)\\$/.test(row),
  };
}

const isUnderlined = ({ text, isItem, isAlone, quote }: Row, next = "") =>
  text !== "" && !isItem && !isAlone && !quote && /^ {0,3}(?:-{3,}|={3,})\s*$/.test(next);

function joinedRows(given: readonly string[], rows: readonly Row[]): string[] {
  const widthOf = (some: readonly Row[]) => Math.max(0, ...some.map(({ length }) => length));
  const usual = widthOf(rows.filter(({ text }) => !LONG_WORD.test(text)));
  const width = usual < NARROWEST ? widthOf(rows) : usual;
  const mayBeWrapped = width >= NARROWEST || rows[0].isItem;
  const isFull = ({ length }: Row, { text }: Row) => mayBeWrapped && length + 1 + firstWord(text).length > width;
  const runsOn = ({ length, text }: Row, next: Row) =>
    width >= NARROWEST && width <= WIDEST && length > width / 2 && !sentenceEnd.test(text) && isWithin.test(next.text);
  const isBroken = rows
    .slice(1)
    .map((row, i) => !onlyLinks.test(rows[i].text) && (isFull(rows[i], row) || runsOn(rows[i], row)));
  const broken = isBroken.filter(Boolean).length;
  const isProse = broken > 1 && 2 * broken >= isBroken.length;
  const output: string[] = [];
  for (const [i, row] of rows.entries()) {
    const before = rows[i - 1];
    const last = output.length - 1;
    // The longest row is always full. Two sentences in two rows may be two notes.
    const isWrapped =
      before &&
      (isBroken[i - 1]
        ? broken > 1 || !beginsAnew(before.text, row.text)
        : isProse && !sentenceEnd.test(before.text) && !onlyLinks.test(before.text));
    if (before?.hasBreak) output[last] = output[last].replace(/\\$/, "");
    if (!before || before.hasBreak || !(isWrapped || isLeftOpen(output[last], row.text))) output.push(given[i]);
    else output[last] = output[last].trimEnd() + blankBetween(output[last], row.text) + row.text;
  }
  return output;
}

const withoutBlanks = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}、。，！？]/u;
/** Nobody breaks the address of a link. */
const firstWord = (text: string) =>
  withoutBlanks.test(text[0]) ? text[0] : /^(?:!?\[[^\]]*\]\([^)\s]*\))?\S*/.exec(text)![0];
const sentenceEnd = /[.!?:;。！？…]["'”»)*_`]*$/;
const isWithin = /^[\p{Ll}\d`[(]/u;
/** Such rows are a list. */
const onlyLinks = /^(?:\[[^[\]]*\]\([^)\s]*\)\s*)+$/;
const blankBetween = (before: string, after: string) =>
  withoutBlanks.test(before.trimEnd().at(-1)!) && withoutBlanks.test(after[0]) ? "" : " ";
const beginsAnew = (before: string, after: string) => /[.!?:)]$/.test(before) && /^[^\p{L}]*\p{Lu}/u.test(after);

/** Whether a mark or the words of a link begin before the end of a row and end behind it. */
function isLeftOpen(before: string, after: string): boolean {
  if (/(?<!\\)\[[^\]]*$/.test(before) && /^[^[]*\][([]/.test(after)) return true;
  return ["**", "`"].some((sign) => before.split(sign).length % 2 === 0 && after.split(sign).length % 2 === 0);
}

/** Code that is only further in than the text around it, and behind a blank row, gets fences. */
function withFences(rows: readonly string[]): string[] {
  const inCode = rowsInCode(rows);
  const output: string[] = [];
  let isInList = false;
  const isCode = (row: string) => row.trim() !== "" && indentOf(row) >= INDENT_OF_CODE;
  for (let at = 0; at < rows.length; at++) {
    const row = rows[at];
    const isBehindBlank = at === 0 || rows[at - 1].trim() === "";
    if (inCode.has(at) || isInList || !isBehindBlank || !isCode(row)) {
      output.push(row);
      if (!inCode.has(at) && row.trim() !== "" && !/^\s/.test(row)) isInList = itemSign.test(row);
      continue;
    }
    let end = at;
    for (let next = at; next < rows.length && (isCode(rows[next]) || rows[next].trim() === ""); next++)
      if (isCode(rows[next])) end = next;
    const code = rows.slice(at, end + 1).map((each) => each.replace(/^(?:\t| {1,3}\t| {4})/, ""));
    const fence = fenceAround(code.join("\n"));
    output.push(fence, ...code, fence);
    at = end;
  }
  return output;
}
