import { columnKindOf } from "#client/records/column_kinds.ts";
import "./table.css";
import { dequal } from "dequal";
import { eraseLine } from "#client/editor/line/view/draw_line.ts";
import { waitingCut } from "#client/editor/outline/pasting/waiting_cut.ts";
import { placeChildren } from "#client/editor/outline/view/outline_view.ts";
import { mountResultLimit } from "#client/editor/query_builder/result_limit.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { PlusIcon } from "#client/ui/icons/icons.ts";
import { type CellPlace, type CellRange, type Grid, keyOfPlace } from "../cell_places.ts";
import type { TableNotes } from "../table_notes.ts";
import { type CellLook, drawCell, drawMarks, make } from "./cell_drawing.ts";
import { iconElement } from "./icon_element.ts";
import { RowWindow } from "./row_window.ts";
import { StickyHeader } from "./sticky_header.ts";
import { iconOfType } from "./type_icons.ts";

interface DrawnRow {
  element: HTMLElement;
  /** Of the notes, when it was drawn. */
  version?: number;
  cells: Map<string, { element: HTMLElement; look?: Omit<CellLook, "find"> }>;
}

const { TABLE_CELL_HEIGHT, TABLE_SORT, TABLE_WIDTH } = ZibFieldKeys;
const SIMPLE_WIDTH = 120;
const LEAST_SHARED = 150;
/** As in the styles: what stands beside the columns. */
const HANDLE_ROOM = 24;
const EDGE_ROOM = 4;
export const LEAST_WIDTH = 40;
const LEAST_HEIGHT = 36;
/** Rows are mounted this far around the visible part. */
const MARGIN = 400;
/** When fewer rows than these beside the mounted ones have their cells in memory, more are read. */
const ROWS_NEAR = 20;
const ROWS_AHEAD = 80;

/** Draws the header and the rows in sight as plain elements. */
export class TableView {
  readonly element = make("div", "outline-table");
  readonly bar = make("div", "outline-table-bar");
  readonly header = make("div", "outline-table-row outline-table-header");
  private readonly body = make("div", "outline-table-body");
  private readonly gaps = [1, 2, 3].map(() => make("div", "outline-gap"));
  private readonly sheet = make("div", "outline-table-sheet", this.header, this.body);
  readonly scroller = make("div", "outline-table-scroller", this.sheet);
  /** At the lower edge of the window, however far below the last row is. */
  private readonly scrollbar = make("div", "outline-table-scrollbar", make("div", ""));
  readonly addColumn = make("button", "outline-table-add-column", iconElement(PlusIcon, 16));
  /** Makes a simple table larger or smaller. */
  readonly corner = make("span", "outline-table-corner");
  /** Has the keys while cells are selected: input methods write only where there is a text. */
  readonly typing = make("div", "outline-table-typing");
  /** What stands in it beside the cells neither scrolls with them nor gives them something to scroll to. */
  readonly frame = make(
    "div",
    "outline-table-frame",
    ...[this.scroller, this.scrollbar, this.addColumn, this.corner, this.typing],
  );
  readonly addRow = make("button", "outline-table-add-row");
  private readonly notice = make("div", "outline-table-notice");
  private readonly sticky: StickyHeader;
  private readonly drawn = new Map<string, DrawnRow>();
  private readonly window = new RowWindow();
  private version = 0;
  private limitNotice?: ReturnType<typeof mountResultLimit>;
  private reachedLimit?: number;
  private readonly resizes = new ResizeObserver((entries) => {
    for (const { target, borderBoxSize } of entries)
      this.window.setHeight((target as HTMLElement).dataset.row!, borderBoxSize[0]!.blockSize);
  });
  private readonly roomChanges = new ResizeObserver(() => this.readWidths());
  private widths = new Map<string, number>();
  private selected: { rows: Set<string>; columns: Set<string>; active?: CellPlace } = {
    rows: new Set(),
    columns: new Set(),
  };
  /** Its elements must stay: the caret is in them. */
  keptRow: string | undefined;
  liveKey: string | undefined;

  constructor(
    private readonly notes: TableNotes,
    private readonly viewport: HTMLElement,
    linesAbove: number,
  ) {
    const { header, scroller } = this;
    this.sticky = new StickyHeader({ header, scroller, viewport, linesAbove });
    this.element.tabIndex = -1;
    this.element.setAttribute("role", "grid");
    this.typing.tabIndex = -1;
    this.typing.role = "textbox";
    // Only lines and fields are "true": they have an undo of their own.
    this.typing.contentEditable = "plaintext-only";
    this.addRow.textContent = translate("New row");
    this.addColumn.ariaLabel = translate("Add column");
    this.roomChanges.observe(scroller);
    scrollTogether(scroller, this.scrollbar);
    this.element.append(this.bar, this.sticky.element, this.frame, this.addRow, this.notice);
  }

