import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { LineLook } from "#client/editor/outline/notes/notes_port.ts";
import { formatOfZib } from "#client/editor/outline/notes/zib_look.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { type CellFormat, formatOfCell } from "#client/model/tables/cell_formats.ts";
import {
  cellsOfRow,
  fieldTypeOf,
  getTableData,
  isDefinition,
  isSimpleTable,
  loadTableData,
  rowsOfTable,
  type TableData,
} from "#client/model/tables/table_data.ts";
import { mergeTwinCells } from "#client/model/tables/twin_cells.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { portalRowsChanged } from "#client/search/portals/portal_rows.ts";
import { type CellPlace, type Grid, keyOfPlace } from "./cell_places.ts";
import { type CellLook, isComputed, type ListLine } from "./view/cell_drawing.ts";

const { DISABLED_CLOZE_IDS, SIMPLE_TABLE_SHOW_HEADER_ROW } = ZibFieldKeys;

/** Of tables and their columns. To outlines they mean nothing. */
const settings: ReadonlySet<string> = new Set([
  ZibFieldKeys.FIELD_TYPE,
  ZibFieldKeys.HIDDEN_COLUMNS,
  ZibFieldKeys.SELECT_SOURCE_TYPE,
  ZibFieldKeys.TABLE_CELL_HEIGHT,
  ZibFieldKeys.TABLE_COLUMN_ORDER,
  ZibFieldKeys.TABLE_SORT,
  ZibFieldKeys.TABLE_WIDTH,
]);
const { UsedAsTag } = BuiltInPowerupCode;

/** What a table on screen knows of its notes. Only rows that were asked for have their cells in memory. */
export class TableNotes {
  data: TableData | undefined;
  rows: readonly string[] = [];
  /** The header of a table of a tag is no cell: its names belong to the whole knowledge base. */
  grid: Grid = { rows: [], columns: [] };
  private rowSet = new Set<string>();
  private columnSet = new Set<string>();
  private readonly cellIds = new Set<string>();
  private readonly readRows = new Set<string>();
  private readonly loadedRows = new Set<string>();
  /** Of cells that somebody has begun to type in, until they have notes. */
  private readonly drafts = new Map<string, string>();
  /** As of the last change. */
  private readonly cellsByRow = new Map<string, ReadonlyMap<string, ZibObject>>();
  private readonly merging = new Set<string>();
  private readonly stopListening: readonly (() => void)[];

  constructor(
    private readonly node: EditorTreeNode,
    private readonly outline: HierarchyEditorTreeController,
    private readonly changed: () => void,
    private readonly isTyped: (cellKey: string) => boolean,
  ) {
    const { notes } = outline;
    this.stopListening = [
      notes.onChange(({ zibId }) => {
        if (!this.isPartOfTable(zibId)) return;
        this.cellsByRow.clear();
        this.changed();
      }),
      // Undo and other windows write them too.
      getZibCollection(notes.knowledgeBaseId).ReactiveStore.changes.addListener(({ _id, paths }) => {
        if (paths?.some((path) => settings.has(path.split(".")[0]!)) && this.isPartOfTable(_id)) this.changed();
      }),
      portalRowsChanged.addListener(({ portalId }) => {
        if (portalId === node.zibId) void this.load().then(this.changed);
      }),
    ];
  }

  dispose(): void {
    for (const stop of this.stopListening) stop();
  }

  /** Of the outline in which it stands. */
  get rootId(): string {
    return this.outline.tree.rootId;
  }

  get table(): ZibObject | undefined {
    return this.find(this.node.zibId);
  }

  find(zibId: string | undefined): ZibObject | undefined {
    return getZibCollection(this.outline.notes.knowledgeBaseId).findOne(zibId, { reactive: false });
  }

  async load(): Promise<void> {
    const { table } = this;
    // Without the graph nobody knows of children that are not in memory.
    await table?.getTinyGraphAsync();
    if (table) await Promise.all([loadTableData(table), table.directlyIncludedZibAsync()]);
  }

  /** Takes what is in memory now. */
  read(): void {
    const { table } = this;
    this.cellsByRow.clear();
    this.data = table && getTableData(table);
    this.rows = table ? rowsOfTable(table) : [];
    this.rowSet = new Set(this.rows);
    this.columnSet = new Set(this.data?.columns.map(({ _id }) => _id));
    this.grid = {
      rows: this.hasHeaderCells ? [this.data!.tag._id, ...this.rows] : this.rows,
      columns: this.data?.visible.map(({ _id }) => _id) ?? [],
    };
  }

