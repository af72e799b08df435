import { commandKeys } from "#client/editor/outline/needs.ts";
import { waitingCut } from "#client/editor/outline/pasting/waiting_cut.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import { pressInTurn } from "#client/ui/focus/held_keys.ts";
import { isSign, letterOfKey } from "#client/ui/focus/key_letter.ts";
import { type CellPlace, stepFrom } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { isTyped } from "../view/cell_drawing.ts";
import { type Lead, RowWay } from "./row_way.ts";

const steps: Readonly<Record<string, readonly [down: number, right: number]>> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

/** The keys of a spreadsheet. Each function answers whether the key is dealt with. */
export class TableKeys {
  readonly way: RowWay;

  constructor(private readonly block: TableBlock) {
    this.way = new RowWay(block.notes);
  }

  /** While cells are selected. */
  onSelection(event: KeyboardEvent): boolean {
    const { block } = this;
    const { focus, notes } = block;
    if (!focus || event.isComposing) return false;
    const { key, shiftKey, altKey } = event;
    const isMod = event.ctrlKey || event.metaKey;
    const { place } = focus;
    if (isMod || altKey) return this.onCombination(event, place);
    const step = steps[key];
    if (step) return this.move(place, step, shiftKey);
    if (key === "Home" || key === "End") {
      const columnId = notes.grid.columns.at(key === "Home" ? 0 : -1)!;
      block.select({ rowId: place.rowId, columnId }, shiftKey ? focus.anchor : undefined);
      return true;
    }
    if (key === "Tab") return this.goOn(place, shiftKey ? -1 : 1);
    if (key === "Escape") {
      waitingCut.clear();
      block.select(place);
      return true;
    }
    if (block.readOnly) return false;
    if (key === "Delete" || key === "Backspace") {
      // Who has deleted the last value writes another one there.
      if (focus.goesOnBelow) block.select(place);
      void block.edits.clear();
    } else if (key === "Enter" && shiftKey) return this.move(place, [-1, 0], false);
    else if ((key === "Enter" || key === "F2") && focus.isColumn) block.edits.openColumn(place.columnId);
    else if (key === "Enter") this.lead(place, this.way.enter(place, focus.goesOnBelow));
    else if (key === "F2") this.lead(place, "open");
    else if (isSign(key) && focus.goesOnBelow) this.goOnBelow(event);
    else if (key === " " && block.edits.toggleSelected()) this.way.noteTick(place);
    else if (isSign(key)) return this.replace(place, key);
    else return false;
    return true;
  }

  private onCombination(event: KeyboardEvent, place: CellPlace): boolean {
    const { block } = this;
    const { rows, columns } = block.notes.grid;
    const letter = letterOfKey(event);
    const step = steps[event.key];
    if (!block.readOnly && block.edits.toggleColor(event)) return true;
    if (event.altKey) return commandKeys().run(event, block.outline);
    if (letter === "a") {
      const last = { rowId: rows.at(-1)!, columnId: columns.at(-1)! };
      block.select(last, { rowId: rows[0]!, columnId: columns[0]! });
      return true;
    }
    if (step) {
      const [down, right] = step;
      const rowId = down === 0 ? place.rowId : rows.at(down < 0 ? 0 : -1)!;
      const columnId = right === 0 ? place.columnId : columns.at(right < 0 ? 0 : -1)!;
      block.select({ rowId, columnId }, event.shiftKey ? block.focus?.anchor : undefined);
      return true;
    }
    if (letter === "z" || letter === "y") {
      void (letter === "y" || event.shiftKey ? block.outline.redo() : block.outline.undo());
      return true;
    }
    if (!block.readOnly && block.edits.toggleMark(letter)) return true;
    // The browser tells of these itself.
    if (letter === "c" || letter === "x" || letter === "v") return false;
    return commandKeys().run(event, block.outline);
  }

  /**
   * Past the edge the caret goes on in the lines around the table. On the way up it comes by the names of the columns: there
   * the whole column is selected.
   */
  private move(place: CellPlace, [down, right]: readonly [number, number], isGrowing: boolean): boolean {
    const { block } = this;
    const { rows } = block.notes.grid;
    const { isColumn } = block.focus ?? {};
    if (isColumn && down !== 0 && !isGrowing) {
      if (down > 0) block.select({ ...place, rowId: rows[0]! });
      else block.leave("up");
      return true;
    }
    if (down < 0 && !isGrowing && !block.notes.isSimple && place.rowId === rows[0]) {
      block.selectColumn(place.columnId);
      return true;
    }
    const next = stepFrom(block.notes.grid, place, down, right);
    if (next && isColumn) block.selectColumn(next.columnId);
    else if (next) block.select(next, isGrowing ? block.focus?.anchor : undefined);
    else if (down !== 0 && !isGrowing) block.leave(down > 0 ? "down" : "up");
    return true;
  }

