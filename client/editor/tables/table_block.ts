import type { BlockPlace, OutlineBlock } from "#client/editor/outline/needs.ts";
import { waitingCut } from "#client/editor/outline/pasting/waiting_cut.ts";
import { MOST_STICKY_LINES } from "#client/editor/outline/view/sticky_lines.ts";
import { tableAutofill } from "#client/model/tags/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdRows } from "#client/search/portals/portal_rows.ts";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { Env } from "#libs/shared/env.ts";
import {
  type CellPlace,
  type CellRange,
  isSamePlace,
  keyOfPlace,
  placeOfKey,
  placesIn,
  rangeBetween,
} from "./cell_places.ts";
import { ColumnFitting } from "./editing/column_fitting.ts";
import { ComposedText } from "./editing/composed_text.ts";
import { LiveCell } from "./editing/live_cell.ts";
import { LiveList, type LiveListOptions } from "./editing/live_list.ts";
import { TableClipboard } from "./editing/table_clipboard.ts";
import { TableEdits } from "./editing/table_edits.ts";
import { TableKeys } from "./editing/table_keys.ts";
import { TablePointer } from "./editing/table_pointer.ts";
import { TableNotes } from "./table_notes.ts";
import { isTyped } from "./view/cell_drawing.ts";
import { TableBar } from "./view/table_bar.ts";
import { TableView } from "./view/table_view.ts";

const READ_AT_ONCE = 100;
/** Sticky lines and the bar for searching may stand there. */
const ROOM_ABOVE_FOUND = 90;

/** Where the user is in the table. */
export interface TableFocus {
  /** The cell with the caret, or the end of the selection that moves. */
  place: CellPlace;
  /** The end that stays. */
  anchor: CellPlace;
  isTyping: boolean;
  /** A whole column is selected by its name above it. */
  isColumn: boolean;
  /** Enter has ended the value in the last row. What is written next belongs below it, into a row that isn't there yet. */
  goesOnBelow: boolean;
}

interface TypeOptions {
  /** What stood there makes room for the key that is being pressed. */
  isReplacing?: boolean;
  offset?: number;
  /** Where the selected text begins, if any is. */
  anchor?: number;
  /** The text above the lines of a cell, not those. */
  isCellText?: boolean;
  /** Of the lines in a cell, the one for the caret. */
  inList?: Pick<LiveListOptions, "lineId" | "isAtStart">;
  /** A letter to begin with in a list. */
  typed?: string;
}

/**
 * One table of an outline. Where the user is in it stands in the application's focus, as for lines: whoever sets it, be it a
 * key or undo, has the table follow.
 */
export class TableBlock implements OutlineBlock {
  readonly notes: TableNotes;
  readonly view: TableView;
  readonly edits: TableEdits;
  readonly keys: TableKeys;
  readonly clipboard: TableClipboard;
  readonly fitting = new ColumnFitting(this);
  private readonly bar: TableBar;
  private readonly listening = new AbortController();
  private readonly stopFollowing: readonly (() => void)[];
  private live: LiveCell | LiveList | undefined;
  private release: (() => void) | undefined;
  /** Whatever is drawn meanwhile must not hold the rows again. */
  private queriesRunning = 0;
  private frame = 0;
  /** The browser's own click sets the caret. */
  private isUnderPointer = false;
  private isReplacing = false;
  private typedForList: string | undefined;
  /** Where the selected rows begin. */
  private topRow = 0;

  constructor(readonly place: BlockPlace) {
    const { element, node, outline } = place;
    this.notes = new TableNotes(
      node,
      outline.controller,
      () => this.refreshSoon(),
      (key) => this.view.liveKey === key,
    );
    this.view = new TableView(this.notes, outline.view.scroller, Math.min(MOST_STICKY_LINES, node.depth - 1));
    this.edits = new TableEdits(this);
    this.keys = new TableKeys(this);
    this.clipboard = new TableClipboard(this);
    this.bar = new TableBar(this);
    const { signal } = this.listening;
    new TablePointer(this, signal);
    this.view.element.addEventListener(
      "keydown",
      (event) => {
        if (this.view.holdsKeys(event.target) && this.keys.onSelection(event)) event.preventDefault();
      },
      { signal },
    );
    // As by a press beside the cells.
    this.view.element.addEventListener(
      "focus",
      () => {
        if (this.focus && !this.live) this.keyHolder.focus({ preventScroll: true });
      },
      { signal },
    );
    new ComposedText(this, signal);
    this.clipboard.listen(signal);
    this.stopFollowing = [
      outline.controller.focus.moved.addListener(() => this.follow(true)),
      outline.controller.texts.edited.addListener((zibId) => this.live?.takeEditedText(zibId)),
      waitingCut.changed.addListener(() => this.view.markCut()),
    ];
    element.append(this.view.element);
  }