  dispose(): void {
    this.resizes.disconnect();
    this.roomChanges.disconnect();
    this.limitNotice?.remove();
    for (const [id, row] of this.drawn) this.erase(id, row);
    this.element.remove();
  }

  holdsKeys(element: EventTarget | null): boolean {
    return element === this.element || element === this.typing;
  }

  /** What is composed there stands over the cell that it is meant for, or below it where its row is still to come. */
  placeTyping(place: CellPlace, isBelow: boolean): void {
    const cell = this.cellAt(place)?.getBoundingClientRect();
    if (!cell) return;
    const { left, top } = this.frame.getBoundingClientRect();
    const { style } = this.typing;
    style.inset = `${(isBelow ? cell.bottom : cell.top) - top}px auto auto ${cell.left - left}px`;
    style.width = `${cell.width}px`;
    style.minHeight = `${cell.height}px`;
  }

  /** It is empty while it has the keys: a screen reader says the name of the column in its place, and what stands in the cell. */
  nameTyping({ rowId, columnId }: CellPlace, isAtCell: boolean): void {
    const rowIds = new Set([this.header.dataset.row!, ...(isAtCell ? [rowId] : [])]);
    const cells = [...rowIds].map((id) => this.cellAt({ rowId: id, columnId }));
    this.typing.ariaLabelledByElements = cells.flatMap((cell) => cell?.firstElementChild ?? []);
  }

  /** After a change of the notes. */
  draw(): void {
    const { data, isSimple, table } = this.notes;
    this.frame.hidden = !data;
    if (!data || !table) return;
    this.element.classList.toggle("is-simple", isSimple);
    this.element.classList.toggle("is-sorted", !!table[TABLE_SORT]?.length);
    this.element.dataset.cellHeight = table[TABLE_CELL_HEIGHT] ?? "";
    this.readWidths();
    this.drawHeader(data.visible);
    this.sticky.draw();
    this.redrawRows();
    const limit = table.getMaxSearchPortalResults();
    const reached = this.notes.rows.length >= limit ? limit : undefined;
    // It is the same after nearly every key.
    if (reached === this.reachedLimit) return;
    this.reachedLimit = reached;
    this.limitNotice ??= mountResultLimit(this.notice);
    this.limitNotice.show(reached === undefined ? undefined : { limit: reached, rootId: this.notes.rootId });
  }

  /** Columns that nobody has made wider or narrower share the room that the others leave. */
  private readWidths(): void {
    const { data, isSimple, table } = this.notes;
    if (!data || !table) return;
    const stored = table[TABLE_WIDTH] ?? {};
    const own = data.visible.flatMap(({ _id }) => stored[_id]?.w ?? []);
    const room = this.scroller.clientWidth - HANDLE_ROOM - EDGE_ROOM - own.reduce((sum, width) => sum + width, 0);
    const shared = Math.floor(room / (data.visible.length - own.length));
    const usual = isSimple ? SIMPLE_WIDTH : Math.max(LEAST_SHARED, shared);
    this.widths = new Map(data.visible.map(({ _id }) => [_id, Math.max(LEAST_WIDTH, stored[_id]?.w ?? usual)]));
    this.applyWidths();
  }

  widthOf(columnId: string): number {
    return this.widths.get(columnId) ?? LEAST_WIDTH;
  }

  /** While an edge is dragged. */
  setWidth(columnId: string, width: number): void {
    this.widths.set(columnId, Math.max(LEAST_WIDTH, width));
    this.applyWidths();
  }

  private applyWidths(): void {
    const columns = [...this.widths.values()].map((width) => `${Math.round(width)}px`);
    this.sheet.style.setProperty("--columns", columns.join(" "));
    this.element.style.setProperty("--names-width", columns[0] ?? "0px");
    const width = [...this.widths.values()].reduce((sum, each) => sum + Math.round(each), 0);
    this.frame.style.setProperty("--sheet-width", `${width}px`);
  }

