/*
 * Turns the look of a cell into plain elements. The format goes onto the element first, then the
 * type of the column picks a drawing, whose result replaces everything that stood inside. Drawings
 * for boxes and options fall back to text where the content is of another kind. The highlight and
 * the to-do box of a row are drawn apart from this, on the cell around that element, so they
 * outlast a new drawing of the content. Nothing is remembered between calls except in the elements
 * themselves.
 */
import { renderLine } from "#client/editor/line/view/draw_line.ts";
import { markUnasked } from "#client/editor/outline/badges/unasked_clozes.ts";
import type { LineLook } from "#client/editor/outline/notes/notes_port.ts";
import { isRichTextZibReferenceItem, textOfItem } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import type { CellFormat } from "#client/model/tables/cell_formats.ts";
import { wordsOfTime } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type ColumnKind, columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import type { FieldType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";

/** A line that stands in a cell. */
export interface ListLine {
  id: string;
  depth: number;
  text: RichText;
  unaskedClozes?: readonly string[] | null;
  todo?: LineLook["todo"];
}

/** What a cell shows. */
export interface CellLook {
  type: FieldType;
  text: RichText;
  unaskedClozes?: readonly string[] | null;
  /** They stand in the cell below its text. */
  lines?: readonly ListLine[];
  /**
   * Zero counts as no time and leaves the cell empty.
   */
  time?: number;
  format?: CellFormat;
  /**
   * Where it finds nothing for an id, the cell shows no pill for that option.
   */
  find(zibId: string): ZibObject | undefined;
}

export const isTyped = (type: FieldType): boolean => columnKindOf(type).entry === "typed";
export const isComputed = (type: FieldType): boolean => columnKindOf(type).entry === "computed";
/**
 * Only the first item counts, and its case matters: "Yes " is ticked, while "yes", an empty text
 * and null are not.
 */
export const isTicked = (text: RichText | null | undefined): boolean =>
  typeof text?.[0] === "string" && text[0].trim() === "Yes";

/**
 * All children of `element` are replaced, so whatever must survive a drawing belongs outside it.
 */
export function drawCell(element: HTMLElement, look: CellLook): void {
  setFormat(element, look.format ?? {});
  const { content } = columnKindOf(look.type);
  element.classList.toggle("is-checkbox", content === "box");
  element.classList.toggle("is-day", content === "day");
  element.replaceChildren(...drawings[content](look));
}

type Drawing = (look: CellLook) => (Node | string)[];

const drawText: Drawing = ({ text, unaskedClozes, lines = [], format = {} }) => {
  // When a row is taken away, the table view finds its texts and list lines by their class names
  // and hands each to `eraseLine`. Under other names they would be missed.
  const line = make("div", "outline-table-text linear-editor");
  renderLine(line, text);
  markUnasked(line, unaskedClozes ?? []);
  line.dataset.highlight = String(format.highlight ?? "");
  // An empty text makes way only for lines below it. In a cell without lines it stays visible,
  // even when empty.
  line.hidden = text.length === 0 && lines.length > 0;
  return [line, ...lines.map(drawListLine)];
};

/**
 * The type asks for an entry for each kind of content, so a new kind doesn't compile until it has
 * a drawing here.
 */
const drawings: Readonly<Record<ColumnKind["content"], Drawing>> = {
  text: drawText,
  number: drawText,
  day: drawText,
  picture: drawText,
  sound: drawText,
  // What a column of texts has left there gives way to the next choice: nobody should take the cell for an empty one.
  box: (look) => (holdsOnly(look, isAnswer) ? [drawAnswer(isTicked(look.text))] : drawText(look)),
  options: (look) => (holdsOnly(look, isChosen) ? drawOptions(look) : drawText(look)),
  time: ({ time }) => (time ? [wordsOfTime(time)] : []),
};

/**
 * An empty text passes, because `every` holds for an empty array: a column of boxes then shows an
 * unticked box, and one of options shows nothing. A single list line rules the special drawings
 * out, since they would leave it undrawn.
 */
const holdsOnly = ({ lines, text }: CellLook, isOfKind: (item: RichTextItem) => boolean) =>
  !lines?.length && text.every(isOfKind);
/**
 * Each item is tested by itself: "Yes", " No " and blanks pass, "Yes, later" doesn't. An item
 * without text becomes "-", which fails, so the cell is drawn as text.
 */
const isAnswer = (item: RichTextItem) => /^\s*(Yes|No)?\s*$/.test(textOfItem(item) ?? "-");
const isChosen = (item: RichTextItem) => isRichTextZibReferenceItem(item) || textOfItem(item)?.trim() === "";
/**
 * An option that isn't found gives undefined, which becomes an empty array and disappears in
 * `flatMap`: of three ids with one unknown, two pills remain.
 */
const drawOptions: Drawing = ({ find, text }) =>
  getZibIdsFromRichText(text).flatMap((id) => drawOption(find(id)) ?? []);

/** Beside the name of a row, also while somebody writes in it. */
export function drawMarks(cell: HTMLElement, { highlight, todo }: Pick<LineLook, "highlight" | "todo">): void {
  if (highlight) cell.dataset.highlight = highlight;
  else delete cell.dataset.highlight;
  // Only a direct child will do: answers and list lines inside the cell have boxes of the same
  // class. A box found here is changed in place, so drawing the marks again never adds a second
  // one.
  const box = cell.querySelector(":scope > .outline-table-checkbox");
  if (!todo) box?.remove();
  else if (box) box.ariaChecked = String(todo === "done");
  else cell.append(drawBox(todo === "done"));
}

function drawBox(isTicked: boolean): HTMLElement {
  const box = make("span", "outline-table-checkbox");
  box.setAttribute("role", "checkbox");
  box.ariaChecked = String(isTicked);
  return box;
}

/** A screen reader says it with the name of the column. */
function drawAnswer(isTicked: boolean): HTMLElement {
  const box = drawBox(isTicked);
  box.ariaLabel = isTicked ? translate("Yes") : translate("No");
  return box;
}

/**
 * The same element is formatted again and again, so whatever the new format lacks has to be taken
 * off. An empty format clears everything that an earlier one has set.
 */
function setFormat(element: HTMLElement, { fill, color, marks = {}, align }: CellFormat): void {
  if (fill) element.dataset.highlight = fill;
  else delete element.dataset.highlight;
  if (color) element.dataset.color = String(color);
  else delete element.dataset.color;
  for (const mark of ["b", "l", "u", "str", "q"] as const)
    element.classList.toggle(`has-${mark}`, marks[mark] === true);
  element.style.textAlign = align ?? "";
}

function drawOption(option: ZibObject | undefined): HTMLElement | undefined {
  if (!option) return undefined;
  const pill = make("span", "outline-table-option");
  pill.dataset.highlight = option.getHighlightColor() ?? "Gray";
  pill.textContent = option.getKeyAsString();
  return pill;
}

function drawListLine({ id, depth, text, todo, unaskedClozes }: ListLine): HTMLElement {
  const line = make("div", "outline-table-list-line linear-editor");
  line.dataset.line = id;
  line.style.setProperty("--depth", String(depth));
  renderLine(line, text);
  markUnasked(line, unaskedClozes ?? []);
  if (todo) line.append(drawBox(todo === "done"));
  return line;
}

/**
 * Strings among the children become text nodes and are never read as markup, so names typed by
 * users can be passed as they are.
 */
export function make(tag: string, className: string, ...children: (Node | string)[]): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...children);
  return element;
}