  async open(): Promise<void> {
    await this.notes.load();
    this.refresh();
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.listening.abort();
    for (const stop of this.stopFollowing) stop();
    this.endTyping();
    this.release?.();
    this.notes.dispose();
    this.view.dispose();
  }

  get outline() {
    return this.place.outline.controller;
  }

  get readOnly(): boolean {
    return this.outline.readOnly;
  }

  /** Sorted rows have no place of their own. */
  get isSorted(): boolean {
    return !!this.notes.table?.[ZibFieldKeys.TABLE_SORT]?.length;
  }

  /** For a new sort or filter: what is held at its place moves all the same. */
  async runQuery(): Promise<void> {
    this.hold(false);
    this.queriesRunning++;
    try {
      await this.notes.table?.runSearchPortalQuery({ forceRun: true });
    } finally {
      // From here on, a row that somebody adds must stay.
      this.queriesRunning--;
    }
    await this.notes.load();
    this.refresh();
  }

  /** Only its bar is shown. */
  get isFolded(): boolean {
    const { zibId, portalId } = this.place.node;
    return this.outline.notes.isFolded(zibId, portalId) === true;
  }

  get isTyping(): boolean {
    return this.live !== undefined;
  }

  update(): void {
    this.view.drawRows();
  }

  /** Several changes come with each write. An edit of the table itself is shown when it is whole. */
  private refreshSoon(): void {
    if (this.edits.isWriting) return;
    this.frame ||= requestAnimationFrame(() => this.refresh());
  }

  refresh(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    if (this.listening.signal.aborted) return;
    this.notes.read();
    this.view.element.ariaReadOnly = String(this.readOnly);
    this.bar.draw();
    this.view.element.classList.toggle("is-folded", this.isFolded);
    if (this.isFolded) return;
    // Of rows that were deleted with another table nothing is left but the bar.
    const isFixed = this.readOnly || !this.notes.data;
    for (const part of [this.view.addRow, this.view.addColumn, this.view.corner]) part.hidden = isFixed;
    this.view.draw();
    this.live?.takeStoredText();
    this.follow();
  }

  /** Nothing while the user is elsewhere. */
  get focus(): TableFocus | undefined {
    const { focus } = this.outline;
    if (!focus.isInBlock || focus.focusedZibId !== this.place.node.zibId || focus.node !== this.place.node)
      return undefined;
    const place = placeOfKey(focus.placeInBlock);
    if (!place) return undefined;
    const { props } = focus;
    const isTyping = props?.isTableSelection !== true;
    const anchor = (!isTyping && placeOfKey(props?.anchorCell as string | undefined)) || place;
    const is = (what: "isColumn" | "goesOnBelow") => !isTyping && props?.[what] === true;
    return { place, isTyping, anchor, isColumn: is("isColumn"), goesOnBelow: is("goesOnBelow") };
  }

  get range(): CellRange | undefined {
    const { focus } = this;
    return focus && rangeBetween(this.notes.grid, focus.anchor, focus.place);
  }

  /** Chosen one by one, wherever they stand. */
  get chosenRows(): readonly string[] | undefined {
    const chosen = this.focus && (this.outline.focus.props?.chosenRows as readonly string[] | undefined);
    return chosen && this.notes.grid.rows.filter((id) => chosen.includes(id));
  }

  get selectedCells(): CellPlace[][] {
    const { chosenRows, notes, range } = this;
    if (chosenRows) return chosenRows.map((rowId) => notes.grid.columns.map((columnId) => ({ rowId, columnId })));
    return range ? placesIn(notes.grid, range) : [];
  }

  /** Those that are selected as a whole. A header that is shown as cells is none. */
  get selectedRows(): readonly string[] {
    const { chosenRows, notes, range } = this;
    if (chosenRows) return chosenRows;
    const isWhole = range && range.left === 0 && range.right === notes.grid.columns.length - 1;
    return isWhole ? notes.grid.rows.slice(range.top, range.bottom + 1).filter((id) => notes.isRow(id)) : [];
  }

