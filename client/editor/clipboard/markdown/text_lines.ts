import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { codeLanguageOf } from "#client/ui/code/code_languages.ts";
import { formulaElement } from "../../formulas/latex_clozes.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { ImportOptions } from "../import_options.ts";
import type { LineKind } from "../line_kind.ts";
import { BELOW_HEADINGS, codeLine, indentOf, LineNesting } from "../line_nesting.ts";
import { readCallout } from "./callouts.ts";
import { endOfCode, INLINE_CODE, rowsInCode } from "./code_fences.ts";
import { lineOf, takeAnswersFromBelow } from "./line_syntax.ts";
import { readMarkdown } from "./markdown.ts";
import { withLinksInPlace } from "./named_links.ts";
import { GUARD } from "./reading.ts";

/**
 * Cuts a text into lines. Indentation makes levels; headings, lists, to-dos, quotes, tables, formulas and blocks of code are
 * read as Markdown writes them. What a list belongs to is the line before it.
 */
export async function textToLineTree(text: string, options: ImportOptions = {}): Promise<CopiedLine[]> {
  const slices = new TimeSlices();
  const nesting = new LineNesting();
  const all: CopiedLine[] = [];
  const tables: CopiedLine[] = [];
  const rows = withFootnotesInPlace(withLinksInPlace(text.split(/\r\n?|[\n\u2028\u2029]/)));
  let isInCallout = false;
  for (let at = 0; at < rows.length; at++) {
    const row = rows[at];
    if (row.trim() === "") isInCallout = false;
    if (isWithoutContent(row.trim())) continue;
    const read = withoutLineSigns(row.trim());
    const { kind, isItem } = read;
    const callout = kind.isQuote ? readCallout(read.content) : undefined;
    isInCallout &&= row.trimStart().startsWith(">") && !callout;
    const indent = indentOf(row) + (/^\s*(?:>\s?)+(\s*)/.exec(row)?.[1].length ?? 0);
    const level = BELOW_HEADINGS + indent + (isItem ? 0.5 : 0) + (isInCallout ? 0.25 : 0);
    if (callout || isInCallout) delete kind.isQuote;
    let { content } = read;
    if (callout) {
      kind.callout = callout.icon;
      const next = withoutLineSigns(rows[at + 1]?.trim() ?? "");
      const isBelow = !callout.words && next.kind.isQuote && !next.isItem && next.content !== "";
      if (isBelow) at++;
      content = isBelow ? next.content : callout.words || callout.name;
      isInCallout = true;
    }
    const block =
      readCode(rows, at, content) ??
      readFormula(rows, at, content) ??
      (options.hasTables && !isItem ? readTable(rows, at, options) : undefined);
    if (block) {
      nesting.add(block.line, level);
      if (block.line.kind?.table) tables.push(block.line);
      at = block.last;
    } else if (kind.isDivider) {
      nesting.add({ key: [], kind, children: [] }, level);
    } else {
      if (!isItem && /^={3,}$/.test(rows[at + 1]?.trim() ?? "")) kind.headingLevel = 1;
      const line = lineOf([cellsInOneLine(content)], kind, { ...options, hasNote: true, guardsSigns: true });
      // A heading in a list stays in its place there.
      nesting.add(line, isItem ? level : (kind.headingLevel ?? level), { isTableRow: isTableRow(content) });
      all.push(line);
    }
    await slices.pause();
  }
  all.forEach(takeAnswersFromBelow);
  nameFootnotesAgain([...all, ...tables]);
  return text.includes("\\") ? withoutGuards(nesting.lines) : nesting.lines;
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

const listSign = /^(?:[-*+•◦▪‣–]|(\d{1,3})[.)])(?:\s+|$)/;
const quoteSign = /^>(?: >)*(?:\s+|$)/;

