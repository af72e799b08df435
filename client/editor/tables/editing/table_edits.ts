import { actionsForKey } from "#client/editor/keys/key_bindings.ts";
import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { richTextFromString } from "#client/model/rich_text/elements.ts";
import { modifyMarkOnRange } from "#client/model/rich_text/marks.ts";
import { length as lengthOfText } from "#client/model/rich_text/positions.ts";
import { turnListIntoText } from "#client/model/tables/list_cells.ts";
import { type CellText, orderRows, writeCells } from "#client/model/tables/row_writing.ts";
import { addTableColumn, addTableRows, orderColumns } from "#client/model/tables/table_edits.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { HighlightColor } from "#client/records/highlight_colors.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdRows } from "#client/search/portals/portal_rows.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CellPlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { isComputed, isTicked, isTyped } from "../view/cell_drawing.ts";
import { cellsOfTable } from "./chosen_cells.ts";

const markOfLetter: Readonly<Record<string, "b" | "l" | "u">> = {
  b: RichTextMark.BOLD,
  i: RichTextMark.ITALIC,
  u: RichTextMark.UNDERLINE,
};

type TextMark = (typeof markOfLetter)[string] | typeof RichTextMark.TEXT_COLOR;

const colorOfAction = {
  TextColorLevelRed: 1,
  TextColorLevelOrange: 2,
  TextColorLevelYellow: 3,
  TextColorLevelGreen: 4,
  TextColorLevelPurple: 5,
  TextColorLevelBlue: 6,
  TextColorGray: 7,
  TextColorClear: undefined,
} as const;

/** Thousands of rows take seconds. */
const NOTICE_AFTER_MS = 1000;

/** What is done with the cells, rows and columns of one table. Each edit is one step for undo. */
export class TableEdits {
  private writing = 0;

  constructor(private readonly block: TableBlock) {}

  get isWriting(): boolean {
    return this.writing > 0;
  }

  /** Shows the result at once: nobody waits for the next frame. */
  async write<T>(name: string, body: (table: ZibObject) => Promise<T>): Promise<T | undefined> {
    const { notes, outline } = this.block;
    const { table } = notes;
    if (!table || outline.readOnly) return undefined;
    outline.texts.endTyping();
    this.writing++;
    let notice: string | undefined;
    const timer = setTimeout(() => {
      notice = toast.info(translate("Changing the table…"), { autoClose: false });
    }, NOTICE_AFTER_MS);
    try {
      return await outline.writes.addAtOnce(name, () => body(table));
    } finally {
      clearTimeout(timer);
      if (notice) toast.dismiss(notice);
      this.writing--;
      outline.docUpdated = true;
      this.block.refresh();
    }
  }

  /** Without those that nobody can write. */
  get selectedPlaces(): CellPlace[] {
    const { notes, selectedCells } = this.block;
    return selectedCells.flat().filter((place) => !isComputed(notes.typeOf(place)));
  }

  async writeTexts(cells: readonly CellText[]): Promise<void> {
    if (cells.length > 0) await this.write("writeCells", (table) => writeCells(table, cells));
  }

  clear(): Promise<void> {
    return this.writeTexts(this.selectedPlaces.map((place) => ({ ...place, text: [] })));
  }

  /** As most of them are not. Answers whether there are boxes in the selection. */
  toggleSelected(): boolean {
    const { notes } = this.block;
    const boxes = this.selectedPlaces.filter((place) => columnKindOf(notes.typeOf(place)).content === "box");
    if (boxes.length === 0) return false;
    const ticked = boxes.filter((place) => isTicked(notes.textOf(place))).length;
    const text = [ticked > boxes.length - ticked ? "No" : "Yes"];
    void this.writeTexts(boxes.map((place) => ({ ...place, text })));
    return true;
  }

  /** The only line of a cell becomes its text, and the caret stays at its beginning. Answers whether the cell can hold one. */
  turnListIntoText(place: CellPlace): boolean {
    const { block } = this;
    // Its line may not be written yet.
    const cell = block.notes.cellZib(place);
    const column = block.notes.find(place.columnId);
    if (!cell || !column || !isTyped(block.notes.typeOf(place))) return false;
    void holdingKeys(async () => {
      await writeAllEdits();
      const offset = lengthOfText(block.notes.textOf(place));
      block.select(place);
      const isText = await this.write("turnListCellToText", () => turnListIntoText(cell));
      block.type(place, isText ? { offset } : { inList: { isAtStart: true } });
    });
    return true;
  }

  /** Bold, italic or underlined: all of the texts, or none when all are. Answers whether the letter stands for one. */
  toggleMark(letter: string): boolean {
    const mark = markOfLetter[letter];
    if (mark) void this.setMark(mark, true);
    return mark !== undefined;
  }

  /** The user's keys for colours. The colour that all texts have goes. */
  toggleColor(event: KeyboardEvent): boolean {
    const action = actionsForKey(event).find((each) => each in colorOfAction);
    if (action) void this.setMark(RichTextMark.TEXT_COLOR, colorOfAction[action as keyof typeof colorOfAction]);
    return action !== undefined;
  }