  select(
    place: CellPlace,
    anchor = place,
    { isColumn = false, goesOnBelow = false }: Partial<Pick<TableFocus, "isColumn" | "goesOnBelow">> = {},
  ): void {
    this.outline.focus.focusInBlock(this.place.node, keyOfPlace(place), {
      type: FocusPropsType.SelectedRange,
      isTableSelection: true,
      anchorCell: keyOfPlace(anchor),
      isColumn,
      goesOnBelow,
    });
  }

  selectRows(first: string, last = first): void {
    const { columns } = this.notes.grid;
    this.withoutScrolling(() =>
      this.select({ rowId: last, columnId: columns.at(-1)! }, { rowId: first, columnId: columns[0]! }),
    );
  }

  /** Adds a row to those that are selected as a whole, or takes it out again. */
  toggleRow(rowId: string): void {
    const { selectedRows } = this;
    const isIn = selectedRows.includes(rowId);
    this.chooseRows(isIn ? selectedRows.filter((id) => id !== rowId) : [...selectedRows, rowId], rowId);
  }

  /** With all between the row that was chosen last and this one. */
  addRowsUpTo(rowId: string): void {
    const { rows } = this.notes.grid;
    const ends = [rows.indexOf(this.focus?.place.rowId ?? rowId), rows.indexOf(rowId)].sort((a, b) => a - b);
    this.chooseRows([...this.selectedRows, ...rows.slice(ends[0], ends[1]! + 1)], rowId);
  }

  private chooseRows(chosenRows: readonly string[], last: string): void {
    const { columns } = this.notes.grid;
    const place = { rowId: last, columnId: columns.at(-1)! };
    if (chosenRows.length === 0) {
      this.select(place);
      return;
    }
    this.withoutScrolling(() =>
      this.outline.focus.focusInBlock(this.place.node, keyOfPlace(place), {
        type: FocusPropsType.SelectedRange,
        isTableSelection: true,
        anchorCell: keyOfPlace({ rowId: last, columnId: columns[0]! }),
        chosenRows,
      }),
    );
  }

  selectColumn(columnId: string): void {
    const { rows } = this.notes.grid;
    if (rows.length > 0)
      this.select({ rowId: rows[0]!, columnId }, { rowId: rows.at(-1)!, columnId }, { isColumn: true });
  }

  /** Puts the caret into a cell. */
  type(place: CellPlace, options: TypeOptions = {}): void {
    const { isReplacing = false, offset = END_OF_TEXT, anchor = offset, typed, ...rest } = options;
    this.isReplacing = isReplacing;
    this.typedForList = typed;
    this.outline.focus.focusInBlock(this.place.node, keyOfPlace(place), {
      type: FocusPropsType.Text,
      anchor: isReplacing ? 0 : anchor,
      focus: offset,
      ...rest,
    });
    this.isReplacing = false;
    this.typedForList = undefined;
  }

  typeUnderPointer(place: CellPlace): void {
    this.withoutScrolling(() => this.type(place, { isCellText: true }));
  }

  /** What is pressed is in sight already. Of a row that is selected by its handle, the last column may not be. */
  private withoutScrolling(act: () => void): void {
    this.isUnderPointer = true;
    act();
    this.isUnderPointer = false;
  }

  enter(from: "above" | "below", left: number): boolean {
    const { rows, columns } = this.notes.grid;
    if (columns.length === 0 || rows.length === 0 || this.isFolded) return false;
    const rowId = rows.at(from === "above" ? 0 : -1)!;
    const isAt = (columnId: string) =>
      (this.view.cellAt({ rowId, columnId })?.getBoundingClientRect().right ?? 0) > left;
    this.select({ rowId, columnId: columns.find(isAt) ?? columns.at(-1)! });
    return true;
  }

  /** The caret goes on beside the table. Behind the last line of a document there is a new one then. */
  leave(direction: "up" | "down"): void {
    const { focus } = this;
    const left = (focus && this.view.cellAt(focus.place)?.getBoundingClientRect().left) ?? 0;
    if (this.place.leave(direction, left) || direction === "up" || this.readOnly) return;
    this.outline.edits.insertZibAtEnd();
  }