  /** Brings the cells of these rows into memory. Answers whether any were missing. */
  async loadCells(rowIds: readonly string[]): Promise<boolean> {
    const missing = rowIds.filter((id) => !this.readRows.has(id) && id !== this.data?.tag._id);
    for (const id of missing) this.readRows.add(id);
    const cells = await Promise.all(missing.map(async (id) => (await this.find(id)?.childrenZibAsync()) ?? []));
    const lists = cells.flat().filter((cell) => cell.numChildren() > 0);
    // Their options. The rows stand below the tag.
    const columns = this.data?.columns.filter((column) => column !== this.data!.tag) ?? [];
    const [lines] = await Promise.all([
      Promise.all(lists.map((cell) => cell.portalContext(cell._id).getOpenDescendantsSortedAsync())),
      ...columns.map((column) => column.childrenZibAsync()),
    ]);
    // Days and persons, without which copied cells would be empty.
    const rows = missing.flatMap((id) => this.find(id) ?? []);
    const texts = [rows, ...cells, ...lines].flat().flatMap((zib) => zib.getText());
    await loadReferencedZibs(texts, this.outline.notes.knowledgeBaseId);
    for (const id of missing) {
      this.cellsByRow.delete(id);
      this.loadedRows.add(id);
    }
    return missing.length > 0;
  }

  /** All that stands in it is in memory already. */
  noteNewRow(rowId: string): void {
    this.loadedRows.add(rowId);
  }

  /** Cells of other rows look empty, though they may hold texts. */
  hasCellsOf(rowIds: readonly string[]): boolean {
    return rowIds.every((id) => this.loadedRows.has(id) || id === this.data?.tag._id);
  }

  get isSimple(): boolean {
    return this.table !== undefined && isSimpleTable(this.table);
  }

  get hasHeaderCells(): boolean {
    return this.data !== undefined && this.isSimple && this.table![SIMPLE_TABLE_SHOW_HEADER_ROW] === true;
  }

  typeOf({ rowId, columnId }: CellPlace): FieldType {
    const column = this.find(columnId);
    if (!column || !this.data || rowId === this.data.tag._id) return FieldType.TITLE;
    return fieldTypeOf(column, this.data.tag);
  }

  nameOf(column: ZibObject): string {
    if (isDefinition(column) && !column.key?.length) return translate("Definition");
    if (column._id !== this.data?.tag._id) return titleOrUntitled(column);
    const name = this.isSimple
      ? column.key
      : column.getPowerupPropertyAsRichText(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName);
    return (name && richTextToString(name)) || translate("Name");
  }

  private formatOf({ rowId, columnId }: CellPlace, cell: ZibObject | undefined): CellFormat | undefined {
    const [row, column] = [this.find(rowId), this.find(columnId)];
    return this.isSimple && row && column ? formatOfCell(cell, column, row) : undefined;
  }

  isRow(zibId: string): boolean {
    return this.rowSet.has(zibId);
  }

  isColumn(zibId: string): boolean {
    return this.columnSet.has(zibId);
  }

  /** The cell of a note: of the row itself, of one of its values, or of a line in one. */
  placeOfNote(zibId: string): CellPlace | undefined {
    const tagId = this.data?.tag._id;
    for (let zib = this.find(zibId); zib && tagId; zib = this.find(zib.parent ?? undefined)) {
      const { _id: id, parent } = zib;
      const columnId = zib.getSlotThisRepresentsId();
      if (columnId && parent && this.rowSet.has(parent)) return { rowId: parent, columnId };
      if (this.rowSet.has(id)) return { rowId: id, columnId: tagId };
      if (id === tagId || this.columnSet.has(id)) return { rowId: tagId, columnId: id };
    }
    return undefined;
  }

  /** The note that holds the text of a cell, if somebody has touched it. */
  cellZib({ rowId, columnId }: CellPlace): ZibObject | undefined {
    const tagId = this.data?.tag._id;
    if (rowId === tagId) return this.find(columnId);
    const row = this.find(rowId);
    return columnId === tagId || isDefinition(this.find(columnId)) ? row : row && this.cellsOf(row).get(columnId);
  }

  private cellsOf(row: ZibObject): ReadonlyMap<string, ZibObject> {
    let cells = this.cellsByRow.get(row._id);
    if (cells) return cells;
    const found = cellsOfRow(row);
    this.cellsByRow.set(row._id, (cells = found.cells));
    for (const columnId of found.columnsWithTwins) this.mergeTwins(row, columnId);
    return cells;
  }