  private drawHeader(columns: readonly ZibObject[]): void {
    const { data, hasHeaderCells, table } = this.notes;
    const tagId = data!.tag._id;
    this.header.classList.toggle("is-hidden", this.notes.isSimple && !hasHeaderCells);
    this.header.dataset.row = tagId;
    const sort = table![TABLE_SORT] ?? [];
    let row = this.drawn.get(tagId);
    if (!row) this.drawn.set(tagId, (row = { element: this.header, cells: new Map() }));
    this.placeCells(row, columns, "outline-table-header-cell");
    for (const column of columns) {
      const cell = row.cells.get(column._id)!;
      const { element } = cell;
      let handle = element.querySelector<HTMLElement>(":scope > .outline-table-column-handle");
      if (!handle) {
        handle = make("button", "outline-table-column-handle");
        handle.ariaLabel = translate("Column");
        element.append(handle, make("span", "outline-table-column-edge"));
      }
      const order = sort.find(({ zibId }) => zibId === column._id)?.order;
      const arrow = order ? (order === SortDirection.DESCENDING ? " ↓" : " ↑") : "";
      if (hasHeaderCells) this.drawCellAt(row, { rowId: tagId, columnId: column._id });
      else {
        const type = this.notes.typeOf({ rowId: "", columnId: column._id });
        const name = this.notes.nameOf(column);
        const sign = make("span", "outline-table-column-type", iconElement(iconOfType(type), 14));
        const label = make("span", "outline-table-column-name", name + arrow);
        element.querySelector(":scope > .outline-table-cell-inside")!.replaceChildren(sign, label);
        cell.look = undefined;
      }
    }
  }

  /** With what the notes say now. */
  redrawRows(): void {
    this.version++;
    this.drawRows();
  }

  /** Those in sight. That is so in every frame of scrolling: what stands there already stays as it is. */
  drawRows(): void {
    const { rows } = this.notes;
    const view = this.viewport.getBoundingClientRect();
    const body = this.body.getBoundingClientRect();
    const { top } = body;
    this.sticky.update(view, body);
    const { first, end } = this.window.find(rows, view.top - MARGIN - top, view.bottom + MARGIN - top);
    const shown = rows.slice(first, end);
    const kept =
      this.keptRow && rows.includes(this.keptRow) && !shown.includes(this.keptRow) ? this.keptRow : undefined;
    const mounted = new Set(kept ? [...shown, kept] : shown);
    for (const [id, row] of this.drawn) if (row.element !== this.header && !mounted.has(id)) this.erase(id, row);
    const columns = this.notes.data?.visible ?? [];
    const elements = [...mounted].map((id) => [id, this.drawRow(id, columns)] as const);
    const keptElement = elements.find(([id]) => id === kept)?.[1];
    const inside = elements.filter(([id]) => id !== kept).map(([, element]) => element);
    const gaps = this.gaps.values();
    const gapOf = (from: number, to: number): HTMLElement[] => {
      if (from >= to) return [];
      const gap = gaps.next().value!;
      gap.style.height = `${this.window.heightOfAll(rows.slice(from, to))}px`;
      return [gap];
    };
    // The row with the caret stands at its place, however far from the others.
    const around = (from: number, to: number): HTMLElement[] => {
      const at = kept ? rows.indexOf(kept) : -1;
      return at >= from && at < to ? [...gapOf(from, at), keptElement!, ...gapOf(at + 1, to)] : gapOf(from, to);
    };
    const order = [...around(0, first), ...inside, ...around(end, rows.length)];
    placeChildren(this.body, order, this.keptRow ? this.drawn.get(this.keptRow)?.element : undefined);
    void this.loadAround(first, end, [...mounted]);
  }

  /** Whatever comes into memory has the table drawn anew. Row by row, that would be so at each step of a scroll. */
  private async loadAround(first: number, end: number, mounted: readonly string[]): Promise<void> {
    const { notes } = this;
    const load = async (rowIds: readonly string[]) => {
      if ((await notes.loadCells(rowIds)) && this.element.isConnected) this.redrawRows();
    };
    await load(mounted);
    const around = (count: number) => notes.rows.slice(Math.max(0, first - count), end + count);
    if (!notes.hasCellsOf(around(ROWS_NEAR))) await load(around(ROWS_AHEAD));
  }

  private drawRow(rowId: string, columns: readonly ZibObject[]): HTMLElement {
    let row = this.drawn.get(rowId);
    const isNew = !row;
    if (!row) {
      const handle = make("button", "outline-table-row-handle");
      handle.ariaLabel = translate("Row");
      row = { element: make("div", "outline-table-row", handle), cells: new Map() };
      row.element.dataset.row = rowId;
      this.drawn.set(rowId, row);
      this.resizes.observe(row.element);
    }
    if (row.version === this.version) return row.element;
    row.version = this.version;
    this.placeCells(row, columns, "");
    for (const { _id: columnId } of columns) this.drawCellAt(row, { rowId, columnId });
    const name = row.cells.get(this.notes.data?.tag._id ?? "");
    if (name) drawMarks(name.element, this.notes.marksOf(rowId));
    if (isNew) this.markRow(rowId, row);
    return row.element;
  }