  show(zibId: string): void {
    if (this.isFolded) void this.outline.moves.toggleCollapse([this.place.node], false, "expand");
    const place = this.notes.placeOfNote(zibId);
    if (!place || this.notes.grid.rows.length === 0) return;
    // Behind a word that was found there: over a selected cell, the next key would replace all its words.
    const { anchor: offset = END_OF_TEXT } = this.outline.focus.props ?? {};
    if (offset < END_OF_TEXT && this.notes.cellZib(place)?._id === zibId)
      this.type(place, { offset, isCellText: true });
    else this.selectNear(place);
  }

  reveal(zibId: string): void {
    const place = this.notes.placeOfNote(zibId);
    const part = place && this.view.partOf(place);
    if (!part) return;
    const { view } = this.place.outline;
    const room = view.scroller.getBoundingClientRect();
    const isInView = part.top > room.top + ROOM_ABOVE_FOUND && part.bottom < room.bottom;
    if (!isInView) view.scrollBy(part.top - room.top - room.height / 3);
    this.view.drawRows();
    this.bringAcross(place);
  }

  copy(data: DataTransfer): void {
    this.clipboard.copyTable(data);
  }

  focusedPart(): DOMRect | undefined {
    const { focus, notes, view } = this;
    const cell = focus && view.cellAt(focus.place)?.getBoundingClientRect();
    if (!cell || !notes.isRow(focus.place.rowId)) return cell;
    // The names of the columns would cover it: they stay in sight above it.
    const namesHeight = view.header.offsetHeight;
    return new DOMRect(cell.x, cell.y - namesHeight, cell.width, cell.height + namesHeight);
  }

  textElementOf(zibId: string): HTMLElement | undefined {
    const place = this.notes.placeOfNote(zibId);
    const cell = place && this.view.cellAt(place);
    // Of a cell with lines, each is found by itself.
    const isCell = place && this.notes.cellZib(place)?._id === zibId;
    const part = isCell ? ".outline-table-text" : `[data-line="${CSS.escape(zibId)}"]`;
    return cell?.querySelector<HTMLElement>(part) ?? cell;
  }

  /** Whoever scrolls away from the selected cell stays there until it is another one. */
  private follow(hasMoved = false): void {
    const { focus, notes, view } = this;
    const { grid } = notes;
    this.bar.showSelection();
    const isLast = focus?.place.rowId === grid.rows.at(-1);
    view.addRow.classList.toggle("is-next", isLast && focus?.goesOnBelow === true);
    const isThere = focus && grid.rows.includes(focus.place.rowId) && grid.columns.includes(focus.place.columnId);
    if (!focus || !isThere) {
      this.keys.way.come(undefined);
      this.endTyping();
      this.hold(false);
      view.keptRow = undefined;
      view.showSelected(grid, undefined, undefined);
      // Its row or column is gone, by undo or in another window. What stood below has come there.
      if (focus && notes.data && grid.rows.length > 0 && grid.columns.length > 0) {
        this.withoutScrolling(() => this.selectNear(focus.place, this.topRow));
        // Of many rows, those above may have been out of sight.
        this.outline.bringIntoView(this.place.node);
      }
      return;
    }
    this.hold(true);
    const { place } = focus;
    this.keys.way.come(focus.isColumn ? undefined : place, focus.goesOnBelow);
    if (view.keptRow !== place.rowId) {
      view.keptRow = place.rowId;
      if (!view.cellAt(place)) view.drawRows();
    }
    const wasLive = this.live;
    const isOther = () => !isSamePlace(this.live?.options.place, place) || this.isList(place) !== this.isInList;
    // The list has opened by itself, before the caret was sent to one of its lines.
    const { isInInnerOutline, props } = this.outline.focus;
    const isSentToLine = hasMoved && this.isInList && !isInInnerOutline && props?.inList !== undefined;
    if (this.live && (!focus.isTyping || isSentToLine || isOther())) this.endTyping();
    void this.writingOfNewList(place)?.then(() => this.refreshSoon());
    const isInLine = this.outline.focus.isInInnerOutline;
    if (focus.isTyping && !this.live) this.goLive(place);
    // It has opened by itself, as soon as the cell had lines.
    else if (hasMoved && this.live instanceof LiveList && !isInLine) this.live.takeCaret(this.placeInList);
    else if (hasMoved && this.live instanceof LiveCell && FocusManager.isRestoringFocusFromGlobalUndoRedo())
      this.live.showUndone();
    const { range } = this;
    this.topRow = range?.top ?? 0;
    const { chosenRows } = this;
    view.showSelected(grid, range, place, chosenRows);
    if (focus.isTyping) return;
    // For copying, which can't wait.
    if (chosenRows) void this.readRows(chosenRows);
    else if (range && range.bottom > range.top) void this.readRows(grid.rows.slice(range.top, range.bottom + 1));
    const { keyHolder } = this;
    const isNew = wasLive || document.activeElement !== keyHolder;
    if (isNew && !document.querySelector("[role=dialog]:focus-within, [role=menu]:focus-within")) {
      getSelection()?.removeAllRanges();
      keyHolder.focus({ preventScroll: true });
    }
    // The name of a column may stay in sight above rows far below.
    if (hasMoved && focus.isColumn) this.bringAcross(place);
    else if (hasMoved) this.bringIntoView(place);
    const columnId = focus.goesOnBelow ? this.keys.way.columnBegun(place) : place.columnId;
    view.placeTyping({ ...place, columnId }, focus.goesOnBelow);
    view.nameTyping({ ...place, columnId }, !focus.isColumn && !focus.goesOnBelow);
  }

