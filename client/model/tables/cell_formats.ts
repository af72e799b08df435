/*
 * Works out the look of a simple table's cell from what is stored on the cell, its column and its
 * row, and takes such looks away again. Reading is synchronous and writes nothing; both resets
 * write inside a guarantee. One table of stored keys serves the reading and the reset of whole
 * lines, so a format added there is cleared at once, but shows only when the reading handles it
 * too.
 */
import { type RichText, type RichTextColor, RichTextMark } from "#client/records/rich_text.ts";
import type { TextAlignment } from "#client/records/stored_codes.ts";
import { type TextFormatting, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { modifyMarkOnRange } from "../rich_text/marks.ts";
import { length } from "../rich_text/positions.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { BOLD, HIGHLIGHT, INLINE_CODE, ITALIC, STRIKETHROUGH, TEXT_COLOR, UNDERLINE } = RichTextMark;

/** How a simple table shows the text of a cell, beyond what the text itself says. */
export interface CellFormat {
  /** Behind the whole cell. */
  fill?: string;
  color?: RichTextColor;
  highlight?: RichTextColor;
  marks?: TextFormatting;
  align?: TextAlignment;
}

/** What a whole row or column can have. */
export const formatFields = {
  row: {
    fill: ZibFieldKeys.SIMPLE_TABLE_ROW_CELL_FILL_COLOR,
    color: ZibFieldKeys.SIMPLE_TABLE_ROW_TEXT_COLOR,
    highlight: ZibFieldKeys.SIMPLE_TABLE_ROW_HIGHLIGHT_COLOR,
    marks: ZibFieldKeys.SIMPLE_TABLE_ROW_TEXT_FORMATTING,
    align: ZibFieldKeys.SIMPLE_TABLE_ROW_TEXT_ALIGNMENT,
  },
  column: {
    fill: ZibFieldKeys.SIMPLE_TABLE_COL_CELL_FILL_COLOR,
    color: ZibFieldKeys.SIMPLE_TABLE_COL_TEXT_COLOR,
    highlight: ZibFieldKeys.SIMPLE_TABLE_COL_HIGHLIGHT_COLOR,
    marks: ZibFieldKeys.SIMPLE_TABLE_COL_TEXT_FORMATTING,
    align: ZibFieldKeys.SIMPLE_TABLE_COL_TEXT_ALIGNMENT,
  },
} as const;

/** Its own counts before that of the column, and that before the one of the row. Marks of both add up. */
export function formatOfCell(cell: ZibObject | undefined, column: ZibObject, row: ZibObject): CellFormat {
  const { row: ofRow, column: ofColumn } = formatFields;
  // Falls through on null and undefined only. With no fill on the cell, "red" on the column and
  // "blue" on the row, the answer is "red".
  const fill = cell?.getHighlightColor() ?? column[ofColumn.fill] ?? row[ofRow.fill];
  // Marks that are off are dropped before the merge, so a column can't switch off what its row has
  // on: bold on the row, with bold off and italic on for the column, gives bold and italic.
  const marks = { ...onMarks(row[ofRow.marks]), ...onMarks(column[ofColumn.marks]) };
  const format: CellFormat = {
    fill: fill === undefined || fill === null ? undefined : String(fill),
    color: column[ofColumn.color] ?? row[ofRow.color] ?? undefined,
    highlight: column[ofColumn.highlight] ?? row[ofRow.highlight] ?? undefined,
    marks: Object.keys(marks).length > 0 ? marks : undefined,
    align:
      cell?.[ZibFieldKeys.SIMPLE_TABLE_CELL_TEXT_ALIGNMENT] ?? column[ofColumn.align] ?? row[ofRow.align] ?? undefined,
  };
  return format;
}

const onMarks = (marks: TextFormatting | null | undefined) =>
  Object.fromEntries(Object.entries(marks ?? {}).filter(([, isOn]) => isOn));

/** Of rows or columns themselves. Their cells keep their own. */
export function resetLines(kind: keyof typeof formatFields, zibs: readonly ZibObject[]): Promise<void> {
  // Maps each of the five stored keys of this kind to undefined, so that one update clears them
  // together.
  const without = Object.fromEntries(Object.values(formatFields[kind]).map((field) => [field, undefined]));
  return writeGuarantee("resetTableFormatting", async () => {
    for (const zib of zibs) await zib.update(without);
  });
}

/**
 * `field` tells which half of the Zib holds the text. Formats of the row and column stay, so a
 * cell can still have a fill afterwards.
 */
export function resetCells(cells: readonly { cell: ZibObject; field: "key" | "value" }[]): Promise<void> {
  return writeGuarantee("resetTableFormatting", async () => {
    for (const { cell, field } of cells) {
      const stored = field === "key" ? ZibFieldKeys.KEY : ZibFieldKeys.VALUE;
      if (cell.getHighlightColor()) await cell.setHighlightColor(undefined);
      // A missing text adds no key here, so the reset doesn't create one.
      await cell.update({
        [ZibFieldKeys.SIMPLE_TABLE_CELL_TEXT_ALIGNMENT]: undefined,
        ...(cell[field] && { [stored]: withoutFormat(cell[field]) }),
      });
    }
  });
}

function withoutFormat(text: RichText): RichText {
  const marks = [BOLD, ITALIC, UNDERLINE, STRIKETHROUGH, INLINE_CODE, TEXT_COLOR, HIGHLIGHT] as const;
  // Each step takes the text that the last one returned and measures that. Marks outside the list
  // aren't asked for and stay.
  return marks.reduce<RichText>((rest, mark) => modifyMarkOnRange(rest, 0, length(rest), mark, undefined), text);
}
