/*
 * Turns what the pointer does on a table into calls on its block. The constructor hangs the
 * listeners on the table's element, and a press is sorted by the element under it, then handed to
 * the handler for a row, a column, an edge or a cell. Handlers that may turn into a drag give
 * their callbacks to followPointer and keep the state of the drag in local variables. Menus are
 * imported when they are first needed, and the promises of the column menus are kept, so that a
 * double click can wait for them before it asks for a new name.
 */
import { readPaste } from "#client/editor/line/input/clipboard.ts";
import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { closeMenu } from "#client/ui/popups/context_menu.tsx";
import { type CellPlace, isSamePlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { isTyped } from "../view/cell_drawing.ts";
import { LEAST_WIDTH } from "../view/table_view.ts";
import { dragCorner } from "./corner_drag.ts";

/**
 * The press listener sits on the whole table, so presses on these parts bubble up to it as well.
 * They are skipped there, since some have listeners of their own and none should select a cell.
 */
const NOT_CELLS =
  ".outline-table-bar, .outline-table-add-row, .outline-table-add-column, .outline-table-corner, .outline-table-list";

/**
 * Asked only while somebody is typing. The event then goes on untouched, without the menu of the
 * cell.
 */
const HAS_OWN_MENU = ".outline-table-text .line-image, .outline-table-list :is(.is-selected, .line-image, .reference)";

/** What a press in a table begins: a caret, a selection of cells, or a drag of a row, a column or an edge. */
export class TablePointer {
  /** Those of the last two clicks on names. The first one may come last, since it loads what both need. */
  private columnMenus: (Promise<void> | undefined)[] = [];

  /**
   * The listeners and the drags share one signal, so a single abort ends them together.
   */
  constructor(
    private readonly block: TableBlock,
    private readonly signal: AbortSignal,
  ) {
    const { element, addColumn, addRow, corner } = block.view;
    element.addEventListener("pointerdown", (event) => this.onPress(event), { signal });
    element.addEventListener("contextmenu", (event) => this.onContextMenu(event), { signal });
    element.addEventListener("dblclick", (event) => this.onDoubleClick(event), { signal });
    element.addEventListener("drop", (event) => this.onDrop(event), { signal });
    addRow.addEventListener("click", () => void block.edits.addRow(block.notes.rows.length), { signal });
    addColumn.addEventListener("click", () => void block.edits.addColumn(Number.POSITIVE_INFINITY), { signal });
    corner.addEventListener("pointerdown", (event) => dragCorner(event, block, signal), { signal });
  }

  /**
   * The order of the tests matters. An edge or a handle lies within a place that would pass a
   * later test, too: a press on the edge of a header would otherwise start to move the column.
   * Where the header has cells to type in, only the handle takes hold of the column, and the rest
   * of the header is pressed like a cell.
   */
  private onPress(event: PointerEvent): void {
    const { block } = this;
    const { target } = event;
    if (!(target instanceof Element) || target.closest(NOT_CELLS)) return;
    // This has to come before the test of the button. The caret is put into the cell on the press,
    // so that an editor is there when the contextmenu event follows.
    const place = block.view.placeOf(target);
    // The editor of the text has the menu of an image.
    if (event.button === 2 && place && target.closest(".outline-table-text .line-image")) block.typeUnderPointer(place);
    if (event.button !== 0) return;
    if (target.closest(".outline-table-row-handle"))
      this.pressRow(event, target.closest<HTMLElement>(".outline-table-row")!);
    else if (target.closest(".outline-table-column-edge")) this.dragEdge(event, place!);
    else if (
      place &&
      this.isHeader(place) &&
      (!block.notes.hasHeaderCells || target.closest(".outline-table-column-handle"))
    ) {
      this.pressColumn(event, place);
    } else if (place) this.pressCell(event, place);
  }

  /**
   * The header has the id of the tag as its row. Without data the comparison is with undefined,
   * and no place counts as header.
   */
  private isHeader({ rowId }: CellPlace): boolean {
    return rowId === this.block.notes.data?.tag._id;
  }

  /**
   * Goes from the narrowest case to the widest: a checkbox, a caret that is already in the cell,
   * an extension with Shift, and at last a new caret or selection.
   */
  private pressCell(event: PointerEvent, place: CellPlace): void {
    const { block } = this;
    const { focus, notes, view } = block;
    const target = event.target as Element;
    if (target.matches(":is(.outline-table-cell, .outline-table-list-line) > .outline-table-checkbox")) {
      event.preventDefault();
      // A box in a list belongs to the note of its line, any other to the note of the row.
      const todoId = target.closest<HTMLElement>("[data-line]")?.dataset.line ?? place.rowId;
      void block.edits.write("toggleTodo", async () => notes.find(todoId)?.toggleTodoStatus());
      return;
    }
    // The cell has the caret already, so a press on its text is left to the browser, which moves
    // the caret or selects words. Beside the text the press goes on to the cases below.
    if (focus?.isTyping && view.liveKey && view.cellAt(place)?.contains(document.activeElement)) {
      if (target.closest(".outline-table-text")) {
        this.selectWhileDragging(event, place);
        return;
      }
    }
    if (event.shiftKey && focus) {
      event.preventDefault();
      block.select(place, focus.anchor);
      return;
    }
    // In a read-only table this is false for every cell, so a press there selects and does not
    // type.
    const isText = isTyped(notes.typeOf(place)) && !block.readOnly;
    const isOnText = target.closest(".outline-table-text") !== null;
    const lineId = target.closest<HTMLElement>("[data-line]")?.dataset.line;
    if (isText && lineId) {
      event.preventDefault();
      block.type(place, { inList: { lineId } });
    } else if (isText && this.isNumber(place)) {
      event.preventDefault();
      // Who presses a number means another one.
      block.type(place, { anchor: 0, isCellText: isOnText });
    } else if (isText && isOnText) block.typeUnderPointer(place);
    else {
      // A press beside the text would give the browser no words to put a caret at. The cell is
      // therefore entered or selected by the block itself.
      event.preventDefault();
      if (isText) block.type(place);
      else block.select(place);
    }
    // Opening waits for the click, so that a drag can start in a cell that has no text without its
    // editor popping up. A typed cell has its caret by now and needs nothing more.
    this.selectWhileDragging(event, place, () => {
      if (!isText && !block.readOnly) block.edits.open(place);
    });
  }

  private isNumber(place: CellPlace): boolean {
    return columnKindOf(this.block.notes.typeOf(place)).content === "number";
  }

  /** A selection that leaves its cell becomes one of cells. */
  private selectWhileDragging(event: PointerEvent, anchor: CellPlace, click?: () => void): void {
    const { block, signal } = this;
    followPointer(event, block.place.outline.view.scroller, {
      signal,
      begin: () => true,
      // The place is looked up by coordinates, since the pointer may have left the cell of the
      // press. Dragging from A to B selects both; back over A the place equals the anchor, but
      // isSelecting is true by then, so the selection shrinks to A again. Beside the cells, or
      // over a row that the grid does not have, the last selection stays.
      move: (x, y) => {
        const place = block.view.placeOf(document.elementFromPoint(x, y));
        const isSelecting = block.focus !== undefined && !block.focus.isTyping;
        const isElsewhere = place && (place.rowId !== anchor.rowId || place.columnId !== anchor.columnId);
        const { rows } = block.notes.grid;
        if (place && rows.includes(place.rowId) && (isElsewhere || isSelecting)) block.select(place, anchor);
        return isSelecting;
      },
      end: () => {},
      click,
    });
  }

  private pressRow(event: PointerEvent, element: HTMLElement): void {
    event.preventDefault();
    const { block, signal } = this;
    const rowId = element.dataset.row!;
    const { focus, selectedRows, view } = block;
    const isMod = event.ctrlKey || event.metaKey;
    // In a simple table Mod has no meaning here, and the press goes on as an ordinary one.
    if (isMod && !block.notes.isSimple) {
      block.toggleRow(rowId);
      return;
    }
    // Rows picked one by one are extended as such. Otherwise the range runs from the anchor of the
    // focus to this row.
    if (event.shiftKey && focus) {
      if (block.chosenRows) block.addRowsUpTo(rowId);
      else block.selectRows(focus.anchor.rowId, rowId);
      return;
    }
    // With a, b and c selected, a press on b takes hold of all three and leaves the selection
    // alone, while a press on d selects d and moves just that.
    const moved = selectedRows.includes(rowId) ? selectedRows : [rowId];
    if (moved.length === 1) block.selectRows(rowId);
    const showMenu = () =>
      void import("../menus/row_menu.ts").then(({ showRowMenu }) => showRowMenu(block, moved, event.target as Element));
    // Null means that nothing has been dragged yet, undefined a drop below the last row, and an id
    // a drop above that row. The end needs to tell the first two apart.
    let beforeId: string | undefined | null = null;
    const marked = () => view.element.querySelector(".is-drop-above, .is-drop-below");
    const unmark = () => marked()?.classList.remove("is-drop-above", "is-drop-below");
    followPointer(event, block.place.outline.view.scroller, {
      signal,
      // Sorted rows have no place of their own.
      begin: () => !block.readOnly && !block.isSorted,
      move: (_x, y) => {
        unmark();
        const all = [...view.element.querySelectorAll<HTMLElement>(".outline-table-body > .outline-table-row")];
        // The first row whose middle is below the pointer. With rows at 0 to 40 and 40 to 80, a
        // pointer at 50 is past the middle 20 but not past 60, so the drop goes between them.
        const below = all.find((row) => middleOf(row.getBoundingClientRect()) > y);
        beforeId = below?.dataset.row;
        (below ?? all.at(-1))?.classList.add(below ? "is-drop-above" : "is-drop-below");
        return true;
      },
      // The mark goes away for a drag that was broken off, too, hence before the test.
      end: (isReleased) => {
        unmark();
        if (!isReleased || beforeId === null) return;
        // Chosen rows may lie around the place where they are dropped.
        const { rows } = block.notes;
        // A moved row cannot serve as the landmark. With rows a, b, c, d, moving b and c onto b
        // looks through b, c, d and finds d. If nothing is left after the drop, next is undefined,
        // as for a drop at the end.
        const next = beforeId && rows.slice(rows.indexOf(beforeId)).find((id) => !moved.includes(id));
        // Selecting waits for the move. Only then do the moved rows lie together, so that a range
        // from the first to the last holds no others.
        void block.edits.moveRows(moved, next).then(() => block.selectRows(moved[0]!, moved.at(-1)!));
      },
      click: showMenu,
    });
  }

  private pressColumn(event: PointerEvent, { columnId }: CellPlace): void {
    event.preventDefault();
    const { block, signal } = this;
    const { view, notes } = block;
    const anchor = view.placeOf(event.target) && (event.target as Element).closest(".outline-table-cell")!;
    let target: { columnId: string; side: 1 | -1 } | undefined;
    followPointer(event, view.scroller, {
      signal,
      begin: () => !block.readOnly,
      move: (x) => {
        const cells = [...view.element.querySelectorAll<HTMLElement>(".outline-table-header > .outline-table-cell")];
        // Right of the last cell the last one counts, and left of the first one the first.
        const under = cells.find((cell) => x < cell.getBoundingClientRect().right) ?? cells.at(-1)!;
        const { left, right } = under.getBoundingClientRect();
        // For a cell from 100 to 200 the middle is 150: at 160 the side is 1, at 140 it is -1.
        target = { columnId: under.dataset.column!, side: x > (left + right) / 2 ? 1 : -1 };
        for (const cell of cells)
          cell.classList.toggle("is-drop-beside", cell === under && target.columnId !== columnId);
        const room = view.scroller.getBoundingClientRect();
        // A narrow table has a middle, too.
        const reach = Math.min(100, room.width / 4);
        // In a room 800 wide the reach is 100. At 70 from the right edge the table scrolls by 12,
        // at 30 by 18, and past the edge, where the distance is negative, by 18 as well. The same
        // steps count backwards at the left.
        const stepAt = (distance: number) => (distance > reach ? 0 : distance > 50 ? 12 : 18);
        view.scroller.scrollLeft += stepAt(room.right - x) - stepAt(x - room.left);
        return false;
      },
      end: (isReleased) => {
        for (const cell of view.element.querySelectorAll(".is-drop-beside")) cell.classList.remove("is-drop-beside");
        // Without a move there is no target, and either column may have gone during the drag. In
        // these cases, and for a drop on the column itself, nothing is written.
        const [column, beside] = [notes.find(columnId), notes.find(target?.columnId)];
        if (!isReleased || !column || !beside || column === beside) return;
        void block.edits.moveColumnBeside(column, beside, target!.side);
      },
      click: () => {
        block.selectColumn(columnId);
        const menu = import("../menus/column_menu.ts").then(({ showColumnMenu }) =>
          showColumnMenu(block, columnId, anchor as Element),
        );
        // A double click brings two clicks and so two menus on their way. Keeping the one before
        // this lets rename wait for both.
        this.columnMenus = [this.columnMenus.at(-1), menu];
      },
    });
  }

  private dragEdge(event: PointerEvent, { columnId }: CellPlace): void {
    event.preventDefault();
    const { block, signal } = this;
    const { view } = block;
    const before = view.widthOf(columnId);
    // Reckoned from the width and the pointer at the press, not from the last move, so rounding
    // does not add up. From 180, pressed at x 500 and dragged to 460, the column gets 140, unless
    // LEAST_WIDTH is more.
    const widthAt = (x: number) => Math.max(LEAST_WIDTH, Math.round(before + x - event.clientX));
    let width = before;
    if (block.readOnly) return;
    followPointer(event, view.scroller, {
      signal,
      begin: () => true,
      move: (x) => {
        width = widthAt(x);
        view.setWidth(columnId, width);
        return false;
      },
      // During the drag only the view has the new width. It is stored once on release, and a drag
      // that is broken off puts the old one back.
      end: (isReleased) => {
        if (isReleased) void block.fitting.setWidths(new Map([[columnId, width]]));
        else view.setWidth(columnId, before);
      },
    });
  }

  private onDoubleClick(event: MouseEvent): void {
    const { block } = this;
    const place = block.view.placeOf(event.target);
    if (!place) return;
    if ((event.target as Element).closest(".outline-table-column-edge")) void block.fitting.fitColumn(place.columnId);
    else if (this.isHeader(place) && !block.notes.hasHeaderCells && !block.readOnly)
      void holdingKeys(() => this.rename(place.columnId));
    // The second press has put the caret into it.
    else if (block.focus?.isTyping && this.isNumber(place))
      block.outline.focus.editor?.focus({ anchor: 0, focus: END_OF_TEXT });
  }

  /** The first click has opened the menu of the column, where letters would choose something else. */
  private async rename(columnId: string): Promise<void> {
    const { renameColumn } = await import("../menus/names.ts");
    // Closing has to come after both menus have been shown, or a late one would open on top of the
    // question.
    await Promise.all(this.columnMenus);
    closeMenu();
    // Looked up after the waiting, as the column may have been removed meanwhile.
    const column = this.block.notes.find(columnId);
    // The answer needs the keys.
    if (column) void renameColumn(this.block, column);
  }

  private onContextMenu(event: MouseEvent): void {
    const { block } = this;
    // The menu key is for what is selected.
    const selected = event.target === block.view.typing ? block.focus : undefined;
    const place = selected?.place ?? block.view.placeOf(event.target);
    // Where nobody can write, as in a column of pictures, there is no editor that opens it.
    if (!place || (block.focus?.isTyping && (event.target as Element).closest(HAS_OWN_MENU))) return;
    event.preventDefault();
    const { grid } = block.notes;
    // A click within the selection keeps it, so that the menu is for all of its cells. Elsewhere
    // the selection moves to the cell first, except for a header that is not among the rows of the
    // grid.
    const isSelected = block.selectedCells.flat().some((each) => isSamePlace(each, place));
    if (!isSelected && grid.rows.includes(place.rowId)) block.select(place);
    // An event from the menu key has no useful pointer position, so the menu is anchored to the
    // cell.
    const at = selected ? block.view.cellAt(place)! : { x: event.clientX, y: event.clientY };
    if (selected?.isColumn) block.edits.openColumn(place.columnId);
    else if (this.isHeader(place) && !block.notes.hasHeaderCells)
      void import("../menus/column_menu.ts").then(({ showColumnMenu }) => showColumnMenu(block, place.columnId, at));
    else void import("../menus/cell_menu.ts").then(({ showCellMenu }) => showCellMenu(block, place, at));
  }

  /** Pictures go into the cell. The outline has everything else, and what falls beside the cells. */
  private onDrop(event: DragEvent): void {
    const { block } = this;
    const place = block.view.placeOf(event.target);
    const files = [...(event.dataTransfer?.files ?? [])];
    // The length is asked for because every() is true for an empty list, as when text is dropped.
    // A single file of another type leaves the whole drop to the outline.
    const arePictures = files.length > 0 && files.every(({ type }) => type.startsWith("image/"));
    if (!place || !arePictures || event.defaultPrevented || block.readOnly || !block.clipboard.takesPictures(place))
      return;
    event.preventDefault();
    // pasteFiles is not told a place, so the cell has to be selected before. The drop is read
    // right here, since the browser empties its dataTransfer after the event.
    block.select(place);
    void block.clipboard.pasteFiles(readPaste(event.dataTransfer!));
  }
}

const middleOf = ({ top, bottom }: DOMRect) => (top + bottom) / 2;
