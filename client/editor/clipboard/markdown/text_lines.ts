import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { ImportOptions } from "../import_options.ts";
import type { LineKind } from "../line_kind.ts";
import { BELOW_HEADINGS, indentOf, LineNesting } from "../line_nesting.ts";
import { LIST_SIGN, settleListSigns } from "../list_signs.ts";
import { type Block, blocksOf, cellsOf } from "./blocks.ts";
import { readCallout } from "./callouts.ts";
import { lineOf, takeAnswersFromBelow } from "./line_syntax.ts";
import { readMarkdown } from "./markdown.ts";
import { withLinksInPlace } from "./named_links.ts";
import { GUARD, type ReadingOptions } from "./reading.ts";
import { replaceInWords } from "./words.ts";

interface TextOptions extends ImportOptions, Pick<ReadingOptions, "isPasted"> {
  /** The lines come into a list that has begun already. */
  goesOnWithList?: boolean;
}

/**
 * Cuts a text into lines. Indentation makes levels; headings, lists, to-dos, quotes, tables, formulas and blocks of code are
 * read as Markdown writes them. What a list belongs to is the line before it.
 */
export async function textToLineTree(
  text: string | readonly Block[],
  { goesOnWithList, ...options }: TextOptions = {},
): Promise<CopiedLine[]> {
  const slices = new TimeSlices();
  const nesting = new LineNesting();
  const all: CopiedLine[] = [];
  const tables: CopiedLine[] = [];
  const signs = new Map<CopiedLine, string>();
  const answers = new ExamAnswers();
  const given = typeof text === "string" ? blocksOf(text.split(/\r\n?|[\n\u2028\u2029]/)) : text;
  const blocks = withFootnotesInPlace(withLinksInPlace(given));
  const rowAt = (at: number) => {
    const block = blocks[at] ?? "";
    return typeof block === "string" ? block.trim() : "";
  };
  const rowsOfMoves = options.isPasted ? rowsThatCountOn(blocks) : undefined;
  const isOnlyRow = blocks.filter((block) => typeof block !== "string" || block.trim() !== "").length === 1;
  let isInCallout = false;
  let isInQuote = false;
  let isLimit = false;
  let calloutLevel: number | undefined;
  for (let at = 0; at < blocks.length; at++) {
    const block = blocks[at];
    const solid = typeof block === "string" ? undefined : block;
    const row = typeof block === "string" ? block : block.start;
    if (!solid && row.trim() === "") isInCallout = false;
    if (!solid && isWithoutContent(row.trim())) continue;
    isInQuote &&= rowAt(at - 1).startsWith(">");
    const goesOn: boolean = isLimit && rowAt(at - 1) !== "";
    isLimit = !!options.isPasted && !isInQuote && limitSign.test(row.trim());
    isLimit &&= goesOn || isOnlyRow || isLimitAt(at, rowAt);
    const read: ReadRow = rowsOfMoves?.has(at)
      ? { content: row.trim(), kind: {} }
      : withoutLineSigns(row.trim(), isLimit);
    const { kind, sign } = read;
    isInQuote = kind.isQuote === true;
    const isItem = sign !== undefined;
    const callout = kind.isQuote && !solid ? readCallout(read.content) : undefined;
    isInCallout &&= row.trimStart().startsWith(">") && !callout;
    const indent = indentOf(row) + (/^\s*(?:>\s?)+(\s*)/.exec(row)?.[1].length ?? 0);
    // One may stand in another one.
    const quotes = callout || isInCallout ? (/^\s*(?:>\s?)+/.exec(row)?.[0].split(">").length ?? 0) : 0;
    const depthOfAnswer = answers.depthOf(read, indent);
    const level =
      BELOW_HEADINGS +
      indent +
      (isItem ? 0.5 : depthOfAnswer && 0.7 + 0.05 * depthOfAnswer) +
      0.25 * (Math.max(0, quotes - 2) + (isInCallout ? 1 : 0));
    // A list behind a callout belongs to none of the lines in it.
    if (callout && quotes <= 2) calloutLevel = level;
    else if (calloutLevel !== undefined && !kind.isQuote) {
      if (isItem && level < calloutLevel + 1) nesting.leave(calloutLevel);
      calloutLevel = undefined;
    }
    if (callout || isInCallout) delete kind.isQuote;
    let { content } = read;
    if (callout) {
      kind.callout = callout.icon;
      const next = withoutLineSigns(rowAt(at + 1));
      const isBelow = !callout.words && next.kind.isQuote && next.sign === undefined && next.content !== "";
      if (isBelow) at++;
      content = isBelow ? next.content : callout.words || callout.name;
      isInCallout = true;
    }
    const table = options.hasTables && !isItem && !solid ? readTable(blocks, at, options) : undefined;
    if (solid) {
      const { rest } = solid;
      // The blocks of a file are read twice.
      const own = { ...solid.line, children: [] };
      // Behind a formula may stand words, or the back of its card.
      const line = rest.trim() ? lineOf([...own.key, rest], own.kind, { ...options, hasNote: true }) : own;
      if (kind.isListItem) line.kind = { ...line.kind, isListItem: true };
      // A number would be a part of the code.
      if (isItem && line.kind?.codeLanguage === undefined) signs.set(line, sign);
      nesting.add(line, level);
    } else if (table) {
      nesting.add(table.line, level);
      tables.push(table.line);
      at = table.last;
    } else if (kind.isDivider) {
      nesting.add({ key: [], kind, children: [] }, level);
    } else {
      if (!isItem && /^={3,}$/.test(rowAt(at + 1))) kind.headingLevel = 1;
      // "|x + y|" may also stand alone.
      const isOfTable =
        isTableRow(content) &&
        !repeatedInSong.test(content) &&
        (/^\|\s/.test(content) || [at - 1, at + 1].some((other) => isTableRow(rowAt(other))));
      const words = isOfTable ? cellsOf(content).join(" | ") : content;
      const line = lineOf([words], kind, { ...options, hasNote: true, guardsSigns: true });
      // A heading in a list stays in its place there.
      nesting.add(line, isItem ? level : (kind.headingLevel ?? level), { isTableRow: isOfTable });
      if (isItem) signs.set(line, sign);
      all.push(line);
    }
    await slices.pause();
  }
  settleListSigns(nesting.lines, signs, { goesOnWithList });
  all.forEach(takeAnswersFromBelow);
  nameFootnotesAgain([...all, ...tables]);
  return blocks.some((block) => typeof block === "string" && block.includes("\\"))
    ? withoutGuards(nesting.lines)
    : nesting.lines;
}

