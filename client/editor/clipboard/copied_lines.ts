import { listMarkerKind } from "#client/model/rich_text/list_markers.ts";
import { textForOthers } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { TableRowText } from "#client/model/tables/new_tables.ts";
import { withCommas } from "#client/model/tables/table_data.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { isRichText } from "../line/input/foreign_text.ts";
import { richTextOfLine } from "../line/line_text.ts";
import type { LineText } from "../line/needs.ts";
import { withNamedSources } from "../references/named_sources.ts";
import { datesOfTask, readTask } from "./copied_settings.ts";
import type { LineKind } from "./line_kind.ts";

/** A line on its way through the clipboard. */
export interface CopiedLine extends LineText {
  kind?: LineKind;
  children: CopiedLine[];
}

const INDENT = "    ";
/** On the list, for who reads the text back: of each line its depth, its signs, its rows, and what stands behind them. */
export const OWN_LINES = "data-kessaro-lines";

/** A line as it stands in a text. */
interface WrittenLine {
  depth: number;
  /** Further rows stand below what follows this. */
  sign: string;
  todoSign: string;
  rows: string[];
  dates: string;
}

/** Of a line with nothing below it. On screen it has no bullet then, and in other programs one would look like a forgotten point. */
export function isGap(text: RichText, { isDivider, isListItem, table, todo }: LineKind = {}): boolean {
  return RichTextStore.empty(text) && !isDivider && !isListItem && !table && !todo;
}

const isEmptyLine = (line: CopiedLine) => line.children.length === 0 && isGap(wholeTextOf(line), line.kind);

function* writtenLines(lines: readonly CopiedLine[], depth = 0): Generator<WrittenLine> {
  let number = 0;
  for (const line of lines.flatMap(rowsAsLines)) {
    number = line.kind?.isListItem ? number + 1 : 0;
    const sign = number ? `${number}. ` : line.kind?.hasNoBullet || isEmptyLine(line) ? "" : "- ";
    const text = textForOthers(wholeTextOf(line), { latexDelimiters: true, pinsAsSeen: true });
    yield { depth, sign, todoSign: todoSignOf(line), rows: text.split("\n"), dates: datesOf(line) };
    yield* writtenLines(line.children, depth + 1);
  }
}

/** Further rows of a line stand below its words, so that they stay in its place in the list. */
export function linesToText(lines: readonly CopiedLine[]): string {
  const texts = Array.from(writtenLines(lines), ({ depth, sign, todoSign, rows, dates }) => {
    const indent = INDENT.repeat(depth);
    return indent + sign + todoSign + rows.join(`\n${indent}${" ".repeat(sign.length)}`) + dates;
  });
  return texts.join("\n");
}

export function copiedLinesToHtml(lines: readonly CopiedLine[]): string {
  const places = Array.from(writtenLines(lines), ({ depth, sign, todoSign, rows, dates }) =>
    [depth, sign.length, todoSign.length, rows.length, dates.length].join("."),
  );
  return withDirections(linesToHtml(lines)).replace(/^<[uo]l/, `$& ${OWN_LINES}="${places.join(" ")}"`);
}

export const lettersFromRight = /[\u0590-\u07BF]/;

/** Each line and cell has its own direction, as on screen, and room for a bullet on either side, if one of them is Hebrew or Arabic. */
export function withDirections(html: string): string {
  if (!lettersFromRight.test(html)) return html;
  let depth = 0;
  const widened = html.replace(/<(\/?)[uo]l\b/g, (tag, isEnd: string) => {
    if (isEnd) depth--;
    return !isEnd && depth++ === 0 ? `${tag} style="padding: 0 40px"` : tag;
  });
  return widened.replace(/<(?:li|td|th)\b/g, '$& dir="auto"');
}

/** Reads back the words alone: no sign in a text says where a line of it begins. Nothing when the text isn't that of the page. */
export function wordsOfOwnLines(text: string, html: string): CopiedLine[] | undefined {
  const places = new RegExp(`${OWN_LINES}="([\\d. ]+)"`).exec(html)?.[1]?.split(" ");
  if (!places) return undefined;
  const rows = text.split("\n");
  const lines: CopiedLine[] = [];
  const path = [lines];
  for (const [at, place] of places.entries()) {
    const [depth = 0, sign = 0, todoSign = 0, count = 0, behind = 0] = place.split(".").map(Number);
    const begin = INDENT.length * depth + sign;
    const own = rows.splice(0, count).map((row, i) => row.slice(begin + (i === 0 ? todoSign : 0)));
    if (own.length < count) return undefined;
    const all = own.join("\n");
    const words = all.slice(0, all.length - behind);
    path.length = Math.min(path.length, depth + 1);
    // A divider has none.
    if (!words && !(Number.parseInt(places[at + 1] ?? "", 10) > depth)) continue;
    const line: CopiedLine = { key: [words], children: [] };
    path.at(-1)!.push(line);
    path.push(line.children);
  }
  return rows.length === 0 ? lines : undefined;
}

