import { codeLanguageOf } from "#client/ui/code/code_languages.ts";
import { formulaElement } from "../../formulas/latex_clozes.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { LineKind } from "../line_kind.ts";
import { codeLine, indentOf } from "../line_nesting.ts";
import { LIST_SIGN } from "../list_signs.ts";
import { withoutTags } from "./entities.ts";
import { replaceInWords } from "./words.ts";

/** Code, or a formula over several rows. Signs in it say nothing: what changes the words of a text hands it on as it is. */
export interface SolidBlock {
  /** What stands before it: its indentation, and the signs of a quote and a list. */
  start: string;
  line: CopiedLine;
  /** What follows in its last row. */
  rest: string;
}

/** A row of a text or a table, or what is one thing over several rows. */
export type Block = string | SolidBlock;

interface Found {
  blocks: readonly Block[];
  /** Where the text goes on. */
  end: number;
}

/** With which an entry of a list may begin, or a footnote. */
export const itemSign = new RegExp(`^(?:${LIST_SIGN}|\\[\\^[^\\]\\s]+\\]:)\\s+`);
const signsOfRow = /(?:#{1,6}|TODO|DOING|DONE|\[[ xX]?\]|\[![\w-]+\][+-]?(?:\s+\p{Extended_Pictographic}\S*)?)\s+/u;
const startOfRow = new RegExp(
  `^(\\s*(?:>\\s?)*\\s*(?:${LIST_SIGN}\\s+)?(?:>\\s?)*\\s*)((?:${signsOfRow.source})*)`,
  "u",
);
const fenceSign = /^(`{3,}|~{3,})\s*([^`]*)$/;
/** A backslash may itself stand behind one, as at the end of a row. */
const endsOfFormulas = {
  $$: /(?<=(?:^|[^\\$])(?:\\\\)*)\$\$(?!\$)/,
  "\\[": /(?<=(?:^|[^\\])(?:\\\\)*)\\\]/,
};
const LONGEST_FORMULA_ROWS = 100;
const INDENT_OF_CODE = 4;

/**
 * Cuts a text into blocks, once: nothing that comes later has to guess what is code. In a file for other programs (`isFile`),
 * elements of pages and four blanks make code too. Elsewhere indentation makes levels.
 */
export function blocksOf(given: readonly string[], isFile = false): Block[] {
  const rows = [...given];
  const fences = new Fences(rows);
  const lastElement = isFile ? rows.findLastIndex((row) => /<\/pre>/i.test(row)) : -1;
  const blocks: Block[] = [];
  /** Where the list begins that the row may belong to. */
  let listIndent: number | undefined;
  let isBelowHeading = true;
  for (let at = 0; at < rows.length; ) {
    const row = rows[at];
    const mayBeCode = isFile && listIndent === undefined && !(isBelowHeading && itemSign.test(row.trimStart()));
    const found = fences.codeAt(at) ??
      formulaAt(rows, at) ??
      equationAt(rows, at) ??
      formulaBehindWordsAt(rows, at) ??
      (at <= lastElement ? elementOfCodeAt(rows, at) : undefined) ??
      (mayBeCode ? indentedCodeAt(rows, at) : undefined) ??
      tableAt(rows, at) ?? { blocks: [row], end: at + 1 };
    const [first] = found.blocks;
    const start = typeof first === "string" ? first : first.start;
    if (itemSign.test(start.trimStart())) listIndent = Math.min(listIndent ?? indentOf(start), indentOf(start));
    else if (first === row && row.trim() !== "" && indentOf(row) <= (listIndent ?? 0)) listIndent = undefined;
    if (row.trim() !== "") isBelowHeading = /^ {0,3}#{1,6}\s/.test(row);
    blocks.push(...found.blocks);
    at = found.end;
  }
  return blocks;
}

/** Code between fences. Chat programs let it begin and end in the rows of the fences. */
class Fences {
  /** Behind this one, no row ends code. */
  private readonly last: number;

  constructor(private readonly rows: readonly string[]) {
    this.last = rows.findLastIndex((row) => /(?:`{3}|~{3})\s*$/.test(row));
  }

  codeAt(at: number): Found | undefined {
    const { rows } = this;
    const { start, kind, words } = partsOf(rows[at]);
    const [, fence, behind] = fenceSign.exec(words) ?? [];
    if (!fence || at === rows.length - 1) return undefined;
    const [word] = behind.split(" ");
    const language = codeLanguageOf(word) ?? (/^(?:[\w+#-]*|\{[\w-]+\})$/.test(behind) ? behind : undefined);
    const closing = this.closing(at, start, fence, language === undefined);
    const end = closing ?? endOfEntry(rows, at, start);
    const inner = rows.slice(at + 1, end);
    const before = closing === undefined ? "" : rows[closing].trimEnd().slice(0, -fence.length);
    if (/[^\s`~>]/.test(before)) inner.push(before);
    const code = [...(language === undefined ? [behind] : []), ...inner.map((row) => withoutQuote(row, start))];
    const line = codeLine(code, language ?? "", ownStart(start).length);
    line.kind = { ...line.kind, ...kind };
    return { blocks: [{ start, line, rest: "" }], end: closing === undefined ? end : end + 1 };
  }