  private placeCells(row: DrawnRow, columns: readonly ZibObject[], className: string): void {
    const ids = columns.map(({ _id }) => _id);
    if (dequal([...row.cells.keys()], ids)) return;
    const before = new Map(row.cells);
    row.cells.clear();
    for (const id of ids) {
      const cell = before.get(id) ?? {
        element: make("div", `outline-table-cell ${className}`, make("div", "outline-table-cell-inside")),
      };
      cell.element.dataset.column = id;
      cell.element.classList.toggle("is-name", id === this.notes.data?.tag._id);
      cell.element.setAttribute("role", className ? "columnheader" : "gridcell");
      row.cells.set(id, cell);
      before.delete(id);
      row.element.append(cell.element);
    }
    for (const { element } of before.values()) element.remove();
  }

  private drawCellAt(row: DrawnRow, place: CellPlace): void {
    if (keyOfPlace(place) === this.liveKey) return;
    const cell = row.cells.get(place.columnId)!;
    const { find, ...look } = this.notes.lookOf(place);
    // Options have names and colours of their own.
    if (columnKindOf(look.type).content !== "options" && cell.look && dequal(cell.look, look)) return;
    cell.look = look;
    drawCell(cell.element.firstElementChild as HTMLElement, { ...look, find });
  }

  /** What the editor has left in the cell is drawn anew. */
  forget({ rowId, columnId }: CellPlace): void {
    const row = this.drawn.get(rowId);
    const cell = row?.cells.get(columnId);
    if (!cell) return;
    row!.version = undefined;
    cell.look = undefined;
  }

  cellAt({ rowId, columnId }: CellPlace): HTMLElement | undefined {
    return this.drawn.get(rowId)?.cells.get(columnId)?.element;
  }

  /** Where a row is, or would be if it were mounted. */
  partOf({ rowId }: CellPlace): DOMRect | undefined {
    const { rows } = this.notes;
    const mounted = this.drawn.get(rowId)?.element.getBoundingClientRect();
    const at = rows.indexOf(rowId);
    if (mounted || at < 0) return mounted;
    const { top, left, width } = this.body.getBoundingClientRect();
    return new DOMRect(left, top + this.window.heightOfAll(rows.slice(0, at)), width, LEAST_HEIGHT);
  }

  placeOf(target: EventTarget | null): CellPlace | undefined {
    const cell = target instanceof Element ? target.closest<HTMLElement>(".outline-table-cell") : null;
    const row = cell?.closest<HTMLElement>(".outline-table-row");
    return row && this.element.contains(row) ? { rowId: row.dataset.row!, columnId: cell!.dataset.column! } : undefined;
  }

  /** Rows that were chosen one by one take the place of those in the rectangle. */
  showSelected(
    grid: Grid,
    range: CellRange | undefined,
    active: CellPlace | undefined,
    chosenRows?: readonly string[],
  ): void {
    const rows = new Set(chosenRows ?? (range && grid.rows.slice(range.top, range.bottom + 1)));
    const columns = new Set(range && grid.columns.slice(range.left, range.right + 1));
    const headerId = this.header.dataset.row!;
    const isAtHeader = () => this.selected.rows.has(headerId);
    const wasAtHeader = isAtHeader();
    this.selected = { rows, columns, active };
    for (const [rowId, row] of this.drawn) this.markRow(rowId, row);
    // The copy shows what is selected too.
    if (this.notes.hasHeaderCells && (wasAtHeader || isAtHeader())) this.sticky.draw();
  }

  markCut(): void {
    for (const [rowId, row] of this.drawn) this.markRow(rowId, row);
  }

  private markRow(rowId: string, row: DrawnRow): void {
    const { rows, columns, active } = this.selected;
    const isInRange = rows.size * columns.size > 1 && rows.has(rowId);
    for (const [columnId, { element }] of row.cells) {
      element.classList.toggle("is-selected", isInRange && columns.has(columnId));
      element.classList.toggle("is-active", active?.rowId === rowId && active.columnId === columnId);
      element.classList.toggle("is-cut", waitingCut.hasCell(keyOfPlace({ rowId, columnId })));
    }
  }

  private erase(id: string, row: DrawnRow): void {
    this.drawn.delete(id);
    this.resizes.unobserve(row.element);
    for (const text of row.element.querySelectorAll<HTMLElement>(".outline-table-text, .outline-table-list-line"))
      eraseLine(text);
    row.element.remove();
  }
}

/** What one has handed over comes back from the other a frame later, and would hold up whoever drags. */
function scrollTogether(...both: [HTMLElement, HTMLElement]): void {
  let handedOver = 0;
  for (const [from, to] of [both, both.toReversed()] as [HTMLElement, HTMLElement][]) {
    const follow = () => {
      if (from.scrollLeft !== handedOver) to.scrollLeft = handedOver = from.scrollLeft;
    };
    from.addEventListener("scroll", follow, { passive: true });
  }
}