/** `listDepth`: in how many numbered lists they stand already, by which their signs differ. */
export function linesToHtml(lines: readonly CopiedLine[], listDepth = 0): string {
  const listOf = (line: CopiedLine | undefined) => line && (line.kind?.isListItem ? "ol" : "ul");
  const signs = listMarkerKind(listDepth + 1);
  const beginOf = (list?: string) => (list === "ol" && signs !== "1" ? `<ol type="${signs}">` : `<${list}>`);
  const items = lines.map((line, i) => {
    const list = listOf(line);
    const below = line.children.length > 0 ? linesToHtml(line.children, list === "ol" ? listDepth + 1 : 0) : "";
    const isEmpty = isEmptyLine(line);
    const look = (line.kind?.hasNoBullet || isEmpty) && list === "ul" ? ' style="list-style-type:none"' : "";
    // Without a bullet it would have no height.
    const item = `<li${look}>${isEmpty ? "<br>" : lineToHtml(line)}${below}</li>`;
    const [begin, end] = [listOf(lines[i - 1]) !== list, listOf(lines[i + 1]) !== list];
    return `${begin ? beginOf(list) : ""}${item}${end ? `</${list}>` : ""}`;
  });
  return items.join("");
}

/** A text knows no tables. */
export function rowsAsLines(line: CopiedLine): CopiedLine[] {
  if (!line.kind?.table) return [line];
  return line.kind.table.map(({ cells }) => ({
    key: cells.flatMap((cell, at) => (at > 0 ? [" | ", ...cell] : [...cell])),
    children: [],
  }));
}

function tableToHtml(rows: readonly TableRowText[]): string {
  const cellOf = (cell: string | RichText, name: string) => {
    const text = withNamedSources(typeof cell === "string" ? [cell] : cell);
    return `<${name}>${RichTextStore.toHTML(text).replaceAll("\n", "<br>")}</${name}>`;
  };
  const shown = rows.map(({ isHeader, cells }) => cells.map((cell) => cellOf(cell, isHeader ? "th" : "td")).join(""));
  return `<table>${shown.map((cells) => `<tr>${cells}</tr>`).join("")}</table>`;
}

function lineToHtml(line: CopiedLine): string {
  if (line.kind?.table) return tableToHtml(line.kind.table);
  const { headingLevel, isDivider, isQuote } = line.kind ?? {};
  if (isDivider) return "<hr>";
  const isCard = [line, ...line.children].some(({ kind }) => kind?.isCardItem);
  const words = isCard ? shownText(line) : withNamedSources(shownText(line));
  const text = todoSignOf(line) + RichTextStore.toHTML(words) + datesOf(line);
  const element = headingLevel ? `h${headingLevel}` : isQuote ? "blockquote" : undefined;
  return element ? `<${element}>${text}</${element}>` : text;
}

/** Read back by a paste, and understood by people everywhere. */
function todoSignOf({ kind }: CopiedLine): string {
  return kind?.todo ? (kind.todo === "done" ? "[x] " : "[ ] ") : "";
}

/** Programs that know no to-dos have only words for when one is to be done. */
function datesOf({ kind }: CopiedLine): string {
  const dates = kind?.todo && kind.task && datesOfTask(kind.task);
  return dates ? ` · ${dates}` : "";
}

/** For programs that know no options, and no pictures beside a line. */
function wholeTextOf(line: CopiedLine): RichText {
  const { key, value, kind } = line;
  return [...richTextOfLine({ key, ...(value && { value: withCommas(value) }) }), ...(kind?.sidePicture ?? [])];
}

/** Code keeps the spaces of its rows. */
function shownText(line: CopiedLine): RichText {
  if (line.kind?.codeLanguage === undefined) return wholeTextOf(line);
  const text = richTextOfLine(line);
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
      ...(isObjectLike(kind) && { kind: readKind(kind) }),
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
  direction: "string",
  type: "string",
  isNotAsked: "boolean",
  hidesAllClozes: "boolean",
  isTypedIn: "boolean",
  isExtraDetail: "boolean",
  isPrivate: "boolean",
  isDocument: "boolean",
  isFolder: "boolean",
  icon: "string",
  isFolded: "boolean",
  passageId: "string",
  tableId: "string",
};

const areWidths = (widths: unknown): widths is (number | null)[] =>
  Array.isArray(widths) && widths.every((width) => width === null || typeof width === "number");

function readTable(rows: unknown): TableRowText[] | undefined {
  if (!Array.isArray(rows)) return undefined;
  return rows
    .filter((row) => Array.isArray(row?.cells) && row.cells.every(isRichText))
    .map(({ isHeader, cells, widths, id, columnIds }) => ({
      isHeader: isHeader === true,
      cells,
      ...(areWidths(widths) && { widths }),
      ...(typeof id === "string" && { id }),
      ...(Array.isArray(columnIds) && { columnIds }),
    }));
}

function readKind({ clozesOff, sidePicture, sources, tags, table, task, ...kind }: Record<string, unknown>): LineKind {
  const rows = readTable(table);
  const fields = Object.entries(kind).filter(
    ([name, held]) => typeof held === typesOfCopiedKind[name as keyof LineKind],
  );
  const named = Array.isArray(tags) ? tags.filter((tag) => typeof tag?.name === "string") : [];
  return {
    ...Object.fromEntries(fields),
    ...(rows?.length && { table: rows }),
    ...(task !== undefined && { task: readTask(task) }),
    ...(Array.isArray(clozesOff) && { clozesOff: clozesOff.filter((id) => typeof id === "string") }),
    ...(isRichText(sidePicture) && { sidePicture }),
    ...(Array.isArray(sources) && { sources: sources.filter((id) => typeof id === "string") }),
    ...(named.length > 0 && { tags: named.map(({ id, name }) => (typeof id === "string" ? { id, name } : { name })) }),
  };
}
