import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldLocation, HideColumn, SearchPortalViewType, TableCellListHeight } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { createRichTextWithSingleReference, richTextFromString } from "../rich_text/elements.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { createRows, orderRows, writeCellsOfTag } from "./row_writing.ts";
import { widthsOfTexts } from "./text_widths.ts";

export interface TableRowText {
  isHeader?: boolean;
  cells: readonly (string | RichText)[];
  /** Of the columns, in the first row of a copied table. Those that nobody has drawn have none. */
  widths?: readonly (number | null)[];
  /** Of the row that was copied. */
  id?: string;
  /** In the first row of a copied table. */
  columnIds?: readonly string[];
}

const {
  DEPRECATED_TABLE_SHOW_VERTICAL_LINES,
  FIELD_LOCATION,
  KEY,
  SIMPLE_TABLE,
  SIMPLE_TABLE_SHOW_HEADER_COLUMN,
  SIMPLE_TABLE_SHOW_HEADER_ROW,
  TABLE_CELL_HEIGHT,
  TABLE_WIDTH,
} = ZibFieldKeys;
const { UsedAsTag } = BuiltInPowerupCode;

/**
 * A table at the top level, for the caller to move. Its tag stands inside it, and below the tag the columns and the rows.
 * A header as the first row names the columns. The names of the rows stay empty and hidden: every text is a cell.
 */
export function createSimpleTableFromRows(
  rows: readonly TableRowText[],
  knowledgeBaseId = currentKnowledgeBaseId(),
  /** Of the table itself. */
  fields: Partial<ZibDocument> = {},
): Promise<ZibObject> {
  return writeGuarantee("createSimpleTableFromRows", async () => {
    const table = await createZib(knowledgeBaseId, fields);
    await makeSimpleTable(table, rows, fields);
    return table;
  });
}

/** The same of a note that has no text yet, and nothing below it. */
export function makeSimpleTable(
  table: ZibObject,
  rows: readonly TableRowText[],
  fields: Partial<ZibDocument> = {},
): Promise<void> {
  const header = rows[0]?.isHeader ? rows[0] : undefined;
  const width = rows.reduce((widest, { cells }) => Math.max(widest, cells.length), 0);
  return writeGuarantee("makeSimpleTable", async () => {
    await table.update({
      [SIMPLE_TABLE]: true,
      [SIMPLE_TABLE_SHOW_HEADER_ROW]: !!header,
      [SIMPLE_TABLE_SHOW_HEADER_COLUMN]: false,
      [DEPRECATED_TABLE_SHOW_VERTICAL_LINES]: true,
      [TABLE_CELL_HEIGHT]: TableCellListHeight.FULL,
      ...fields,
    });
    await table.setViewType(SearchPortalViewType.TABLE);
    const tag = await createChildZib(table);
    await tag.setPowerupPropertyAsEnum(UsedAsTag, PowerupSlotCodes.UsedAsTag.IsSimpleTableTag, "true");
    const columns: ZibObject[] = [];
    for (let i = 0; i < width; i++) columns.push(await createPropertyOfTag(tag, { key: toText(header?.cells[i]) }));
    await tag.setColumnOrderInTable([tag, ...columns]);
    await table.updateHiddenColumns([{ zibId: tag._id, type: HideColumn.HIDE }]);
    const texts = rows.map(({ cells }) => cells);
    const widths = rows[0]?.widths ?? widthsOfTexts(texts, width, table.owner);
    const drawn = columns.flatMap(({ _id }, i) => (widths[i] ? [[fieldPath(TABLE_WIDTH, _id, "w"), widths[i]]] : []));
    if (drawn.length > 0) await table.update(Object.fromEntries(drawn));

    const lines = header ? rows.slice(1) : rows;
    const made = await createRows(tag, lines.length, (ids) => orderRows(table, ids, ids));
    const rowIds = made.map(({ _id }) => _id);
    const cells = lines.flatMap((line, row) =>
      line.cells.map((text, column) => ({
        rowId: rowIds[row]!,
        columnId: columns[column]!._id,
        text: toText(text),
      })),
    );
    const filled = cells.filter(({ text }) => text.length > 0);
    await writeCellsOfTag(tag, filled, new Set(rowIds));
    await linkSearchPortalToTag({ searchPortal: table, tag });
  });
}

const EMPTY_ROWS = 3;
const LOOK_OF_SIMPLE_TABLE = {
  [SIMPLE_TABLE]: true,
  [SIMPLE_TABLE_SHOW_HEADER_ROW]: true,
  [SIMPLE_TABLE_SHOW_HEADER_COLUMN]: true,
  [DEPRECATED_TABLE_SHOW_VERTICAL_LINES]: true,
  [TABLE_CELL_HEIGHT]: TableCellListHeight.FULL,
};