  /** On the texts of the selected cells, with the lines in them. What all of them have already is taken away. */
  async setMark(mark: TextMark, value: true | HighlightColor | undefined): Promise<void> {
    const { block, selectedPlaces } = this;
    const { notes } = block;
    await block.readRows([...new Set(selectedPlaces.map(({ rowId }) => rowId))]);
    const places = selectedPlaces.filter((place) => isTyped(notes.typeOf(place)));
    const texts = places
      .map((place) => ({ ...place, text: notes.textOf(place) }))
      .filter(({ text }) => text.length > 0);
    const lines = places.flatMap((place) => notes.lookOf(place).lines ?? []);
    const hasMark = (item: RichText[number]) =>
      typeof item !== "string" && (item.i !== RichTextElementKind.TEXT || item[mark] === value);
    const isOn = value !== undefined && [...texts, ...lines].every(({ text }) => text.every(hasMark));
    const change = (text: RichText) => modifyMarkOnRange(text, 0, lengthOfText(text), mark, isOn ? undefined : value);
    await this.write("formatCells", async (table) => {
      await writeCells(
        table,
        texts.map((cell) => ({ ...cell, text: change(cell.text) })),
      );
      for (const { id } of lines)
        await replaceZibText(id, ({ key, value: back }) => ({
          key: change(key),
          ...(back && { value: change(back) }),
        }));
    });
  }

  /** The new row has the selection, in the column where the user is, and the keys that follow. */
  addRow(index: number, inColumn?: string): Promise<void> {
    const { block } = this;
    const isBeside = index < block.notes.rows.length && block.selectedRows.length === 0;
    const columnId = inColumn ?? (isBeside ? block.focus?.place.columnId : undefined);
    return holdingKeys(async () => {
      // A filter would take the blank row away again before the user is in it.
      const release = block.notes.table && holdRows(block.notes.table);
      try {
        const [row] = (await this.write("addTableRow", (table) => this.addMatchingRows(table, index))) ?? [];
        if (!row) return;
        block.notes.noteNewRow(row._id);
        block.keys.way.noteNewRow(row._id);
        block.select({ rowId: row._id, columnId: columnId ?? block.notes.grid.columns[0]! });
      } finally {
        release?.();
      }
    });
  }

  /** One that the filter would hide goes as soon as the user leaves it. */
  private async addMatchingRows(table: ZibObject, index: number): Promise<ZibObject[]> {
    const rows = await addTableRows(table, index);
    const { meetFilter } = await import("../menus/stored_filter.ts");
    await meetFilter(this.block, rows);
    return rows;
  }

  /** Before the column with this place among all. The user says next what it is. */
  async addColumn(index: number): Promise<void> {
    const { block } = this;
    const { notes } = block;
    const rowId = block.focus?.place.rowId ?? notes.grid.rows[0];
    await holdingKeys(async () => {
      const column = await this.write("addTableColumn", (table) => addTableColumn(table, index));
      if (!column) return;
      const columnId = column._id;
      if (notes.hasHeaderCells) block.type({ rowId: notes.data!.tag._id, columnId });
      else if (rowId) block.select({ rowId, columnId });
      if (notes.isSimple) return;
      const { setUpColumn } = await import("../menus/column_menu.ts");
      void setUpColumn(block, column);
    });
  }

  /** To the place that `beforeId` has now; without it, to the end. */
  async moveRows(rowIds: readonly string[], beforeId: string | undefined): Promise<void> {
    const { rows } = this.block.notes;
    const rest = rows.filter((id) => !rowIds.includes(id));
    const at = beforeId ? rest.indexOf(beforeId) : rest.length;
    const ordered = rest.toSpliced(at, 0, ...rowIds);
    const isMove = at >= 0 && ordered.some((id, i) => id !== rows[i]);
    if (isMove) await this.write("moveTableRows", (table) => orderRows(table, ordered));
  }

  /** Beside the next column that is shown, on this side. */
  async moveColumn(column: ZibObject, direction: 1 | -1): Promise<void> {
    const { visible = [] } = this.block.notes.data ?? {};
    const next = visible[visible.findIndex(({ _id }) => _id === column._id) + direction];
    if (next) await this.moveColumnBeside(column, next, direction);
  }

  async moveColumnBeside(column: ZibObject, other: ZibObject, side: 1 | -1): Promise<void> {
    const { columns = [] } = this.block.notes.data ?? {};
    const rest = columns.filter(({ _id }) => _id !== column._id);
    const at = rest.findIndex(({ _id }) => _id === other._id) + (side > 0 ? 1 : 0);
    await this.write("reorder-column", (table) => orderColumns(table, rest.toSpliced(at, 0, column)));
  }

  /** Enter, F2 or a click: the caret for texts, and for other kinds what they are chosen from. */
  open(place: CellPlace, typed = ""): void {
    const { block } = this;
    const type = block.notes.typeOf(place);
    if (isTyped(type)) block.type(place);
    else if (columnKindOf(type).content === "box") {
      const isOn = isTicked(block.notes.textOf(place));
      void this.writeTexts([{ ...place, text: richTextFromString(isOn ? "No" : "Yes") }]);
    } else if (!isComputed(type) && !block.readOnly) {
      const anchor = block.view.cellAt(place);
      const load = () => import("./cell_pickers.tsx");
      // The next keys are meant for what opens.
      if (anchor) void holdingKeys(async () => (await load()).openPicker(cellsOfTable(block), [place], anchor, typed));
    }
  }

  /** Its menu begins with its name. */
  openColumn(columnId: string): void {
    const load = () => import("../menus/column_menu.ts");
    void holdingKeys(async () => (await load()).showColumnMenu(this.block, columnId));
  }
}
