import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { TableRowText } from "#client/model/tables/new_tables.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { isRecord, isRichText } from "../line/input/foreign_text.ts";
import { richTextOfLine } from "../line/line_text.ts";
import type { LineText } from "../line/needs.ts";
import type { LineKind } from "./line_kind.ts";

/** A line on its way through the clipboard. */
export interface CopiedLine extends LineText {
  kind?: LineKind;
  children: CopiedLine[];
}

export function countLines(lines: readonly CopiedLine[]): number {
  let count = 0;
  const rest = [lines];
  for (let some = rest.pop(); some; some = rest.pop()) {
    count += some.length;
    for (const { children } of some) if (children.length > 0) rest.push(children);
  }
  return count;
}

/**
 * Puts lines that come one after the other below each other: a line stands below the last one with a smaller level. What shows no
 * lines below itself gets none.
 */
export class LineNesting {
  readonly lines: CopiedLine[] = [];
  private readonly path = [{ level: Number.NEGATIVE_INFINITY, children: this.lines }];

  add(line: CopiedLine, level: number, { isTableRow = false } = {}): void {
    while (this.path.at(-1)!.level >= level) this.path.pop();
    this.path.at(-1)!.children.push(line);
    const { codeLanguage, isDivider, table } = line.kind ?? {};
    if (codeLanguage === undefined && !isDivider && !table && !isTableRow)
      this.path.push({ level, children: line.children });
  }
}

/** Lines under headings stand below them, so they are further in than any heading. */
export const BELOW_HEADINGS = 10;

export function indentOf(row: string): number {
  let indent = 0;
  for (const character of row) {
    if (character === "\t") indent += 4;
    else if (/\s/.test(character)) indent++;
    else break;
  }
  return indent;
}

/** `indent`: so many blanks before each row belong to the text around the code. */
export function codeLine(rows: readonly string[], codeLanguage: string, indent = 0): CopiedLine {
  const text = rows.map((row) => row.slice(Math.min(indent, row.length - row.trimStart().length))).join("\n");
  return { key: text ? [text] : [], kind: { codeLanguage }, children: [] };
}

const INDENT = "    ";
const OWN_LINES = "data-kessaro-lines";

/** Further rows of a line stand below its words, so that they stay in its place in the list. */
export function linesToText(lines: readonly CopiedLine[], depth = 0): string {
  const indent = INDENT.repeat(depth);
  let number = 0;
  return lines
    .flatMap(rowsAsLines)
    .map((line) => {
      number = line.kind?.isListItem ? number + 1 : 0;
      const sign = number ? `${number}. ` : "- ";
      const text = RichTextStore.toString(richTextOfLine(line), { latexDelimiters: true });
      const rows = text.replaceAll("\n", `\n${indent}${" ".repeat(sign.length)}`);
      const own = `${indent}${sign}${todoSignOf(line)}${rows}`;
      return line.children.length > 0 ? `${own}\n${linesToText(line.children, depth + 1)}` : own;
    })
    .join("\n");
}

/** Reads back the words alone. The signs before them were only to show others what is a list. */
export function linesOfText(text: string): CopiedLine[] {
  const nesting = new LineNesting();
  let last: { key: string[]; textBegins: number } | undefined;
  for (const row of text.split("\n")) {
    const [, indent, sign, todo = "", words] = /^( *)(- |\d+\. )?(\[[ x]\] )?(.*)$/.exec(row)!;
    if (sign && indent.length % INDENT.length === 0) {
      const key = [words];
      last = { key, textBegins: indent.length + sign.length };
      if (words) nesting.add({ key, children: [] }, indent.length);
    } else if (last) last.key[0] += `\n${row.slice(last.textBegins)}`;
    else nesting.add({ key: [todo + words], children: [] }, 0);
  }
  return nesting.lines;
}

/** By the text for other programs, which is all that a paste without formatting can see. */
export function areOwnLines(html: string): boolean {
  return html.includes(OWN_LINES);
}

export function copiedLinesToHtml(lines: readonly CopiedLine[]): string {
  return linesToHtml(lines).replace(/^<[uo]l/, `$& ${OWN_LINES}`);
}

