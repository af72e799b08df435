/*
 * Turns one table into a branch of a practice cluster: the lines that can be asked, in reading
 * order, and a function that tells the place of a card among them. The table is loaded first, then
 * its rows with what they refer to, then the lines within each shown cell. Rows in which nothing
 * is written are dropped before places are counted. The list of lines, the places and the way from
 * a line back to its cell all come from one flattened list, so they agree with each other.
 */
import { rowsInOrderOfToday } from "#client/model/tables/rows.ts";
import {
  cellsOfRow,
  fieldTypeOf,
  getTableData,
  isSimpleTable,
  loadTableData,
} from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { FieldType, HideColumn } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ClusterBranch, ClusterTable } from "../../queue_items.ts";

type TableBranch = { branch: ClusterBranch; zibs: readonly ZibObject[] };

/** A table whose cells are asked one after the other, as they are read. */
export async function loadTableBranch(
  root: ZibObject,
  /** Answers the line and those below it. */
  load: (line: ZibObject) => Promise<ZibObject[]>,
): Promise<TableBranch> {
  // Has to be over before getTableData, which is read without waiting. Without data the branch has
  // no lines, and every card gets the place -1.
  await loadTableData(root);
  const data = getTableData(root);
  if (!data) return { branch: { root, placeOf: () => -1 }, zibs: [] };
  const { tag } = data;
  const columns = columnsOf(root, data.columns, tag);
  const loaded = await Promise.all(
    (await rowsInOrderOfToday(root)).map(async (row) => {
      await Promise.all([row.getAncestorsAsync(), row.childrenZibAsync(), row.zibsBeingReferencedAsync()]);
      const { cells } = cellsOfRow(row);
      const shown = columns.flatMap((column) => {
        // The column of definitions has no cell of its own: the row itself stands there. In other
        // columns a row without a cell is left out.
        const zib = fieldTypeOf(column, tag) === FieldType.DEFINITION ? row : cells.get(column._id);
        return zib ? { zib, columnId: column._id } : [];
      });
      // A row is taken alone, since load would also bring the lines below it.
      const lines = await Promise.all(shown.map(({ zib }) => (zib === row ? [row] : load(zib))));
      return { row, cells, shown, lines };
    }),
  );
  // A new table has some that nobody has written in yet.
  const rows = loaded.filter(({ row, shown }) => [row, ...shown.map(({ zib }) => zib)].some((zib) => !isBlank(zib)));
  // Here row is the index after the blank rows are gone, the same as in table.rows. If the first
  // row holds two lines in one cell and one in the next, they get the places 0, 1 and 2, and the
  // second row starts at 3.
  const placed = rows.flatMap(({ lines, shown }, row) =>
    shown.flatMap(({ columnId }, i) => {
      const cell = { row, columnId };
      return lines[i]!.map((zib) => ({ zib, cell }));
    }),
  );
  const zibs = placed.map(({ zib }) => zib);
  // A line that occurs in two cells keeps the last place, and cellByZibId likewise keeps its last
  // cell.
  const places = new Map(zibs.map(({ _id }, place) => [_id, place]));
  const cellByZibId = new Map(placed.map(({ cell, zib }) => [zib._id, cell]));
  const rowIds = new Set(rows.map(({ row }) => row._id));
  const table: ClusterTable = { tag, columns, rows: rows.map(({ cells, row }) => ({ cells, row })), cellByZibId };
  return {
    zibs,
    branch: {
      root,
      table,
      placeOf({ cardType, q }) {
        // Cards that ask for the name of a row or column would be given away by the table.
        const isForName = rowIds.has(q._id)
          ? cardType !== FORWARD_CARD_TYPE
          : cardType === BACKWARD_CARD_TYPE && !!q.getSlotThisRepresentsId();
        return (isForName ? undefined : places.get(q._id)) ?? -1;
      },
    },
  };
}

/**
 * What represents a slot is judged by its value, anything else by its text. A cell in list mode is
 * never blank, so its row stays.
 */
const isBlank = (zib: ZibObject) =>
  (zib.getSlotThisRepresentsId() ? !zib.value?.length : zib.isTextEmpty()) && !zib.isCellInListMode();

/** Those that are hidden only while they are empty are there. */
function columnsOf(table: ZibObject, columns: readonly ZibObject[], tag: ZibObject): ZibObject[] {
  const hidden = table.getTableHiddenColumns().filter(({ type }) => type === HideColumn.HIDE);
  // Compared with false, so that a table without this setting keeps its column of names.
  const isWithoutNames = isSimpleTable(table) && table[ZibFieldKeys.SIMPLE_TABLE_SHOW_HEADER_COLUMN] === false;
  const isShown = (column: ZibObject) =>
    !hidden.some(({ zibId }) => zibId === column._id) && !(column === tag && isWithoutNames);
  return columns.filter(isShown);
}