  /** While cells are selected. On phones and tablets a text would open the keyboard on the screen. */
  private get keyHolder(): HTMLElement {
    const { element, typing } = this.view;
    return this.readOnly || Env.mobile.isPhoneOrTablet ? element : typing;
  }

  /** Brings the cells of rows into memory that may be out of sight. */
  async readRows(rowIds: readonly string[]): Promise<void> {
    let isNew = false;
    for (let from = 0; from < rowIds.length; from += READ_AT_ONCE) {
      if (await this.notes.loadCells(rowIds.slice(from, from + READ_AT_ONCE))) isNew = true;
      if (this.listening.signal.aborted) return;
    }
    // The user may have scrolled there meanwhile.
    if (isNew) this.view.redrawRows();
  }

  private selectNear({ rowId, columnId }: CellPlace, row = Number.POSITIVE_INFINITY): void {
    const { rows, columns } = this.notes.grid;
    // The header is no row of cells any more.
    const nearest = rowId === this.notes.data!.tag._id ? rows[0]! : rows[Math.min(row, rows.length - 1)]!;
    this.select({
      rowId: rows.includes(rowId) ? rowId : nearest,
      columnId: columns.includes(columnId) ? columnId : columns[0]!,
    });
  }

  private bringIntoView(place: CellPlace): void {
    if (this.isUnderPointer) return;
    this.bringAcross(place);
    this.outline.bringIntoView(this.place.node);
  }

  /** Sideways. */
  private bringAcross(place: CellPlace): void {
    const cell = this.view.cellAt(place);
    if (!cell) return;
    const { scroller } = this.view;
    const [box, room] = [cell.getBoundingClientRect(), scroller.getBoundingClientRect()];
    const names = this.view.cellAt({ rowId: place.rowId, columnId: this.notes.grid.columns[0]! });
    // Where there is room, they stay where they are, over whatever scrolls below them.
    const edge = Math.max(room.left, names && names !== cell ? names.getBoundingClientRect().right : 0);
    if (box.left < edge) scroller.scrollLeft -= edge - box.left + 8;
    else if (box.right > room.right) scroller.scrollLeft += Math.min(box.right - room.right + 8, box.left - room.left);
  }

  /** Rows neither go nor move while somebody is at work in the table. */
  private hold(isHeld: boolean): void {
    const { table } = this.notes;
    if (isHeld && table && this.queriesRunning === 0) this.release ??= holdRows(table);
    if (isHeld) return;
    this.release?.();
    this.release = undefined;
  }

  /** Its lines are written in. Only somebody who points at the text above them means that. */
  private isList(place: CellPlace): boolean {
    const isText = !this.outline.focus.isInInnerOutline && this.outline.focus.props?.isCellText === true;
    return !isText && (this.notes.listAt(place) !== undefined || this.writingOfNewList(place) !== undefined);
  }

  /** Who deletes all lines of a list goes on in a new one, which is not written yet. */
  private writingOfNewList(place: CellPlace): Promise<void> | undefined {
    const { live, notes } = this;
    const isHere = live instanceof LiveList && isSamePlace(live.options.place, place);
    return isHere && !notes.listAt(place) ? live.writing : undefined;
  }

  /** Where the caret is to go in the lines of the cell. */
  private get placeInList(): NonNullable<TypeOptions["inList"]> {
    return (this.outline.focus.props?.inList as TypeOptions["inList"]) ?? {};
  }