/** An empty table among the children of a note: the names of three rows, and two more columns. */
export function createBlankTable(parent: ZibObject, position: number, isSimple: boolean): Promise<ZibObject> {
  return writeGuarantee("onCreateBlankTable", async () => {
    const table = await createChildZib(parent, isSimple ? LOOK_OF_SIMPLE_TABLE : {}, position);
    await table.setViewType(SearchPortalViewType.TABLE);
    const tag = await createChildZib(table);
    await tag.addPowerupByCode(UsedAsTag);
    if (isSimple) await tag.setPowerupPropertyAsEnum(UsedAsTag, PowerupSlotCodes.UsedAsTag.IsSimpleTableTag, "true");
    else await tag.setIsDocument(true);
    const columns: ZibObject[] = [];
    for (const number of ["1", "2"]) {
      columns.push(await createPropertyOfTag(tag, { key: isSimple ? [] : [`${translate("Column")} ${number}`] }));
    }
    await tag.setColumnOrderInTable([tag, ...columns]);
    await createRows(tag, EMPTY_ROWS, (ids) => orderRows(table, ids, ids));
    await linkSearchPortalToTag({ searchPortal: table, tag });
    return table;
  });
}

/** Its columns get types, and its rows are found wherever they stand. The name over the first column stays there. */
export function turnSimpleTableIntoGlobalTagTable(table: ZibObject): Promise<void> {
  return writeGuarantee("onTurnSimpleTableIntoGlobalTagTable", async () => {
    const tag = await table.getTagForSearchPortalAsync();
    if (!tag) return;
    await tag.setPowerupProperty(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName, tag.key ?? []);
    await tag.setPowerupPropertyAsEnum(UsedAsTag, PowerupSlotCodes.UsedAsTag.IsSimpleTableTag, undefined);
    await table.updateHiddenColumns([]);
    await table.update({
      [SIMPLE_TABLE]: false,
      [SIMPLE_TABLE_SHOW_HEADER_ROW]: false,
      [SIMPLE_TABLE_SHOW_HEADER_COLUMN]: false,
      [DEPRECATED_TABLE_SHOW_VERTICAL_LINES]: false,
    });
  });
}

export function turnAdvancedTableIntoSimpleTable(table: ZibObject): Promise<void> {
  return writeGuarantee("onTurnAdvancedTableIntoSimpleTable", async () => {
    const tag = await table.getTagForSearchPortalAsync();
    if (!tag) return;
    await tag.setPowerupProperty(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName, undefined);
    await tag.setPowerupPropertyAsEnum(UsedAsTag, PowerupSlotCodes.UsedAsTag.IsSimpleTableTag, "true");
    await table.update(LOOK_OF_SIMPLE_TABLE);
  });
}

/** A table of all notes with a tag. */
export function createTableOfTag(parent: ZibObject, position: number, tag: ZibObject): Promise<ZibObject> {
  return writeGuarantee("createExistingTable", async () => {
    const table = await createChildZib(parent, { [KEY]: tag.key ?? [] }, position);
    await table.setViewType(SearchPortalViewType.TABLE);
    await linkSearchPortalToTag({ searchPortal: table, tag });
    return table;
  });
}

/** A column for the tag's tables, before the child of the tag at `position`. */
export function createPropertyOfTag(
  tag: ZibObject,
  { key = [], position }: { key?: RichText; position?: number } = {},
): Promise<ZibObject> {
  return writeGuarantee(`createPropertyOfTag.${tag._id}`, async () => {
    const slot = await createChildZib(tag, { [KEY]: key, [FIELD_LOCATION]: FieldLocation.BELOW }, position);
    await slot.setIsSlot(true);
    return slot;
  });
}

/** From now on the portal shows the Zibs that have the tag themselves. */
export function linkSearchPortalToTag({
  searchPortal,
  tag,
}: {
  searchPortal: ZibObject;
  tag: ZibObject;
}): Promise<void> {
  return writeGuarantee(`linkSearchPortalToTag.${searchPortal._id}`, async () => {
    await searchPortal.setSearchPortalDontIncludeNestedDescendants(true);
    await searchPortal.setSearchPortalQuery([" #", ...createRichTextWithSingleReference(tag)]);
  });
}

const toText = (cell: string | RichText = ""): RichText => (typeof cell === "string" ? richTextFromString(cell) : cell);