  /** The next row that has the sign alone. Where other code begins before that, this one ends behind words. */
  private closing(at: number, start: string, fence: string, beginsWithWords: boolean): number | undefined {
    let behindWords: number | undefined;
    let isOfChat = beginsWithWords;
    for (let next = at + 1; next <= this.last; next++) {
      const row = withoutQuote(this.rows[next], start).trim();
      if (!row.includes(fence)) continue;
      const { words } = partsOf(row);
      const isSign = words.startsWith(fence) && fenceSign.test(words);
      if (isSign && row !== words && isOutside(this.rows[next], start)) break;
      if (row.endsWith(fence)) behindWords ??= next;
      if (behindWords !== undefined && isOfChat) break;
      if (row === fence[0].repeat(row.length)) return next;
      isOfChat ||= isSign;
    }
    return behindWords;
  }
}

/** One that begins with its row and ends in a later one. It reaches neither into code nor into another entry of a list. */
function formulaAt(rows: readonly string[], at: number): Found | undefined {
  const { start, kind, words } = partsOf(rows[at]);
  const open = words.slice(0, 2) as "$$" | "\\[";
  const closing = endsOfFormulas[open];
  const first = words.slice(2);
  const isBracket = (text: string) => open === "\\[" && /(?<!\\)\\\[/.test(text);
  if (!closing || first.startsWith("$") || closing.test(first) || isBracket(first)) return undefined;
  const inner = [first];
  for (const given of rows.slice(at + 1, at + LONGEST_FORMULA_ROWS)) {
    const row = withoutQuote(given, start);
    if (isNoFormula(given, start) || (first && !row.trim())) return undefined;
    const end = closing.exec(row)?.index;
    if (isBracket(row.slice(0, end))) return undefined;
    inner.push(row.slice(0, end));
    if (end === undefined) continue;
    const rest = row.slice(end + 2);
    const source = inner.join("\n");
    // Two remarks may begin with the same sign.
    const isRemark = open === "$$" && first !== "" && /[\p{L}\p{N}]/u.test(rest);
    if (!source.trim() || isRemark) return undefined;
    const line = { key: [formulaElement(source, true)], children: [], ...(kind && { kind }) };
    return { blocks: [{ start, line, rest }], end: at + inner.length };
  }
  return undefined;
}

/** A row of code, or of another entry of the list, cannot go on with a formula that began like this. */
function isNoFormula(given: string, start: string): boolean {
  const row = withoutQuote(given, start);
  const isOther = isOutside(given, start) && (start.includes(">") || itemSign.test(row.trimStart()));
  return isOther || fenceSign.test(partsOf(row).words);
}

const startOfEquation = /^\\begin\{((equation|align|gather|multline)\*?)\}/;

/** As scripts write it. Numbers and their labels stay behind: here each formula would be the first one. */
function equationAt(rows: readonly string[], at: number): Found | undefined {
  const { start, kind, words } = partsOf(rows[at]);
  const [opening, given, name] = startOfEquation.exec(words) ?? [];
  if (!opening) return undefined;
  const closing = `\\end{${given}}`;
  const inner: string[] = [];
  for (const each of rows.slice(at, at + 1 + LONGEST_FORMULA_ROWS)) {
    const isFirst = inner.length === 0;
    if (!isFirst && isNoFormula(each, start)) return undefined;
    const row = isFirst ? words.slice(opening.length) : withoutQuote(each, start);
    const end = row.indexOf(closing);
    inner.push(end < 0 ? row : row.slice(0, end));
    if (end < 0) continue;
    const typeset = name === "multline" ? "gather*" : `${name}*`;
    const source = inner.join("\n").replace(/\\label\{[^{}]*\}/g, "");
    const key = [formulaElement(`\\begin{${typeset}}${source}\\end{${typeset}}`, true)];
    const line = { key, children: [], ...(kind && { kind }) };
    return { blocks: [{ start, line, rest: row.slice(end + closing.length) }], end: at + inner.length };
  }
  return undefined;
}

const formulaBehindWords =
  /^(.*\S)\s+((?:\$\$|\\\[)(?:\s*\\begin\{.*)?|\\begin(?<!(?:\$\$|\\\[)\s*\\begin)\{(?:equation|align|gather|multline)\*?\}.*)$/;

/** "It follows that \[", as scripts write it. Below these words the formula has a line of its own. */
function formulaBehindWordsAt(rows: readonly string[], at: number): Found | undefined {
  const [, words = "", formula = ""] = formulaBehindWords.exec(rows[at].trimEnd()) ?? [];
  // The signs at the end may close one that the row began.
  if (!formula || words.split("$$").length % 2 === 0) return undefined;
  const below = partsOf(words).start.replace(/[^\s>]/g, " ") + formula;
  const following = [below, ...rows.slice(at + 1, at + 1 + LONGEST_FORMULA_ROWS)];
  const found = formulaAt(following, 0) ?? equationAt(following, 0);
  // What ends in the same row may stand within other signs, as in "\[ \begin{align} a \end{align} \]" or in code.
  if (!found || found.end === 1) return undefined;
  // "echo $$" tells a number.
  if (formula === "$$" && !/^[\s>]*\$\$/.test(following[found.end - 1])) return undefined;
  return { blocks: [words, ...found.blocks], end: at + found.end };
}

/** Text that a page shows as it stands. What follows it in its last row is left in `rows`. */
function elementOfCodeAt(rows: string[], at: number): Found | undefined {
  if (!/^[ \t]*<pre\b/i.test(rows[at])) return undefined;
  let last = at;
  while (last < rows.length && !/<\/pre>/i.test(rows[last])) last++;
  const text = rows.slice(at, last + 1).join("\n");
  const [whole, start, inner] =
    /^([ \t]*)<pre\b[^>]*>(?:<code\b[^>]*>)?\n?(.*?)\s*(?:<\/code>)?<\/pre>/is.exec(text) ?? [];
  if (whole === undefined) return undefined;
  rows[last] = text.slice(whole.length);
  const line = codeLine(withoutTags(inner).split("\n"), "");
  return { blocks: [{ start, line, rest: "" }], end: rows[last].trim() ? last : last + 1 };
}

/** Behind a blank row, and only further in than the text around it. */
function indentedCodeAt(rows: readonly string[], at: number): Found | undefined {
  const isCode = (row: string) => row.trim() !== "" && indentOf(row) >= INDENT_OF_CODE;
  if (!isCode(rows[at]) || (at > 0 && rows[at - 1].trim() !== "")) return undefined;
  let end = at;
  for (let next = at; next < rows.length && (isCode(rows[next]) || rows[next].trim() === ""); next++)
    if (isCode(rows[next])) end = next + 1;
  const code = rows.slice(at, end).map((row) => row.replace(/^(?:\t| {1,3}\t| {4})/, ""));
  return { blocks: [{ start: "", line: codeLine(code, ""), rest: "" }], end };
}

/** The bars at the sides may be missing, and are added for whoever reads the rows later. */
function tableAt(rows: readonly string[], at: number): Found | undefined {
  const [names, rule = ""] = rows.slice(at, at + 2);
  const isTable = /^[\s|:-]*-[\s|:-]*$/.test(rule) && hasBar(rule) && hasBar(names);
  if (!isTable || itemSign.test(names.trimStart())) return undefined;
  const width = cellsOf(rule).length;
  if (cellsOf(withGuardedBars(names, width)).length !== width) return undefined;
  // Without bars at the sides, a row may begin with a number or a hyphen. With them, that is a list below the table.
  const isOther = (row: string) => names.trimStart().startsWith("|") && startOfOther.test(row.trimStart());
  let end = at + 2;
  while (end < rows.length && hasBar(rows[end]) && !isOther(rows[end])) end++;
  const blocks = rows.slice(at, end).map((row) => {
    const words = withGuardedBars(row.trim(), width);
    const before = words.startsWith("|") ? "" : "| ";
    return row.slice(0, row.length - row.trimStart().length) + before + words + (/(?<!\\)\|$/.test(words) ? "" : " |");
  });
  return { blocks, end };
}

/** People also write "$|x|$" and code into a row without a backslash before each bar. It has too many cells then. */
function withGuardedBars(row: string, width: number): string {
  if (cellsOf(row).length <= width) return row;
  const parted = replaceInWords(row, "(?<!\\\\)\\|", () => "\n");
  const guarded = parted.replace(/(?<!\\)\|/g, "\\|").replaceAll("\n", "|");
  return cellsOf(guarded).length === width ? guarded : row;
}

const startOfOther = new RegExp(`${itemSign.source}|^(?:#{1,6}\\s|>)`);
const hasBar = (row: string) => /(?<!\\)\|/.test(row);

/** Of a row of a table. */
export const cellsOf = (row: string): string[] =>
  row
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "")
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll("\\|", "|"));

function partsOf(row: string): { start: string; kind?: LineKind; words: string } {
  const [whole, start, signs] = startOfRow.exec(row)!;
  const sign = /^\[([ xX]?)\]/.exec(signs)?.[1];
  const kind: LineKind | undefined = sign === undefined ? undefined : { todo: sign.trim() ? "done" : "open" };
  return { start, ...(kind && { kind }), words: row.slice(whole.length).trimEnd() };
}

const withoutQuote = (row: string, start: string) => (start.includes(">") ? row.replace(/^\s*(?:> ?)+/, "") : row);

/** So far in stand further rows of what begins like this, within its quote. */
const ownStart = (start: string) => start.replace(/^.*> ?/, "");

/** Whether a row belongs to another entry of the list, or no more to the quote. */
function isOutside(row: string, start: string): boolean {
  if (start.includes(">") && !/^\s*>/.test(row)) return true;
  const own = ownStart(start);
  return indentOf(withoutQuote(row, start)) < indentOf(own) + (own.trim() ? 1 : 0);
}

function endOfEntry(rows: readonly string[], at: number, start: string): number {
  let end = at + 1;
  while (end < rows.length && (rows[end].trim() === "" || !isOutside(rows[end], start))) end++;
  return end;
}