/** A footnote is one note. Where it is named once more, that is shown too. */
function nameFootnotesAgain(lines: readonly CopiedLine[]): void {
  const ids = new Map(
    lines.flatMap(({ kind }) => (kind?.footnotes ?? []).map(({ id, key }) => [String(key[0]).split(":")[0], id])),
  );
  if (ids.size === 0) return;
  const withNotes = (text: RichText): RichText =>
    text.flatMap((item) => {
      if (typeof item !== "string" || !item.includes("[^")) return [item];
      const parts = item.split(/(\[\^[^\]\s]+\])/).filter((part) => part !== "");
      return parts.map((part) =>
        ids.has(part) ? { i: RichTextElementKind.ZIB, _id: ids.get(part)!, pin: true } : part,
      );
    });
  for (const line of lines) {
    line.key = withNotes(line.key);
    if (line.value) line.value = withNotes(line.value);
    const table = line.kind?.table?.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => withNotes([cell].flat())),
    }));
    if (table) line.kind = { ...line.kind, table };
  }
}

const withoutGuards = (lines: CopiedLine[]): CopiedLine[] => JSON.parse(JSON.stringify(lines).replaceAll(GUARD, ""));

/** Also the rule below a heading or the head of a table, and what outliners note about a line for themselves. */
function isWithoutContent(row: string): boolean {
  if (/^(?:>*|={3,}|(?:<br ?\/?>\s*)+|id:: [\da-f-]{36}|collapsed:: (?:true|false)|logseq\.[\w.-]+:: .*)$/.test(row))
    return true;
  return row.includes("|") && row.includes("--") && /^[|:\s-]+$/.test(row);
}

