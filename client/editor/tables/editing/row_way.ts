import { dequal } from "dequal";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type CellPlace, isSamePlace, nextInOrder, stepFrom } from "../cell_places.ts";
import type { TableNotes } from "../table_notes.ts";

/** Where a key leads: to a cell, into a new row, which begins in this column, or nowhere, and the cell opens. */
export type Lead = { to: CellPlace; goesOnBelow?: boolean } | { newRowIn: string } | "open";

interface Way {
  place: CellPlace;
  /** What stood there when the user came. Unknown until the cell is read. */
  found: RichText | undefined;
  /** The first column on the way. */
  begun: string;
  /** The first one that was written in before this cell. */
  written: string | undefined;
  /** More than ticks was written before this cell. */
  isTypedRow: boolean;
  /** Tab or Shift+Tab has led here. */
  isByTab: boolean;
  /** A blank has just ticked this box, or taken the tick away. */
  isTicked: boolean;
}

/**
 * Where Enter and Tab lead, as in a spreadsheet: the next row begins where the last one began. For that, the user's way through a
 * row is remembered. Tab goes on with it, and who comes to a cell otherwise begins a new one.
 */
export class RowWay {
  private way: Way | undefined;
  /** The row that was just added, until the user leaves it. */
  private newRowId: string | undefined;
  /** Tab was pressed at the end of the new row, and nothing since. */
  private isAtItsEnd = false;

  constructor(private readonly notes: Pick<TableNotes, "grid" | "hasCellsOf" | "isFree" | "textOf" | "typeOf">) {}

  /** Tell it of each cell where the user is, and of none while a whole column is selected. */
  come(place: CellPlace | undefined, goesOnBelow = false): void {
    if (!goesOnBelow) this.isAtItsEnd = false;
    if (place?.rowId !== this.newRowId) this.newRowId = undefined;
    if (!place) this.way = undefined;
    else if (!this.at(place)) this.way = this.begin(place);
    else this.way!.found ??= this.read(place);
  }

  /** In which the row below begins. */
  columnBegun(place: CellPlace): string {
    return this.at(place)?.begun ?? place.columnId;
  }

  /** Tell it before the user comes there. */
  noteNewRow(rowId: string): void {
    this.newRowId = rowId;
  }

  noteTick(place: CellPlace): void {
    this.come(place);
    this.way!.isTicked = true;
  }

  /** `isWriting`: what was chosen in the cell may still be on its way. */
  tab(place: CellPlace, direction: 1 | -1, isWriting: boolean): Lead | undefined {
    const { grid } = this.notes;
    const next = nextInOrder(grid, place, direction);
    if (!next) return direction > 0 ? { newRowIn: grid.columns[0]! } : undefined;
    const leavesNewRow = direction > 0 && place.rowId === this.newRowId && next.rowId !== place.rowId;
    const way = this.at(place);
    if (leavesNewRow && !this.isAtItsEnd && !this.notes.isFree(next)) {
      // The next name would take the place of one that was there. Who presses Tab once more goes there.
      this.isAtItsEnd = true;
      if (way) way.begun = grid.columns[0]!;
      return { to: place, goesOnBelow: true };
    }
    if (way && next.rowId === place.rowId) {
      const { content, entry } = this.kindOf(place);
      const isWritten = this.hasChanged(place) || (isWriting && entry === "chosen");
      this.way = {
        ...this.begin(next),
        // Who goes back to correct a value is in the same row still.
        begun: this.firstOf(way.begun, next.columnId)!,
        written: this.firstOf(way.written, isWritten ? place.columnId : undefined),
        isTypedRow: way.isTypedRow || (isWritten && content !== "box"),
        isByTab: true,
      };
    }
    return { to: next };
  }

  /** On a selected cell. `goesOnBelow`: Enter has ended a value there already. */
  enter(place: CellPlace, goesOnBelow: boolean): Lead {
    if (goesOnBelow) return { newRowIn: this.columnBegun(place) };
    const down = this.down(place);
    return this.isDone(place, down) ? down : "open";
  }

  /** Behind a value. One that was just chosen counts as filled, though it may still be on its way. */
  down(place: CellPlace, isFilled = this.isFilled(place)): Lead {
    const { notes } = this;
    const { grid } = notes;
    const begun = this.columnBegun(place);
    const below = stepFrom(grid, place, 1, 0);
    if (below) {
      const next = { ...below, columnId: begun };
      if (notes.isFree(next)) return { to: next };
      // Who fills in a column beside names that are there goes on in it, and who corrects several values of each row in the first of them.
      const corrected = { ...below, columnId: this.firstOf(place.columnId, this.at(place)?.written)! };
      // Who has just added this row goes on with another one, and must not write over what was there.
      if (place.rowId !== this.newRowId) return { to: corrected };
    }
    if (!isFilled && !this.at(place)?.isByTab) return { to: place };
    // The next name would take the place of the last one. Who has filled another column to its end wants no more rows, nor does
    // who has added a single one between others.
    return !below && begun === grid.columns[0] ? { newRowIn: begun } : { to: place, goesOnBelow: true };
  }

  /** Nothing is left to do in the selected cell: Enter would change its value, or ask for one that somebody leaves for later. */
  private isDone(place: CellPlace, down: Lead): boolean {
    const { notes } = this;
    const { isByTab = false, isTicked = false, isTypedRow = false } = this.at(place) ?? {};
    const { content, entry } = this.kindOf(place);
    const isInTypedRow = isByTab && isTypedRow;
    if (content === "box") return isTicked || isInTypedRow;
    if (entry === "computed") return isInTypedRow;
    if (entry === "chosen" && this.isFilled(place) && this.hasChanged(place)) return true;
    const isLastEmpty = place.columnId === notes.grid.columns.at(-1) && notes.isFree(place);
    // The next word would take the place of a value there.
    const isRoomBelow = down !== "open" && (!("to" in down) || down.goesOnBelow || notes.isFree(down.to));
    return isInTypedRow && isLastEmpty && isRoomBelow;
  }

  private at(place: CellPlace): Way | undefined {
    return this.way && isSamePlace(this.way.place, place) ? this.way : undefined;
  }

  private begin(place: CellPlace): Way {
    return {
      place,
      found: this.read(place),
      begun: place.columnId,
      written: undefined,
      isTypedRow: false,
      isByTab: false,
      isTicked: false,
    };
  }

  /** Far down, a cell looks empty until it is read. */
  private read(place: CellPlace): RichText | undefined {
    return this.notes.hasCellsOf([place.rowId]) ? this.notes.textOf(place) : undefined;
  }

  /** A tick may still be on its way. */
  private isFilled(place: CellPlace): boolean {
    return this.at(place)?.isTicked || this.notes.textOf(place).length > 0;
  }

  private hasChanged(place: CellPlace): boolean {
    const found = this.at(place)?.found;
    return found !== undefined && !dequal(found, this.notes.textOf(place));
  }

  private kindOf(place: CellPlace) {
    return columnKindOf(this.notes.typeOf(place));
  }

  private firstOf(...columnIds: readonly (string | undefined)[]): string | undefined {
    return this.notes.grid.columns.find((id) => columnIds.includes(id));
  }
}