/** What the signs at the start of a row say that it is. */
function withoutLineSigns(row: string): { content: string; kind: LineKind; isItem: boolean } {
  const kind: LineKind = {};
  let content = row;
  const take = (sign: RegExp) => {
    const found = sign.exec(content);
    if (found) content = content.slice(found[0].length);
    return found;
  };
  if (/^([-*_])[\s]*(?:\1\s*){2,}$/.test(row)) return { content: "", kind: { isDivider: true }, isItem: false };
  const isInQuote = take(quoteSign);
  const item = take(listSign);
  if (item?.[1]) kind.isListItem = true;
  if (isInQuote || take(quoteSign)) kind.isQuote = true;
  const heading = take(/^(#{1,6})\s+/);
  if (heading) {
    kind.headingLevel = heading[1].length;
    content = content.replace(/ #{1,6}$/, "");
  }
  const todo = item && take(/^(TODO|DOING|DONE) /);
  if (todo) kind.todo = todo[1] === "DONE" ? "done" : "open";
  return { content, kind, isItem: item !== null };
}

interface Block {
  line: CopiedLine;
  /** Its last row. */
  last: number;
}

/** Code between fences. Chat programs let it begin and end in the rows of the fences. */
function readCode(rows: readonly string[], at: number, opening: string): Block | undefined {
  const [, fence, behind] = /^(`{3,}|~{3,})\s*([^`]*)$/.exec(opening) ?? [];
  if (!fence || at === rows.length - 1) return undefined;
  const last = endOfCode(rows, at, fence);
  const [word] = behind.split(" ");
  const language = codeLanguageOf(word) ?? (/^(?:[\w+#-]*|\{[\w-]+\})$/.test(behind) ? behind : undefined);
  const before = (rows[last] ?? "").trimEnd().slice(0, -fence.length);
  const inner = [
    ...(language === undefined ? [behind] : []),
    ...rows.slice(at + 1, last),
    ...(/[^\s`~>]/.test(before) ? [before] : []),
  ];
  const quote = /^\s*(?:>\s*)+/.exec(rows[at])?.[0] ?? "";
  const ownRows = quote ? inner.map((row) => row.replace(/^\s*(?:> ?)+/, "")) : inner;
  // In a list, the rows stand as far in as the fence behind its sign.
  const indent = rows[at].trimEnd().length - opening.length - quote.length;
  return { line: codeLine(ownRows, language ?? "", indent), last };
}

/** A formula whose signs stand in rows of their own. */
function readFormula(rows: readonly string[], at: number, opening: string): Block | undefined {
  const closing = formulaFences.get(opening);
  if (!closing) return undefined;
  const following = rows.slice(at + 1, at + LONGEST_FORMULA_ROWS);
  const count = following.findIndex((row) => row.trim() === closing);
  if (count < 0) return undefined;
  const key = [formulaElement(following.slice(0, count).join("\n"), true)];
  return { line: { key, children: [] }, last: at + count + 1 };
}

const LONGEST_FORMULA_ROWS = 100;
const formulaFences = new Map([
  ["$$", "$$"],
  ["\\[", "\\]"],
]);

/** Its head, a rule below that, and the rows. */
function readTable(rows: readonly string[], at: number, options: ImportOptions): Block | undefined {
  const isRule = /^\|(?:\s*:?-+:?\s*\|)+$/.test(rows[at + 1]?.trim() ?? "");
  if (!isRule || !isTableRow(rows[at]!.trim())) return undefined;
  let last = at + 1;
  while (isTableRow(rows[last + 1]?.trim() ?? "")) last++;
  const table = [rows[at]!, ...rows.slice(at + 2, last + 1)].map((row, index) => ({
    isHeader: index === 0,
    cells: cellsOf(row.trim()).map((cell) => readMarkdown(cell, options)),
  }));
  return { line: { key: [], kind: { table }, children: [] }, last };
}

const isTableRow = (row: string) => row.length > 1 && row.startsWith("|") && row.endsWith("|");
const cellsOf = (row: string) =>
  row
    .slice(1, -1)
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll("\\|", "|"));
const cellsInOneLine = (row: string) => (isTableRow(row) ? cellsOf(row).join(" | ") : row);

const footnoteSign = /^\[\^([^\]\s]+)\]:\s+(.*)$/;
const footnoteName = new RegExp(`${INLINE_CODE}|\\[\\^([^\\]\\s]{1,50})\\]`, "g");

/** Markdown gathers footnotes at the end. They go to where they are named: "%[label](content)". */
function withFootnotesInPlace(rows: string[]): string[] {
  const inCode = rowsInCode(rows);
  const definitions = rows.map((row, at) => (inCode.has(at) ? null : footnoteSign.exec(row)));
  const contentsByLabel = new Map(definitions.flatMap((found) => (found ? [[found[1], found[2]]] : [])));
  if (contentsByLabel.size === 0) return rows;
  const named = new Set<string>();
  const placed = rows.map((row, at) => {
    // A cell can't have a note below it.
    if (inCode.has(at) || definitions[at] || isTableRow(row.trim())) return row;
    return row.replace(footnoteName, (sign, code?: string, label = "") => {
      const content = code ? undefined : contentsByLabel.get(label);
      // Its brackets must come in pairs, or it would end too early. The note is one, wherever it is named.
      if (content === undefined || named.has(label) || content.split("(").length !== content.split(")").length)
        return sign;
      named.add(label);
      return `%[${label}](${content})`;
    });
  });
  return placed.filter((_, at) => !named.has(definitions[at]?.[1] ?? ""));
}