  private get isInList(): boolean {
    return this.live instanceof LiveList;
  }

  private openList(place: CellPlace): void {
    // It may have been a text until now.
    this.view.forget(place);
    this.view.drawRows();
    const element = this.view.cellAt(place)?.querySelector<HTMLElement>(".outline-table-cell-inside");
    if (!element) return;
    this.view.liveKey = keyOfPlace(place);
    this.live = new LiveList(this.place.outline, {
      place,
      element,
      cellId: this.notes.listAt(place)!._id,
      ...this.placeInList,
      typed: this.typedForList,
      onLeave: (direction) => this.keys.leaveList(direction, place),
      onJoin: () => this.edits.turnListIntoText(place),
      onBecameText: (offset) => {
        this.select(place);
        this.refresh();
        this.type(place, { offset });
      },
      onEscape: () => this.select(place),
    });
    this.bringIntoView(place);
  }

  private goLive(place: CellPlace): void {
    if (!this.readOnly && this.isList(place)) {
      this.openList(place);
      return;
    }
    const { notes, outline, view, isReplacing } = this;
    const type = notes.typeOf(place);
    const findText = () => view.cellAt(place)?.querySelector<HTMLElement>(".outline-table-text");
    // It was a list until now, whose text is out of sight.
    if (findText()?.hidden) {
      view.forget(place);
      view.drawRows();
    }
    const element = findText();
    // Other kinds of cells are chosen, not typed, unless somebody begins with a letter.
    if (!element || !(isTyped(type) || isReplacing) || this.readOnly) {
      this.select(place);
      return;
    }
    view.liveKey = keyOfPlace(place);
    const live = new LiveCell(outline, this.place.node, {
      place,
      element,
      type,
      isReplacing,
      field: notes.fieldOf(place),
      textId: () => notes.textIdOf(place),
      onKeyDown: (event) => this.keys.onTyping(event, place, isReplacing),
      onLeave: (direction) => this.keys.leaveText(direction, place),
      onPaste: (paste) => this.clipboard.pasteWhileTyping(paste, place),
      onNames: (names) => this.clipboard.pasteNames(names, place),
    });
    this.live = live;
    const { anchor = END_OF_TEXT, focus = anchor } = outline.focus.props ?? {};
    // The key that is being pressed takes the place of the selected text.
    if (!this.isUnderPointer) live.editor.focus({ anchor: isReplacing ? 0 : anchor, focus });
    if (!this.isUnderPointer) this.bringIntoView(place);
  }

  private endTyping(): void {
    const { live, view } = this;
    if (!live) return;
    this.live = undefined;
    view.liveKey = undefined;
    live.dispose();
    view.forget(live.options.place);
    this.refreshSoon();
    this.fillRow(live.options.place).catch((error) => console.warn("Empty properties were not filled", error));
  }

  /** A row that has just been named gets the values that an AI is to find. */
  private async fillRow({ columnId, rowId }: CellPlace): Promise<void> {
    const { notes, outline } = this;
    const isName = columnId === notes.data?.tag._id && rowId !== columnId;
    if (!isName || !notes.data!.columns.some((column) => column[ZibFieldKeys.ENABLE_AI_AUTOFILL_FOR_COLUMN])) return;
    // What was typed may wait for other edits.
    await outline.writes.whenIdle();
    await outline.texts.flush(rowId);
    const row = notes.find(rowId);
    const isTypedAgain = isSamePlace(this.live?.options.place, { columnId, rowId });
    if (row && !isTypedAgain) await tableAutofill().start(row);
  }

  /** What was typed is written before what follows. */
  async settle(): Promise<void> {
    this.outline.texts.endTyping();
    await this.outline.writes.whenIdle();
  }

  /** That of the tag in it: the tag's page may have been renamed. */
  get name(): string {
    const { data, table } = this.notes;
    const own = data && data.tag.parent === table?._id ? data.tag.getKeyAsString() : "";
    return own || table?.getKeyAsString() || titleOrUntitled(data?.tag);
  }

  /** The page of its tag shows nothing but this table, and has its name as a title. */
  get isOnPageOfTag(): boolean {
    return this.notes.data?.tag._id === this.outline.tree.rootId;
  }

  get hasName(): boolean {
    return this.name !== translate("Untitled");
  }
}

export async function drawTable(place: BlockPlace): Promise<OutlineBlock> {
  const block = new TableBlock(place);
  await block.open();
  return block;
}