  /** Tab behind the last cell makes a row. */
  goOn(place: CellPlace, direction: 1 | -1): boolean {
    this.lead(place, this.way.tab(place, direction, this.block.edits.isWriting));
    return true;
  }

  /** Behind a value. */
  goDown(place: CellPlace, isFilled?: boolean): void {
    this.lead(place, this.way.down(place, isFilled));
  }

  /** What was pressed or pasted comes into a new row, in the column where this one was begun. */
  goOnBelow(input: KeyboardEvent | DataTransfer): void {
    const { place } = this.block.focus!;
    this.lead(place, this.way.enter(place, true));
    pressInTurn([input]);
  }

  private lead(from: CellPlace, lead: Lead | undefined): void {
    const { block } = this;
    if (lead === "open") block.edits.open(from);
    else if (lead && "to" in lead) block.select(lead.to, undefined, lead);
    else if (lead && !block.readOnly) this.addRowBehind(from, lead.newRowIn);
  }

  private addRowBehind(place: CellPlace, inColumn: string): void {
    const { block } = this;
    // An accent can't be held until the row is there. It must not come into this text.
    block.select(place);
    void block.edits.addRow(block.notes.rows.indexOf(place.rowId) + 1, inColumn);
  }

  /** The letter itself is typed by the browser, into the cell that has the caret by then. */
  private replace(place: CellPlace, typed: string): boolean {
    const { block } = this;
    if (block.focus?.isColumn) return true;
    const { notes } = block;
    const type = notes.typeOf(place);
    const { content } = columnKindOf(type);
    if (notes.listAt(place)) {
      // A letter is no reason to throw a list away.
      block.type(place, { typed });
      return true;
    }
    // The name of a picture that is added later. One that is there stays, also far down, where it may not be read yet.
    const holdsWords = notes.hasCellsOf([place.rowId]) && notes.textOf(place).every((item) => typeof item === "string");
    const isNamed = (content === "picture" || content === "sound") && holdsWords;
    if (isTyped(type) || isNamed) block.type(place, { isReplacing: true });
    else if (content === "options") block.edits.open(place, typed.trim());
    else if (content === "day") block.edits.open(place, typed);
    return !block.isTyping;
  }

  /** While the caret is in a cell. */
  onTyping(event: KeyboardEvent, place: CellPlace, isReplacing: boolean): boolean {
    const { block } = this;
    const { key, shiftKey, altKey } = event;
    if (event.isComposing || event.ctrlKey || event.metaKey) return false;
    if (key === "Escape") block.select(place);
    else if (key === "Tab") return this.goOn(place, shiftKey ? -1 : 1);
    else if (key === "Enter" && !shiftKey && !altKey) this.goDown(place);
    // As in a spreadsheet.
    else if (key === "Enter" && altKey) block.outline.focus.editor?.commands.insertText("\n");
    else if (isReplacing && steps[key] && !shiftKey && !altKey) return this.move(place, steps[key], false);
    else return false;
    return true;
  }

  /** An arrow key has led out of the lines in a cell. Above them there may be a text. */
  leaveList(direction: "up" | "down", place: CellPlace): boolean {
    const { block } = this;
    if (direction === "down" || block.notes.textOf(place).length === 0) return this.leaveText(direction, place);
    block.type(place, { isCellText: true });
    return true;
  }

  /** An arrow key has led out of the text. */
  leaveText(direction: "up" | "down" | "back" | "forward", place: CellPlace): boolean {
    const { block } = this;
    const isAbove = block.outline.focus.props?.isCellText === true && block.notes.listAt(place) !== undefined;
    if (isAbove && (direction === "down" || direction === "forward")) {
      block.type(place, { inList: { isAtStart: true } });
      return true;
    }
    const { editor } = block.outline.focus;
    // There it goes on to the left, while the columns stand from left to right.
    const isFromRight = editor && getComputedStyle(editor.element).direction === "rtl";
    const [back, forward] = isFromRight ? [steps.ArrowRight, steps.ArrowLeft] : [steps.ArrowLeft, steps.ArrowRight];
    const step = { up: steps.ArrowUp, down: steps.ArrowDown, back, forward }[direction]!;
    const next = block.notes.isSimple ? stepFrom(block.notes.grid, place, ...step) : undefined;
    // A simple table is a text in rows: a letter would take the place of a selected cell.
    if (next && step[0] !== 0 && isTyped(block.notes.typeOf(next))) {
      block.type(next);
      return true;
    }
    return this.move(place, step, false);
  }
}