export function linesToHtml(lines: readonly CopiedLine[]): string {
  const listOf = (line: CopiedLine | undefined) => line && (line.kind?.isListItem ? "ol" : "ul");
  const items = lines.map((line, i) => {
    const list = listOf(line);
    const below = line.children.length > 0 ? linesToHtml(line.children) : "";
    const item = `<li>${lineToHtml(line)}${below}</li>`;
    const [begin, end] = [listOf(lines[i - 1]) !== list, listOf(lines[i + 1]) !== list];
    return `${begin ? `<${list}>` : ""}${item}${end ? `</${list}>` : ""}`;
  });
  return items.join("");
}

/** A text knows no tables. */
function rowsAsLines(line: CopiedLine): CopiedLine[] {
  if (!line.kind?.table) return [line];
  return line.kind.table.map(({ cells }) => ({
    key: cells.flatMap((cell, at) => (at > 0 ? [" | ", ...cell] : [...cell])),
    children: [],
  }));
}

function tableToHtml(rows: readonly TableRowText[]): string {
  const cellOf = (cell: string | RichText, name: string) =>
    `<${name}>${RichTextStore.toHTML(typeof cell === "string" ? [cell] : cell).replaceAll("\n", "<br>")}</${name}>`;
  const shown = rows.map(({ isHeader, cells }) => cells.map((cell) => cellOf(cell, isHeader ? "th" : "td")).join(""));
  return `<table>${shown.map((cells) => `<tr>${cells}</tr>`).join("")}</table>`;
}

function lineToHtml(line: CopiedLine): string {
  if (line.kind?.table) return tableToHtml(line.kind.table);
  const { headingLevel, isDivider, isQuote } = line.kind ?? {};
  if (isDivider) return "<hr>";
  const text = todoSignOf(line) + RichTextStore.toHTML(shownText(line));
  const element = headingLevel ? `h${headingLevel}` : isQuote ? "blockquote" : undefined;
  return element ? `<${element}>${text}</${element}>` : text;
}

/** Read back by a paste, and understood by people everywhere. */
function todoSignOf({ kind }: CopiedLine): string {
  return kind?.todo ? (kind.todo === "done" ? "[x] " : "[ ] ") : "";
}

/** Code keeps the spaces of its rows. */
function shownText(line: CopiedLine): RichText {
  const text = richTextOfLine(line);
  if (line.kind?.codeLanguage === undefined) return text;
  const { codeLanguage: language } = line.kind;
  return [{ i: RichTextElementKind.TEXT, text: RichTextStore.toString(text), [RichTextMark.CODE]: true, language }];
}

/** The clipboard can hold anything: what is no line is left out. */
export function readLines(value: unknown): CopiedLine[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((line) => isRichText(line?.key))
    .map(({ key, value: back, kind, children }) => ({
      key,
      ...(isRichText(back) && { value: back }),
      ...(isRecord(kind) && { kind: readKind(kind) }),
      children: readLines(children),
    }));
}

/** Not what only the reading of a text can find: powerups, and footnotes with their ids. */
const typesOfCopiedKind: Readonly<Partial<Record<keyof LineKind, string>>> = {
  todo: "string",
  highlight: "string",
  codeLanguage: "string",
  cardDelimiter: "string",
  headingLevel: "number",
  isListItem: "boolean",
  isQuote: "boolean",
  isDivider: "boolean",
  isCardItem: "boolean",
  hasChoices: "boolean",
  isChoice: "boolean",
  isRightChoice: "boolean",
  callout: "string",
};

function readTable(rows: unknown): TableRowText[] | undefined {
  if (!Array.isArray(rows)) return undefined;
  return rows
    .filter((row) => Array.isArray(row?.cells) && row.cells.every(isRichText))
    .map(({ isHeader, cells }) => ({ isHeader: isHeader === true, cells }));
}

function readKind({ tags, table, ...kind }: Record<string, unknown>): LineKind {
  const rows = readTable(table);
  const fields = Object.entries(kind).filter(
    ([name, held]) => typeof held === typesOfCopiedKind[name as keyof LineKind],
  );
  const named = Array.isArray(tags) ? tags.filter((tag) => typeof tag?.name === "string") : [];
  return {
    ...Object.fromEntries(fields),
    ...(rows?.length && { table: rows }),
    ...(named.length > 0 && { tags: named.map(({ id, name }) => (typeof id === "string" ? { id, name } : { name })) }),
  };
}
