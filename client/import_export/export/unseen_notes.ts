import { getTableData, isDefinition, rowsOfTable } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";

/** What people don't see of a document, and who gets its file must not find there. */
export interface UnseenNotes {
  /** Asked for each note within the document. */
  has(zib: ZibObject): boolean;
  /** Whether what stands behind the arrow of this document itself is in a hidden column. */
  hidesDefinitionOf?(document: ZibObject): boolean;
}

export const nothingUnseen: UnseenNotes = { has: () => false };

/**
 * What a table leaves out by its filter and its hidden columns. Below a row may stand others, and lines with the same properties.
 * On the page of its tag people also see what they have written beside the table.
 */
export function unseenInRows(table: ZibObject, tag: ZibObject, isOnPageOfTag = false): UnseenNotes {
  const { columns = [], visible = [] } = (table.isTableView() && getTableData(table)) || {};
  const hidden = new Set(columns.filter((column) => !visible.includes(column)).map(({ _id }) => _id));
  const visibleIds = new Set(visible.map(({ _id }) => _id));
  const rowIds = new Set(rowsOfTable(table));
  const hasDefinition = columns.some((column) => isDefinition(column) && hidden.has(column._id));
  return {
    hidesDefinitionOf: ({ _id }) => hasDefinition && rowIds.has(_id),
    has(zib) {
      const column = zib.getSlotThisRepresents();
      // A row may have values of other tags, too. Only a list shows them.
      const isValueInTable = columns.length > 0 && rowIds.has(zib.parent ?? "");
      if (column) return hidden.has(column._id) || (isValueInTable && !visibleIds.has(column._id));
      const isPart = !isOnPageOfTag && zib[ZibFieldKeys.PARENT] === tag._id;
      if (!isPart && !zib.typeParentsInclude(tag._id)) return false;
      // A file is called by the name of its row.
      return !rowIds.has(zib._id) || (hidden.has(tag._id) && !zib.isTextEmpty());
    },
  };
}

/** What none of several tables of one tag shows. A value is seen only in those that have its row, too. */
export function unseenInAll(tables: readonly ZibObject[], tag: ZibObject): UnseenNotes {
  const unseenInEach = tables.map((table) => unseenInRows(table, tag));
  const isRow = (zib: ZibObject) => zib[ZibFieldKeys.PARENT] === tag._id || zib.typeParentsInclude(tag._id);
  return {
    hidesDefinitionOf: (row) => unseenInEach.every((unseen) => unseen.has(row) || unseen.hidesDefinitionOf?.(row)),
    has(zib) {
      // Lines below a row may have values of the same tag.
      const row = zib.getSlotThisRepresents() && zib.getAncestors().slice(0, -1).findLast(isRow);
      return unseenInEach.every((unseen) => unseen.has(zib) || (row && unseen.has(row)));
    },
  };
}