const listSign = new RegExp(`^(${LIST_SIGN})(?:\\s+|$)`);
const quoteSign = /^>(?: >)*(?:\s+|$)/;

const limitSign = new RegExp(`^(?:${LIST_SIGN}\\s+)?>\\s+\\d(?!\\d*[.)]\\s)`);

/** "> 38 °C: call" among other rows, or alone, means more than 38. A quote stands apart, or goes on with words. */
function isLimitAt(at: number, rowAt: (at: number) => string): boolean {
  let next = at + 1;
  while (limitSign.test(rowAt(next))) next++;
  return !quoteSign.test(rowAt(next)) && (rowAt(at - 1) !== "" || rowAt(at + 1) !== "");
}

/** "Nf3", "N-KB3" and "QxP" in older books, "O-O" */
const chessMove = /[a-h][1-8]|-[KQRBN]+[1-8]|[KQRBNP]x[KQRBNP]|\b(?:O-O|0-0)\b/;

/**
 * A chess game counts its moves within its rows: "1. e4 e5 2. Nf3 Nc6 3. Bb5". What such a row begins with is no sign of a list,
 * nor is the "*" behind a game that has no end. "1. See chapter 2. Then go on" is an item, and so is "2. From 3. to 4. May".
 */
function rowsThatCountOn(blocks: readonly Block[]): Set<number> {
  const found = new Set<number>();
  let next: number | undefined;
  for (const [at, block] of blocks.entries()) {
    const row = typeof block === "string" ? block.trim() : "";
    const numbers = Array.from(row.matchAll(/(?<!\S)\d+\.(?!\S)/g), ([number]) => Number.parseInt(number, 10));
    const [first, last] = [numbers[0], numbers.at(-1)];
    const countsOn =
      last !== undefined &&
      chessMove.test(row) &&
      (numbers.length >= 3 || first === next) &&
      numbers.every((number, i) => number === first! + i);
    if ((countsOn && /^\d/.test(row)) || (next !== undefined && row === "*")) found.add(at);
    next = countsOn ? last + 1 : undefined;
  }
  return found;
}

interface ReadRow {
  content: string;
  kind: LineKind;
  /** Of a list. */
  sign?: string;
}