  /** Not under the caret, and once. */
  private mergeTwins(row: ZibObject, columnId: string): void {
    const key = keyOfPlace({ rowId: row._id, columnId });
    if (this.merging.has(key) || this.isTyped(key) || this.outline.readOnly) return;
    this.merging.add(key);
    mergeTwinCells(row, columnId)
      .catch((error) => failures().report(error, "merging cells"))
      .finally(() => this.merging.delete(key));
  }

  /** Names stand in keys, values in values. */
  fieldOf({ rowId, columnId }: CellPlace): "key" | "value" {
    const tagId = this.data?.tag._id;
    return rowId === tagId || columnId === tagId ? "key" : "value";
  }

  /** For typing: the note, or what becomes one with the first words. */
  textIdOf(place: CellPlace): string {
    const zib = this.cellZib(place);
    const key = keyOfPlace(place);
    const draft = this.drafts.get(key);
    if (zib) this.drafts.delete(key);
    if (zib) return zib._id;
    const notes = getZibNotes(this.outline.notes.knowledgeBaseId);
    if (draft && notes.exists(draft)) return draft;
    const made = notes.draftProperty(place.rowId, place.columnId);
    this.drafts.set(key, made);
    return made;
  }

  textOf(place: CellPlace): RichText {
    const id = this.cellZib(place)?._id ?? this.drafts.get(keyOfPlace(place));
    return (id && this.outline.texts.textOf(id)[this.fieldOf(place)]) || [];
  }

  /** Neither words nor lines stand there, and somebody can write some. */
  isFree(place: CellPlace): boolean {
    const isBlank = this.textOf(place).length === 0 && !this.listAt(place);
    return isBlank && this.hasCellsOf([place.rowId]) && !isComputed(this.typeOf(place));
  }

  lookOf(place: CellPlace): CellLook {
    const type = this.typeOf(place);
    const cell = this.cellZib(place);
    if (cell) this.cellIds.add(cell._id);
    const find = (id: string) => this.findChosen(id);
    if (isComputed(type)) {
      const row = this.find(place.rowId);
      const time = type === FieldType.CREATED_AT ? row?.[ZibFieldKeys.CREATED_AT] : row?.getTableRowLastUpdatedTime();
      return { type, text: [], time: time ?? undefined, find };
    }
    return {
      type,
      text: this.textOf(place),
      unaskedClozes: cell?.[DISABLED_CLOZE_IDS],
      lines: this.linesOf(place),
      format: this.formatOf(place, cell),
      find,
    };
  }

  /** An option below another one, or a note from anywhere, may not be in memory yet. */
  private findChosen(id: string): ZibObject | undefined {
    const zib = this.find(id);
    if (!zib && !this.cellIds.has(id)) {
      void getZibCollection(this.outline.notes.knowledgeBaseId)
        .findOneAsync(id)
        .then((found) => found && this.changed());
    }
    this.cellIds.add(id);
    return zib;
  }

  /** What a row has as a line, too. It stands at its name. */
  marksOf(rowId: string): Pick<LineLook, "highlight" | "todo"> {
    const row = this.find(rowId);
    return row ? formatOfZib(row) : {};
  }

  /** As its own outline shows them while somebody writes in them. */
  private linesOf(place: CellPlace): ListLine[] {
    const cell = this.listAt(place);
    if (!cell) return [];
    const depths = new Map([[cell._id, 0]]);
    const lines = cell.portalContext(cell._id).getOpenDescendantsSorted();
    return lines.map((line) => {
      const { _id: id, parent, [DISABLED_CLOZE_IDS]: unaskedClozes } = line;
      const depth = (depths.get(parent ?? "") ?? 0) + 1;
      depths.set(id, depth);
      this.cellIds.add(id);
      return { id, depth, text: this.outline.texts.richTextOf(id), unaskedClozes, todo: formatOfZib(line).todo };
    });
  }

  /** The note of a cell that has lines of its own. */
  listAt(place: CellPlace): ZibObject | undefined {
    const isOwn = this.fieldOf(place) === "value" && !isDefinition(this.find(place.columnId));
    const cell = isOwn ? this.cellZib(place) : undefined;
    return cell?.isCellInListMode() ? cell : undefined;
  }

  private isPartOfTable(zibId: string): boolean {
    const isKnown = (id: string | undefined) =>
      id !== undefined && (id === this.node.zibId || this.rowSet.has(id) || this.columnSet.has(id));
    if (isKnown(zibId) || this.cellIds.has(zibId)) return true;
    const parentId = this.outline.notes.parentOf(zibId);
    return isKnown(parentId) || (parentId !== undefined && this.cellIds.has(parentId));
  }
}
