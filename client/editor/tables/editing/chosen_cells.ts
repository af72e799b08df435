import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import { type CellText, writeCells } from "#client/model/tables/row_writing.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { type CellPlace, isSamePlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";

/** Values that are chosen from something: cells of a table, or properties below a note. */
export interface ChosenCells {
  readonly readOnly: boolean;
  typeOf(place: CellPlace): FieldType;
  textOf(place: CellPlace): RichText;
  find(zibId: string | undefined): ZibObject | undefined;
  /** One step for undo. */
  change<T>(name: string, body: () => Promise<T>): Promise<T | undefined>;
  /** Within a change. */
  write(cells: readonly CellText[]): Promise<void>;
  /** Copies images of elsewhere into the knowledge base. */
  keepImages(place: CellPlace, images: RichText): void;
  /** Their picker has closed. */
  left?(place: CellPlace): void;
  /** Tab leads to the next value. */
  goOn?(place: CellPlace, direction: 1 | -1): void;
  /** Enter behind typed words leads to the one below. */
  goDown?(place: CellPlace): void;
}

export function cellsOfTable(block: TableBlock): ChosenCells {
  const { edits, keys, notes, outline } = block;
  return {
    readOnly: block.readOnly,
    typeOf: (place) => notes.typeOf(place),
    textOf: (place) => notes.textOf(place),
    find: (zibId) => notes.find(zibId),
    // Enter leads on from a cell that has changed.
    change: (name, body) => holdingKeys(() => edits.write(name, body)),
    write: (cells) => writeCells(notes.table!, cells),
    keepImages(place, value) {
      const cell = notes.cellZib(place);
      if (cell) outline.notes.keepImages(cell._id, { key: [], value });
    },
    left(place) {
      // A press elsewhere has led the user there.
      if (isSamePlace(block.focus?.place, place)) block.select(place);
    },
    goOn: (place, direction) => keys.goOn(place, direction),
    goDown(place) {
      // The cell counts as filled: what was chosen may still be on its way.
      if (isSamePlace(block.focus?.place, place)) keys.goDown(place, true);
    },
  };
}

/** Those that an outline shows. */
export function propertiesInOutline(outline: HierarchyEditorTreeController): ChosenCells {
  const find = (zibId: string | undefined) => findZib(outline, zibId);
  return {
    readOnly: outline.readOnly,
    typeOf: ({ columnId }) => find(columnId)?.[ZibFieldKeys.FIELD_TYPE] ?? FieldType.TEXT,
    textOf: ({ rowId, columnId }) => find(rowId)?.getSlotValue(columnId) ?? [],
    find,
    async change(name, body) {
      if (outline.readOnly) return undefined;
      outline.texts.endTyping();
      return outline.writes.addAtOnce(name, body);
    },
    async write(cells) {
      for (const { rowId, columnId, text } of cells) await find(rowId)?.setSlotValue(columnId, text);
    },
    keepImages({ rowId, columnId }, value) {
      const property = find(rowId)
        ?.childrenZibLazy()
        .find((child) => child.getSlotThisRepresentsId() === columnId);
      if (property) outline.notes.keepImages(property._id, { key: [], value });
    },
  };
}
