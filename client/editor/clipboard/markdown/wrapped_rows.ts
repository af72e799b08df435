import { indentOf } from "../line_nesting.ts";
import { type Block, blocksOf, itemSign } from "./blocks.ts";
import { delimiter } from "./line_syntax.ts";
import { withLinksInPlace } from "./named_links.ts";
import { withoutElements } from "./page_elements.ts";

/** Rows of fewer letters are lines of their own: nobody wraps a text so early. */
const NARROWEST = 50;
/** Of wider rows, each is a thought that somebody has ended with Enter. */
const WIDEST = 120;
/** An address can't be broken, so its row says nothing about the width of the others. */
const LONG_WORD = /\S{40,}/;
const INDENT_OF_CODE = 4;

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
export function withoutWraps(text: string): Block[] {
  const blocks = withoutElements(blocksOf(text.split(/\r\n?|\n/), true));
  const joined: Block[] = [];
  /** Of the entry of a list that came last since the last heading. */
  let number: number | undefined;
  for (let at = 0; at < blocks.length; at++) {
    const block = blocks[at];
    if (typeof block !== "string") {
      joined.push(block);
      continue;
    }
    number = /^#{1,6}\s/.test(block) ? undefined : (numberOf(block) ?? number);
    const paragraph = [readRow(block)];
    const [first] = paragraph;
    const next = () => blocks[at + paragraph.length];
    for (let row = next(); typeof row === "string" && !first.isAlone && first.text; row = next()) {
      const below = blocks[at + paragraph.length + 1];
      const isNext = number !== undefined && numberOf(row) === number + 1;
      const isFurtherLeft = indentOf(row) < indentOf(block);
      const isAmongItems = isNext || isFurtherLeft || (typeof below === "string" && readRow(below).isItem);
      const mayBeDay = !first.isItem && !isAmongItems;
      const read = readRow(row, mayBeDay);
      const isPart = read.text !== "" && !read.isAlone && !read.isItem && !todoSign.test(read.text);
      if (!isPart || read.quote !== first.quote || read.indent >= first.indent + INDENT_OF_CODE) break;
      paragraph.push(read);
    }
    const underline = next();
    if (paragraph.length === 1 && typeof underline === "string" && isUnderlined(first, underline)) {
      joined.push(`${underline.trim().startsWith("=") ? "#" : "##"} ${first.text}`);
      number = undefined;
      at++;
      continue;
    }
    joined.push(...joinedRows(blocks.slice(at, at + paragraph.length) as string[], paragraph));
    at += paragraph.length - 1;
  }
  return withLinksInPlace(joined);
}

/** "3. October", where a sentence may go on. Only 1 begins a list there, as Markdown has it, or several items. */
const dayInSentence = /^(?!1[.)])\d/;

function numberOf(row: string): number | undefined {
  const sign = /^\s*(?:>\s?)*(\d{1,3})[.)]\s/.exec(row)?.[1];
  return sign === undefined ? undefined : Number(sign);
}

function readRow(row: string, mayBeDay = false): Row {
  const quote = quoteSign.exec(row.trimStart())?.[0] ?? "";
  const content = row.trimStart().slice(quote.length).trimStart();
  const sign = mayBeDay && dayInSentence.test(content) ? "" : (itemSign.exec(content)?.[0] ?? "");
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

const isUnderlined = ({ text, isItem, isAlone, quote }: Row, next: string) =>
  text !== "" && !isItem && !isAlone && !quote && /^ {0,3}(?:-{3,}|={3,})\s*$/.test(next);

/** How the rows of a list begin that has no other signs: with dates, times, numbers, or marked words and a colon. */
const marksOfRows = [
  /^\d{4}-\d\d?-\d\d?\b|^\d\d?([./])\d\d?\1(?:\d\d){1,2}\b/,
  /^\d\d?[:.]\d\d\b/,
  /^\d+\b/,
  /^([*_]{1,3}|`)[^*_`]+(?::\1|\1:)/,
];

/** Whether somebody has ended each of them with Enter. */
function areOwnLines(rows: readonly Row[]): boolean {
  const areSentences =
    !rows[0].isItem &&
    rows.every(({ text }, i) => fullStop.test(text) && (i === 0 || beginsAnew(rows[i - 1].text, text)));
  const [first, ...others] = rows.map(({ text }) => marksOfRows.findIndex((mark) => mark.test(text)));
  return areSentences || (first >= 0 && others.every((mark) => mark === first));
}

const signsOfAnswers = [[..."abcdefghijklmnopqrstuvwxyz"], "i ii iii iv v vi vii viii ix x".split(" ")];

/** Answers to choose from, and lists within others. Behind "a." comes "b.": alone, such a sign may begin "z. B.", or a name. */
function rowsOfAnswers(rows: readonly Row[]): Set<Row> {
  const found = new Set<Row>();
  for (const signs of signsOfAnswers) {
    const begun: Row[] = [];
    for (const row of rows) {
      const sign = /^\(?([a-z]+)[.)]\s/i.exec(row.text)?.[1] ?? "";
      const at = signs.indexOf(sign.toLowerCase());
      if (at === 0) begun.length = 0;
      if (at === begun.length && begun.push(row) > 1) for (const each of begun) found.add(each);
    }
  }
  return found;
}

function joinedRows(given: readonly string[], rows: readonly Row[]): string[] {
  if (rows.length > 1 && areOwnLines(rows))
    return given.map((row, i) => (rows[i].hasBreak ? row.replace(/\\$/, "") : row));
  const widthOf = (some: readonly Row[]) => Math.max(0, ...some.map(({ length }) => length));
  const usual = widthOf(rows.filter(({ text }) => !LONG_WORD.test(text)));
  const width = usual < NARROWEST ? widthOf(rows) : usual;
  const mayBeWrapped = width >= NARROWEST || rows[0].isItem;
  const isFull = ({ length }: Row, { text }: Row) => mayBeWrapped && length + 1 + firstWord(text).length > width;
  const runsOn = ({ length, text }: Row, next: Row) =>
    width >= NARROWEST && width <= WIDEST && length > width / 2 && !sentenceEnd.test(text) && isWithin.test(next.text);
  const answers = rowsOfAnswers(rows);
  const isBroken = rows
    .slice(1)
    .map(
      (row, i) => !answers.has(row) && !onlyLinks.test(rows[i].text) && (isFull(rows[i], row) || runsOn(rows[i], row)),
    );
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
    if (!before || before.hasBreak || answers.has(row) || !(isWrapped || isLeftOpen(output[last], row.text)))
      output.push(given[i]);
    else output[last] = output[last].trimEnd() + blankBetween(output[last], row.text) + row.text;
  }
  return output;
}

const withoutBlanks = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}、。，！？]/u;
/** Nobody breaks the address of a link. */
const firstWord = (text: string) =>
  withoutBlanks.test(text[0]) ? text[0] : /^(?:!?\[[^\]]*\]\([^)\s]*\))?\S*/.exec(text)![0];
const fullStop = /[.!?。！？…]["'”»)*_`]*$/;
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
