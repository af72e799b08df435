import { textOfItem, withText } from "#client/model/rich_text/elements.ts";
import { join } from "#client/model/rich_text/splitting.ts";
import type { TableRowText } from "#client/model/tables/new_tables.ts";
import { type RichText, type RichTextItem, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { withoutUnseenSigns } from "../../line/input/foreign_text.ts";
import type { CopiedLine } from "../copied_lines.ts";
import type { LineKind } from "../line_kind.ts";
import { BELOW_HEADINGS, codeLine, LineNesting } from "../line_nesting.ts";
import { settleListSigns } from "../list_signs.ts";
import { lineOf, pieceOf, takeAnswersFromBelow, trimmed } from "../markdown/line_syntax.ts";
import { markedText } from "../markdown/reading.ts";
import { type MarkOptions, marksOfElement } from "./html_marks.ts";
import {
  codeOf,
  formulaOf,
  hasNumbersAsTerms,
  headingLevelOf,
  imageOf,
  isButtonOfText,
  isEquation,
  isHidden,
  isNumberOfTerm,
  isPlainLetter,
  isTableOfData,
  type ListNumbers,
  listItemOf,
  numbersOfList,
  signInList,
} from "./html_parts.ts";
import { parsePage, parsePageInSlices } from "./inert_page.ts";
import { SeenGaps } from "./seen_gaps.ts";

export interface HtmlOptions extends MarkOptions {
  /** The text goes into a line that is there already: no sign in it makes a card or a to-do. */
  isPiece?: boolean;
  /** As in `ReadingOptions`. */
  isCell?: boolean;
  /** As `ImportOptions.hasTables`. */
  hasTables?: boolean;
  /** The same as a plain text, from the program in which it was seen. */
  plain?: string;
  /** It comes into an item of a numbered list. */
  goesOnWithList?: boolean;
}

/** Cuts a piece of a page into lines: one for each block, nested as its lists and headings are. */
export async function htmlToLineTree(html: string, options: HtmlOptions = {}): Promise<CopiedLine[]> {
  const slices = new TimeSlices();
  const reader = new HtmlReader(await parsePageInSlices(html, slices), options);
  while (reader.readNode()) await slices.pause();
  return reader.finish();
}

/** The same for short pieces, at once. */
export function parseHTMLString(html: string, options: HtmlOptions = {}): CopiedLine[] {
  const reader = new HtmlReader(parsePage(html), options);
  while (reader.readNode());
  return reader.finish();
}

const namesOf = (list: string) => new Set(list.split(" "));
const leftOut = namesOf(
  "SCRIPT STYLE TEMPLATE NOSCRIPT HEAD TITLE META LINK SVG IFRAME OBJECT EMBED CANVAS SELECT TEXTAREA BUTTON VIDEO AUDIO " +
    "ANNOTATION RP",
);
const blocks = namesOf(
  "ADDRESS ARTICLE ASIDE BLOCKQUOTE BODY CAPTION CENTER DD DETAILS DIV DL DT FIELDSET FIGCAPTION FIGURE FOOTER FORM " +
    "H1 H2 H3 H4 H5 H6 HEADER HR LI MAIN MENU NAV OL P PRE SECTION SUMMARY TABLE TBODY TD TH THEAD TFOOT TR UL",
);
const lists = namesOf("UL OL MENU");

/** What the elements around a text say of it. */
interface Surroundings {
  marks: RichTextMarks;
  kind: LineKind;
  listDepth: number;
  /** Where the outermost list around it stands. */
  depthOfList?: number;
  isNumbered: boolean;
  /** Only the first line of a list item is the item. The others stand below it. */
  item?: { hasLine: boolean; todo?: LineKind["todo"]; sign?: string };
  /** Of the list right around it. */
  numbers?: ListNumbers;
  /** Of the list of terms right around it. */
  hasNumbersAsTerms?: boolean;
  term?: "number" | "words";
  keepsSpace: boolean;
  isInDataTable: boolean;
  isInEquation?: boolean;
  /** A row of a table is one line, whatever its cells hold. */
  isInCell: boolean;
}

class HtmlReader {
  private next: Node | null;
  private readonly nesting = new LineNesting();
  private readonly all: CopiedLine[] = [];
  /** The numbers that list items say themselves. */
  private readonly signs = new Map<CopiedLine, string>();
  /** Lines that are nothing but the number of what they explain, with those right behind them. */
  private readonly numbered: { number: CopiedLine; next: CopiedLine }[] = [];
  private lastNumber?: { number: CopiedLine; item: Surroundings["item"] };
  private readonly around: Surroundings[] = [
    { marks: {}, kind: {}, listDepth: 0, isNumbered: false, keepsSpace: false, isInDataTable: false, isInCell: false },
  ];
  private line: RichTextItem[] = [];
  private lastText?: Text;
  private readonly gaps?: SeenGaps;
  private todo: LineKind["todo"];

  constructor(
    private readonly root: Node,
    private readonly options: HtmlOptions,
  ) {
    this.next = root;
    if (options.plain) this.gaps = new SeenGaps(options.plain);
  }

  /** Reads the next one in the order of the page. Answers whether there are more. */
  readNode(): boolean {
    const { root } = this;
    let node: Node | null = this.next;
    if (!node) return false;
    this.next = this.enter(node) ? node.firstChild : null;
    if (this.next) return true;
    for (; node && node !== root; node = node.parentNode) {
      this.leave(node);
      if (node.nextSibling) {
        this.next = node.nextSibling;
        return true;
      }
    }
    return false;
  }

  finish(): CopiedLine[] {
    this.endLine();
    settleListSigns(this.nesting.lines, this.signs, { ...this.options, areSeen: true });
    this.all.forEach(takeAnswersFromBelow);
    for (const { number, next } of this.numbered) joinNumber(number, next);
    return this.nesting.lines;
  }

  private get here(): Surroundings {
    return this.around.at(-1)!;
  }

  /** Answers whether to go inside; `leave` is called for every node all the same. */
  private enter(node: Node): boolean {
    const outer = this.here;
    if (node.nodeType === Node.TEXT_NODE) this.addText(node as Text);
    const element = node.nodeType === Node.ELEMENT_NODE ? (node as HTMLElement) : undefined;
    const name = node.nodeName.toUpperCase();
    if (isCell(name) && outer.isInDataTable) {
      if (element?.previousElementSibling) this.line.push(outer.isInEquation ? " " : " | ");
    } else if (blocks.has(name)) this.breakLine();
    const formula = element && formulaOf(element, name);
    if (formula) this.line.push(formula);
    const isLeftOut = leftOut.has(name) && !(element && isButtonOfText(element, name));
    const isRead = element && !formula && !isLeftOut && !isHidden(element);
    this.around.push(isRead ? this.surroundingsOf(element, name, outer) : outer);
    return isRead ? !this.readWhole(element, name) : false;
  }

  private leave(node: Node): void {
    const name = node.nodeName.toUpperCase();
    if (blocks.has(name) && !(isCell(name) && this.here.isInDataTable)) this.breakLine();
    this.around.pop();
  }

  private surroundingsOf(element: HTMLElement, name: string, outer: Surroundings): Surroundings {
    const inner = { ...outer };
    const headingLevel = headingLevelOf(element, name);
    if (headingLevel) inner.kind = { ...outer.kind, headingLevel };
    else inner.marks = marksOfElement(element, name, outer.marks, this.options);
    // A heading is bold by itself.
    if (inner.kind.headingLevel) inner.marks = without(inner.marks, RichTextMark.BOLD);
    if (name === "BLOCKQUOTE") inner.kind = { ...outer.kind, isQuote: true };
    if (name === "TABLE") {
      inner.isInDataTable = isTableOfData(element);
      inner.isInEquation = isEquation(element);
    }
    if (isCell(name)) inner.isInCell = outer.isInDataTable;
    if (name === "DL") inner.hasNumbersAsTerms = hasNumbersAsTerms(element);
    if (name === "DT") inner.term = outer.hasNumbersAsTerms !== false && isNumberOfTerm(element) ? "number" : "words";
    if (name === "DD") inner.listDepth++;
    if (name === "DETAILS" && outer.item?.hasLine !== false) {
      Object.assign(inner, {
        item: { hasLine: false },
        isNumbered: false,
        listDepth: outer.listDepth + (outer.item ? 1 : 0),
      });
    }
    if (lists.has(name)) {
      const depthOfList = outer.depthOfList ?? outer.listDepth;
      Object.assign(inner, { listDepth: outer.listDepth + 1, depthOfList, isNumbered: name === "OL", item: undefined });
      inner.numbers = numbersOfList(element, this.all.length === 0 && this.line.length === 0);
    }
    const item = headingLevel ? undefined : listItemOf(element, name);
    if (item) {
      const sign = item.sign ?? (outer.numbers && name === "LI" ? signInList(element, outer.numbers) : undefined);
      inner.item = { hasLine: false, todo: item.todo, sign };
      inner.isNumbered = item.isNumbered ?? outer.isNumbered;
      if (item.depth) inner.listDepth = (outer.depthOfList ?? outer.listDepth) + item.depth;
    }
    // What is done is struck through by itself.
    if (inner.item?.todo === "done") inner.marks = without(inner.marks, RichTextMark.STRIKETHROUGH);
    const whiteSpace = element.style?.whiteSpace;
    if (whiteSpace) inner.keepsSpace = whiteSpace.startsWith("pre") || whiteSpace === "break-spaces";
    else if (isPlainLetter(element)) inner.keepsSpace = true;
    return inner;
  }

  /** Elements that are read at once, not node by node. */
  private readWhole(element: HTMLElement, name: string): boolean {
    if (name === "BR") this.breakLine();
    else if (name === "HR") this.addLine({ key: [], kind: { isDivider: true }, children: [] });
    else if (name === "TABLE" && this.options.hasTables && this.here.isInDataTable && !this.here.isInEquation)
      return this.readTable(element);
    else if (name === "IMG") {
      const image = imageOf(element as HTMLImageElement);
      if (image) this.line.push(image);
    } else if (name === "INPUT") {
      if (element.getAttribute("type") === "checkbox") this.todo = element.hasAttribute("checked") ? "done" : "open";
    } else return this.readCode(element, name);
    return true;
  }

  private readTable(element: HTMLElement): boolean {
    const rows = [...rowsOfTable(element as HTMLTableElement)];
    if (rows.length < 2 || Math.max(...rows.map(({ cells }) => cells.length)) < 2) return false;
    this.endLine();
    for (const line of captionOf(element as HTMLTableElement)) this.addLine(line);
    this.addLine({ key: [], kind: { table: rows }, children: [] });
    return true;
  }

  private readCode(element: HTMLElement, name: string): boolean {
    const code = codeOf(element, name);
    if (!code) return false;
    const words = code.rows.join(" ").trim();
    if (code.rows.length > 1 && !this.here.isInCell) {
      this.endLine();
      this.addLine(codeLine(code.rows, code.language));
    } else if (words) this.line.push(markedText(words, { ...this.here.marks, [RichTextMark.INLINE_CODE]: true }));
    return true;
  }

  private addText(text: Text): void {
    const { keepsSpace, marks } = this.here;
    for (const [index, row] of (keepsSpace ? text.data.split("\n") : [text.data]).entries()) {
      if (index > 0) this.breakLine();
      const words = withoutUnseenSigns(row).replace(/\s+/g, " ");
      if (!words) continue;
      // A reading stands above its word, and only the plain text has it beside that.
      const isAtReading = [this.lastText, text].some((each) => each?.parentElement?.closest("rt"));
      // Writer puts a footnote right behind its number: "1" and "1756" would be a year.
      const isBehindNumber =
        this.lastText?.parentElement?.closest(".sdfootnotesym, .sdendnotesym") && !/^\s/.test(words);
      if (!isAtReading && (isBehindNumber || this.gaps?.isBetween(this.line, words))) this.line.push(" ");
      this.line.push(markedText(words, marks));
      this.lastText = text;
    }
  }

  private breakLine(): void {
    if (this.here.isInCell) this.line.push(" ");
    else this.endLine();
  }

  private endLine(): void {
    const text = trimmed(joined(this.line));
    this.line = [];
    // Also a row of empty cells.
    if (text.every((item) => /^[ |]*$/.test(textOfItem(item) ?? "-"))) return;
    const { kind, item, isNumbered } = this.here;
    const isFirst = item?.hasLine === false;
    const todo = this.todo ?? (isFirst ? item.todo : undefined);
    const own: LineKind = { ...kind, ...(todo && { todo }), ...(isFirst && isNumbered && { isListItem: true }) };
    this.todo = undefined;
    const options = { isFormatted: true, isCell: this.options.isCell };
    const line = this.options.isPiece ? { ...pieceOf(text, options), children: [] } : lineOf(text, own, options);
    if (own.isListItem && item?.sign && !this.options.isPiece) this.signs.set(line, item.sign);
    this.addLine(line);
  }

  private addLine(line: CopiedLine): void {
    const { kind, listDepth, item, term } = this.here;
    this.all.push(line);
    // An item of a list stands below the number.
    if (this.lastNumber && !term && item === this.lastNumber.item)
      this.numbered.push({ number: this.lastNumber.number, next: line });
    this.lastNumber = term === "number" ? { number: line, item } : undefined;
    // A heading in a list stays in its place there.
    const headingLevel = item ? undefined : kind.headingLevel;
    this.nesting.add(line, headingLevel ?? BELOW_HEADINGS + listDepth + (item?.hasLine ? 0.5 : 0), {
      isTableRow: this.here.isInDataTable,
    });
    if (item) item.hasLine = true;
  }
}

/** "7." and the words that it stands before become one line. */
function joinNumber(number: CopiedLine, next: CopiedLine): void {
  const { isListItem, isDivider, table, codeLanguage } = { ...number.kind, ...next.kind };
  if (number.children[0] !== next || isListItem || isDivider || table || codeLanguage !== undefined) return;
  number.key = joined([...number.key, " ", ...next.key]);
  if (next.value) number.value = next.value;
  if (next.kind) number.kind = { ...number.kind, ...next.kind };
  number.children = [...next.children, ...number.children.slice(1)];
}

const FORMATTED = ":not(font, span), [style]";

/** The cells of each row, with the columns in which they begin. Merged ones reach into further columns and rows. */
function* placedCells(table: HTMLTableElement): Generator<{ cells: Map<number, HTMLTableCellElement>; width: number }> {
  /** By column: how many rows a merged cell from above still reaches into. */
  const covered: number[] = [];
  for (const row of table.rows) {
    if (isForWidths(row)) continue;
    const cells = new Map<number, HTMLTableCellElement>();
    let width = 0;
    const leaveCovered = () => {
      for (; covered[width]! > 0; width++) covered[width]!--;
    };
    for (const cell of row.cells) {
      leaveCovered();
      cells.set(width, cell);
      for (const end = width + cell.colSpan; width < end; width++) covered[width] = cell.rowSpan - 1;
    }
    leaveCovered();
    yield { cells, width };
  }
}

/** Where cells are merged, word processors end a table with an unseen row that keeps the widths of its columns. */
const isForWidths = (row: HTMLTableRowElement) => row.getAttribute("height") === "0" && !row.textContent.trim();

export interface TableRow extends TableRowText {
  cells: readonly RichText[];
}

/** In most tables the first row has the names, whatever the program says of it. A name is one line. */
export function* rowsOfTable(table: HTMLTableElement, hasNames = true): Generator<TableRow> {
  const begun = new Set<number>();
  // Where no cell begins, a merged one has only made the table wider than it is.
  for (const { cells } of placedCells(table)) for (const column of cells.keys()) begun.add(column);
  const columns = [...begun].sort((a, b) => a - b);
  let isHeader = hasNames;
  for (const { cells, width } of placedCells(table)) {
    const texts = columns
      .filter((column) => column < width)
      .map((column) => (cells.has(column) ? textOfCell(cells.get(column)!, isHeader ? " " : "\n") : []));
    yield { isHeader, cells: texts };
    isHeader = false;
  }
}

/** It stands above the table, whose rows have no place for it. */
export const captionOf = ({ caption }: HTMLTableElement): CopiedLine[] =>
  caption ? parseHTMLString(caption.innerHTML) : [];

function textOfCell(cell: HTMLTableCellElement, between: string): RichText {
  const words = cell.textContent.replace(/\s+/g, " ").trim();
  // Most cells of large tables are bare, or hold nothing but a break.
  if (!cell.querySelector(words ? FORMATTED : "img")) return words ? [words] : [];
  // The look of the cell itself is that of its table.
  const contents = cell.ownerDocument.createElement("div");
  contents.append(...cell.childNodes);
  cell.append(contents);
  const reader = new HtmlReader(contents, { isPiece: true, isCell: true });
  while (reader.readNode());
  const texts = inOrder(reader.finish()).map(({ key }) => key);
  return join(
    [between],
    texts.filter((text) => text.length > 0),
  );
}

const inOrder = (lines: readonly CopiedLine[]): CopiedLine[] =>
  lines.flatMap((line) => [line, ...inOrder(line.children)]);

const isCell = (name: string) => name === "TD" || name === "TH";

function without(marks: RichTextMarks, mark: RichTextMark): RichTextMarks {
  const { [mark]: _, ...others } = marks;
  return others;
}

/** Neighbours that look the same become one, and across the edges of elements white space counts once. */
function joined(line: readonly RichTextItem[]): RichText {
  const text: RichTextItem[] = [];
  const lookOf = (item: RichTextItem) => JSON.stringify(withText(item, ""));
  for (const item of line) {
    const [last, words] = [text.at(-1), textOfItem(item)];
    const before = textOfItem(last);
    const kept = before?.endsWith(" ") ? words?.replace(/^ /, "") : words;
    if (kept === undefined) text.push(item);
    else if (before !== undefined && lookOf(last!) === lookOf(item))
      text[text.length - 1] = withText(item, before + kept);
    else if (kept) text.push(withText(item, kept));
  }
  return text;
}
