/*
 * Builds the formatting entries for simple tables in two forms. For whole rows or columns, the
 * colours, marks and alignment are fields of the row or column notes, and each choice writes one
 * field to all of them. For single cells, highlight and alignment belong to the cell's note, while
 * text colour is set as a mark through the block's edits. The ticks are read once from the first
 * selected item when the entries are built, and writing waits until an entry is chosen. Resetting
 * lines also resets the cells that lie in them.
 */
import { formatFields, resetCells, resetLines } from "#client/model/tables/cell_formats.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type HighlightColor, HighlightColorNumbers } from "#client/records/highlight_colors.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { TextAlignment } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { CellPlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { colorEntries } from "./color_entries.ts";

const { SIMPLE_TABLE_CELL_TEXT_ALIGNMENT } = ZibFieldKeys;

/** Colours, marks and the alignment of whole rows or columns of a simple table. */
export function formatEntries(block: TableBlock, kind: "row" | "column", zibs: readonly ZibObject[]): MenuEntry[] {
  const fields = formatFields[kind];
  // Called with a field and a value, this only returns the action, so building the menu writes
  // nothing. The loop stands inside a single write, so all chosen lines change under one name.
  const set = (field: string, value: unknown) => () =>
    void block.edits.write("formatTable", async () => {
      for (const zib of zibs) await zib.update({ [field]: value });
    });
  // The first line speaks for all of them. With the first bold and the second italic, choosing
  // Italic writes bold plus italic to both, because the whole marks object is replaced and not
  // merged line by line.
  const marks = zibs[0]?.[fields.marks] ?? {};
  const names = [
    [RichTextMark.BOLD, translate("Bold")],
    [RichTextMark.ITALIC, translate("Italic")],
    [RichTextMark.UNDERLINE, translate("Underlined")],
    [RichTextMark.STRIKETHROUGH, translate("Strikethrough")],
    [RichTextMark.INLINE_CODE, translate("Code")],
  ] as const;
  return [
    { label: translate("Cell color"), options: colorEntries((color) => set(fields.fill, color)) },
    { label: translate("Text color"), options: colorEntries((color) => set(fields.color, color)) },
    { label: translate("Highlight"), options: colorEntries((color) => set(fields.highlight, color)) },
    ...names.map(([mark, label]) => ({
      label,
      isSelected: marks[mark] === true,
      isSwitch: true,
      action: set(fields.marks, { ...marks, [mark]: !marks[mark] }),
    })),
    alignment((align) => set(fields.align, align), zibs[0]?.[fields.align] ?? undefined),
    "divider",
    { label: translate("Reset"), action: () => void reset(block, kind, zibs) },
  ];
}

/** The same for single cells, in which the marks stand in the text itself. */
export function cellFormatEntries(block: TableBlock): MenuEntry[] {
  const { edits, notes } = block;
  // Taken when the entries are built, so every action below works on this same list.
  const places = edits.selectedPlaces;
  const forEach = (name: string, body: (cell: ZibObject) => Promise<unknown>) => () =>
    void edits.write(name, async () => {
      for (const place of places) {
        // A place may have no note for its cell yet, so one is made through its row. A place whose
        // row can't be found is skipped.
        const cell = notes.cellZib(place) ?? (await notes.find(place.rowId)?.getOrCreateSlotChildAsync(place.columnId));
        if (cell) await body(cell);
      }
    });
  const fill = (color: HighlightColor | undefined) =>
    forEach("colorCells", (cell) => cell.setHighlightColor(color && HighlightColorNumbers[color]));
  const align = (value: TextAlignment | undefined) =>
    forEach("alignCells", (cell) => cell.update({ [SIMPLE_TABLE_CELL_TEXT_ALIGNMENT]: value }));
  // Only the first selected place decides which alignment is ticked, and an empty selection gives
  // none.
  const current = places[0] && notes.cellZib(places[0])?.[SIMPLE_TABLE_CELL_TEXT_ALIGNMENT];
  return [
    { label: translate("Cell color"), options: colorEntries(fill) },
    {
      label: translate("Text color"),
      options: colorEntries((color) => () => void edits.setMark(RichTextMark.TEXT_COLOR, color)),
    },
    alignment(align, current ?? undefined),
    "divider",
    {
      label: translate("Reset"),
      action: () => void edits.write("resetTableFormatting", () => resetCells(textsAt(block, places))),
    },
  ];
}

/**
 * A missing alignment counts as left, so Left is ticked although nothing is stored. Choosing Left
 * still writes the value explicitly.
 */
function alignment(set: (align: TextAlignment | undefined) => () => void, current?: TextAlignment): MenuEntry {
  const names = [
    [TextAlignment.LEFT, translate("Left")],
    [TextAlignment.CENTER, translate("Center")],
    [TextAlignment.RIGHT, translate("Right")],
  ] as const;
  return {
    label: translate("Align"),
    options: names.map(([align, label]) => ({
      label,
      isSelected: align === (current ?? TextAlignment.LEFT),
      action: set(align),
    })),
  };
}

async function reset(block: TableBlock, kind: "row" | "column", zibs: readonly ZibObject[]): Promise<void> {
  const { grid } = block.notes;
  const ids = zibs.map(({ _id }) => _id);
  // Every pairing of row and column: 3 rows and 2 columns give 6 places, of which resetting one
  // row keeps 2 and resetting one column keeps 3.
  const places = grid.rows.flatMap((rowId) => grid.columns.map((columnId) => ({ rowId, columnId })));
  const own = places.filter(({ rowId, columnId }) => ids.includes(kind === "row" ? rowId : columnId));
  // Has to come before the write, since textsAt passes over places for which it gets no cell. The
  // set is needed because a row id turns up once for each of its places.
  await block.readRows([...new Set(own.map(({ rowId }) => rowId))]);
  await block.edits.write("resetTableFormatting", async () => {
    await resetLines(kind, zibs);
    await resetCells(textsAt(block, own));
  });
}

/**
 * Places without a cell note drop out here, so a reset creates no cells, unlike colouring or
 * aligning.
 */
const textsAt = ({ notes }: TableBlock, places: readonly CellPlace[]) =>
  places.flatMap((place) => {
    const cell = notes.cellZib(place);
    return cell ? [{ cell, field: notes.fieldOf(place) }] : [];
  });