/** What the signs at the start of a row say that it is. */
function withoutLineSigns(row: string, isLimit = false): ReadRow {
  const kind: LineKind = {};
  let content = row;
  const take = (sign: RegExp) => {
    const found = sign.exec(content);
    if (found) content = content.slice(found[0].length);
    return found;
  };
  if (/^([-*_])[\s]*(?:\1\s*){2,}$/.test(row)) return { content: "", kind: { isDivider: true } };
  const isInQuote = !isLimit && take(quoteSign);
  const sign = take(listSign)?.[1];
  if (sign && /^\d/.test(sign)) kind.isListItem = true;
  if (isInQuote || (!isLimit && take(quoteSign))) kind.isQuote = true;
  const heading = take(/^(#{1,6})\s+/);
  if (heading) {
    kind.headingLevel = heading[1].length;
    content = content.replace(/ #{1,6}$/, "");
  }
  const todo = sign && take(/^(TODO|DOING|DONE) /);
  if (todo) kind.todo = todo[1] === "DONE" ? "done" : "open";
  return { content, kind, sign };
}

const answerSign = /^(?:\(([a-z])\)|([a-z])[.)]|[☐☑☒]|\[[ xX]?\])\s/i;
/** "aa)" and "aaa)", but not "II.", which is the next point of a scheme. */
const signBelowAnswer = /^\(?(([a-z])\2{1,2})\)\s/;

/** "Answer: B", "Richtig: b) 0 ft" */
const solutionSign = /^[^:]{1,40}:\s*\(?[a-z](?:$|[).,/])/i;
/** "Explanation: …" */
const labelSign = /^[^:\d]{1,40}:\s/;

interface Question {
  indent: number;
  letters: number;
  /** How the sign of its first answer is written: "a)", "(a)", "A." or "A)". */
  form?: string;
  isSolved?: boolean;
}

/**
 * Behind a numbered question: rows that go on from "a)", or have boxes, then the one that says which is right, and why. Schemes of
 * lawyers have "aa)" below "a)". Others, as "J. Smith", belong to no question.
 */
class ExamAnswers {
  private question: Question | undefined;

  /** To be called for each row that isn't blank. 0 for what is no answer, 2 for what stands below one. */
  depthOf({ content, kind, sign }: ReadRow, indent: number): number {
    const question = this.question?.indent === indent ? this.question : undefined;
    const depth = question && sign === undefined ? this.depthIn(question, content) : 0;
    if (depth === 0) this.question = kind.isListItem ? { indent, letters: 0 } : undefined;
    return depth;
  }

  private depthIn(question: Question, content: string): number {
    const [found, ...letters] = answerSign.exec(content) ?? [];
    const letter = letters.find(Boolean);
    if (found && letter) return isNextAnswer(question, found.trim(), letter) ? 1 : 0;
    if (found) return 1;
    const [, below] = (question.letters > 0 && signBelowAnswer.exec(content)) || [];
    if (below) return below.length;
    if (question.isSolved) return labelSign.test(content) ? 1 : 0;
    question.isSolved = question.letters > 0 && solutionSign.test(content);
    return question.isSolved ? 1 : 0;
  }
}

/** "C. Result" behind "a)" and "b)" is the next point of the whole text. */
function isNextAnswer(question: Question, sign: string, letter: string): boolean {
  const small = letter.toLowerCase();
  const form = sign.replace(letter, letter === small ? "a" : "A");
  question.form ??= form;
  return form === question.form && small === "abcdefghijklmnopqrstuvwxyz"[question.letters] && ++question.letters > 0;
}

/** Its head, a rule below that, and the rows. */
function readTable(
  blocks: readonly Block[],
  at: number,
  options: ReadingOptions,
): { line: CopiedLine; last: number } | undefined {
  const rowAt = (index: number) => {
    const row = blocks[index];
    return typeof row === "string" && isTableRow(row.trim()) ? row.trim() : undefined;
  };
  const isRule = /^\|(?:\s*:?-+:?\s*\|)+$/.test(rowAt(at + 1) ?? "");
  if (!isRule || !rowAt(at)) return undefined;
  let last = at + 1;
  while (rowAt(last + 1)) last++;
  const rows = [at, ...Array.from({ length: last - at - 1 }, (_, i) => at + 2 + i)];
  const table = rows.map((index) => ({
    isHeader: index === at,
    cells: cellsOf(rowAt(index)!).map((cell) => readMarkdown(cell, { ...options, isCell: true })),
  }));
  return { line: { key: [], kind: { table }, children: [] }, last };
}

const isTableRow = (row: string) => row.length > 1 && row.startsWith("|") && row.endsWith("|");
/** "|: Dona nobis pacem :|" */
const repeatedInSong = /^\|+:.*:\|+$/;

const footnoteSign = /^\[\^([^\]\s]+)\]:\s+(.*)$/;

/** Markdown gathers footnotes at the end. They go to where they are named: "%[label](content)". */
function withFootnotesInPlace(blocks: readonly Block[]): readonly Block[] {
  const definitions = blocks.map((block) => (typeof block === "string" ? footnoteSign.exec(block) : null));
  // Where two texts have become one, a name may have several. The first is meant, and the others stay as lines.
  const contentsByLabel = new Map(definitions.toReversed().flatMap((found) => (found ? [[found[1], found[2]]] : [])));
  if (contentsByLabel.size === 0) return blocks;
  const named = new Set<string>();
  const placed = blocks.map((block, at) => {
    // A cell can't have a note below it.
    if (typeof block !== "string" || definitions[at] || isTableRow(block.trim())) return block;
    return replaceInWords(block, "\\[\\^([^\\]\\s]{1,50})\\]", ([sign, label]) => {
      const content = contentsByLabel.get(label);
      // Its brackets must come in pairs, or it would end too early. The note is one, wherever it is named.
      if (content === undefined || named.has(label) || content.split("(").length !== content.split(")").length)
        return sign;
      named.add(label);
      return `%[${label}](${content})`;
    });
  });
  return placed.filter((_, at) => {
    const [, label = ""] = definitions[at] ?? [];
    return !named.delete(label);
  });
}
