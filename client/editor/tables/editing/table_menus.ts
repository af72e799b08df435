/*
 * Builds the context menus of a table block: for a column, the sort order, rows, a cell and the
 * table as a whole. Each menu is put together from the state of block.notes at the moment it
 * opens, so labels, ticks and disabled entries hold for that moment only. Choices mostly end in
 * block.edits, whose write takes a name for the change and a callback that does it. Sorting and
 * deleting a column also run the block's query afterwards, because both can change which rows are
 * shown or in what order. The cell menu reuses the column entries as a submenu and opens the row
 * and table menus in its own place.
 */
import { askForText } from "#client/editor/line/text_question.tsx";
import { removeZibs } from "#client/model/removal/removal.ts";
import {
  turnAdvancedTableIntoSimpleTable,
  turnSimpleTableIntoGlobalTagTable,
} from "#client/model/tables/new_tables.ts";
import {
  cellsOfColumn,
  duplicateTableColumn,
  removeTableColumn,
  setColumnType,
  setTableSort,
} from "#client/model/tables/table_edits.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { HighlightChoiceOrder, type HighlightColor } from "#client/records/highlight_colors.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { FieldType, GenerateCards, HideColumn, SortDirection } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { CellPlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";
import { fitColumns, fitToScreen } from "./column_fitting.ts";

const {
  GENERATE_CARDS_FOR_COLUMN,
  KEY,
  SIMPLE_TABLE_COL_CELL_FILL_COLOR,
  SIMPLE_TABLE_ROW_CELL_FILL_COLOR,
  SIMPLE_TABLE_SHOW_HEADER_ROW,
  TABLE_SORT,
} = ZibFieldKeys;
const { UsedAsTag } = BuiltInPowerupCode;

/**
 * A function and not a constant, so that translate runs when a menu is built and not while the
 * module loads. The order here is the order in the menu.
 */
const namesOfTypes = (): [FieldType, string][] => [
  [FieldType.TEXT, translate("Text")],
  [FieldType.NUMBER, translate("Number")],
  [FieldType.CHECKBOX, translate("Checkbox")],
  [FieldType.SINGLE_SELECT, translate("Single select")],
  [FieldType.MULTI_SELECT, translate("Multi select")],
  [FieldType.DATE, translate("Date")],
  [FieldType.IMAGE, translate("Image")],
  [FieldType.URL, translate("Web address")],
  [FieldType.CREATED_AT, translate("Created")],
  [FieldType.LAST_UPDATED, translate("Last edited")],
];

export function showColumnMenu(block: TableBlock, columnId: string, anchor: PopupAnchor): void {
  const { notes, readOnly } = block;
  const column = notes.find(columnId);
  if (column && notes.data && !readOnly) showMenu(anchor, columnEntries(block, column));
}

/**
 * Serves both the column menu and the submenu of a cell. It needs notes.data to be there and does
 * not check for it.
 */
function columnEntries(block: TableBlock, column: ZibObject): MenuEntry[] {
  const { edits, notes } = block;
  const { columns, tag } = notes.data!;
  // The column of names is the tag itself. It gets no type, flashcards, duplicate or delete
  // entries.
  const isNames = column._id === tag._id;
  // Counted among all columns, hidden ones included, since data.columns holds both. For a column
  // at 2, inserting before passes 2 and inserting after passes 3.
  const at = columns.findIndex(({ _id }) => _id === column._id);
  const type = notes.typeOf({ rowId: "", columnId: column._id });
  // An earlier entry for this column is dropped before the new one goes to the end, so a column
  // never stands in the list twice. With A ascending and B descending, choosing Z to A on A gives
  // B descending, then A descending.
  const sortBy = (order: SortDirection) => () =>
    void sort(block, [...sortWithout(block, column._id), { zibId: column._id, order, id: crypto.randomUUID() }]);
  const own: MenuEntry[] = [
    {
      label: translate("Type"),
      options: namesOfTypes().map(([each, label]) => ({
        label,
        isSelected: each === type,
        action: () => void edits.write("setColumnType", () => setColumnType(column, each)),
      })),
    },
    { label: translate("Flashcards"), options: cardEntries(block, column) },
    "divider",
  ];
  // Takes the colour first and returns the action, which is the shape colorEntries expects. The
  // choice "None" arrives here as undefined.
  const setFill = (color: HighlightColor | undefined) => () =>
    void edits.write("colorColumn", () => column.update({ [SIMPLE_TABLE_COL_CELL_FILL_COLOR]: color }));
  return [
    // In the cells of a header one types.
    ...(notes.hasHeaderCells ? [] : [{ label: translate("Rename"), action: () => void rename(block, column) }]),
    ...(isNames ? [] : own),
    ...(notes.isSimple ? [{ label: translate("Colour"), options: colorEntries(setFill) }] : []),
    { label: translate("Sort A to Z"), action: sortBy(SortDirection.ASCENDING) },
    { label: translate("Sort Z to A"), action: sortBy(SortDirection.DESCENDING) },
    "divider",
    { label: translate("Insert column before"), action: () => void edits.addColumn(at) },
    { label: translate("Insert column after"), action: () => void edits.addColumn(at + 1) },
    { label: translate("Move left"), action: () => void edits.moveColumn(column, -1) },
    { label: translate("Move right"), action: () => void edits.moveColumn(column, 1) },
    { label: translate("Fit to content"), action: () => void fitColumns(block, [column._id]) },
    { label: translate("Hide"), disabled: notes.data!.visible.length < 2, action: () => void hide(block, column) },
    ...(isNames
      ? []
      : ([
          {
            label: translate("Duplicate"),
            action: () => void edits.write("duplicateSlot", (table) => duplicateTableColumn(table, column)),
          },
          "divider",
          { label: translate("Delete column"), isDangerous: true, action: () => void removeColumn(block, column) },
        ] satisfies MenuEntry[])),
  ];
}

/**
 * Shared by columns and rows: the caller's set turns a colour into the action that stores it. The
 * Record type makes the compiler ask for a name as soon as a colour is added.
 */
function colorEntries(set: (color: HighlightColor | undefined) => () => void): MenuEntry[] {
  const names: Record<HighlightColor, string> = {
    1: translate("Red"),
    2: translate("Orange"),
    3: translate("Yellow"),
    4: translate("Green"),
    5: translate("Purple"),
    6: translate("Blue"),
    7: translate("Gray"),
    8: translate("Brown"),
    9: translate("Pink"),
  };
  // The menu follows HighlightChoiceOrder, not the numbers of the colours above.
  const colors = HighlightChoiceOrder.map((color) => ({ label: names[color], action: set(color) }));
  return [{ label: translate("None"), action: set(undefined) }, "divider", ...colors];
}

function cardEntries(block: TableBlock, column: ZibObject): MenuEntry[] {
  const current = column[GENERATE_CARDS_FOR_COLUMN];
  const choices: [GenerateCards | undefined, string][] = [
    [undefined, translate("None")],
    [GenerateCards.FORWARD, translate("Name asks for this")],
    [GenerateCards.BACKWARD, translate("This asks for the name")],
    [GenerateCards.BOTH, translate("Both")],
  ];
  // The stored value may be null as well as undefined. Both become undefined here, so that "None"
  // is ticked in either case.
  return choices.map(([cards, label]) => ({
    label,
    isSelected: (current ?? undefined) === cards,
    action: () => void block.edits.write("setCardsOfColumn", () => column.setColumnGenerateCardsDirection(cards)),
  }));
}

async function rename(block: TableBlock, column: ZibObject): Promise<void> {
  const { edits, notes } = block;
  const before = notes.nameOf(column);
  const name = await askForName(block, translate("Name of the column"), before, column._id);
  // References in it would become words.
  if (name === undefined || name === before) return;
  // An emptied name is not the same as a cancelled question: undefined has returned above, while
  // an empty string goes on and stores an empty list.
  const text = name ? [name] : [];
  // Outside simple tables the heading of the names column is kept in a property of the tag. Its
  // KEY holds the name of the tag itself, so writing the heading there would rename the tag.
  const isNames = column._id === notes.data?.tag._id;
  await edits.write("renameColumn", () =>
    isNames && !notes.isSimple
      ? column.setPowerupProperty(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName, text)
      : column.update({ [KEY]: text }),
  );
}

/**
 * Resolves to undefined when no name was given, which the callers take as "change nothing".
 * Without a column, or when its header is not drawn, the question stands at the first element of
 * the table. CSS.escape keeps a quote in an id from ending the selector early.
 */
function askForName(block: TableBlock, label: string, before: string, columnId?: string): Promise<string | undefined> {
  const { element } = block.view;
  const header = columnId && element.querySelector(`.outline-table-header > [data-column="${CSS.escape(columnId)}"]`);
  return askForText({
    anchor: (header || element.firstElementChild!).getBoundingClientRect(),
    label,
    before,
    keepsWords: true,
  });
}

/** A tag that stands in its table has the same name: other notes are tagged by it. */
export async function renameTable(block: TableBlock): Promise<void> {
  // A block without a name of its own starts with an empty field, so leaving it empty counts as
  // unchanged and writes nothing.
  const before = block.hasName ? block.name : "";
  const name = await askForName(block, translate("Name of the table"), before);
  if (name === undefined || name === before) return;
  // Table and tag are renamed within one write. A tag whose parent is something else keeps its
  // name, and without a tag only the table changes.
  await block.edits.write("renameTable", async (table) => {
    const tag = await table.getTagForSearchPortalAsync();
    const text = name ? [name] : [];
    await table.update({ [KEY]: text });
    if (tag?.parent === table._id) await tag.update({ [KEY]: text });
  });
}

/** Rows that this table does not show have values for it too. */
async function removeColumn(block: TableBlock, column: ZibObject): Promise<void> {
  const cells = await cellsOfColumn(column);
  const shown = new Set(block.notes.rows);
  // Only cells with a value and outside the shown rows count. With five filled cells, three of
  // them in shown rows, the question speaks of two.
  const count = cells.filter((cell) => !shown.has(cell.parent ?? "") && !!cell.value?.length).length;
  const question = translate("{{count}} notes that this table does not show have a value in this column too.", {
    count,
  });
  // With a count of 0 the question is skipped and the column goes at once.
  if (count > 0 && !(await confirmUser(question, { acceptButtonLabel: translate("Delete column") }))) return;
  await block.edits.write("removeTableColumn", () => removeTableColumn(column));
  // A filter may have asked for it.
  await block.runQuery();
}

/**
 * Adds an entry to the hidden columns; the table menu shows the column again by filtering it out.
 * The menu entry is disabled while fewer than two columns are visible, so the last one can't be
 * hidden from there.
 */
async function hide(block: TableBlock, column: ZibObject): Promise<void> {
  await block.edits.write("hideColumn", (table) =>
    table.updateHiddenColumns([...table.getTableHiddenColumns(), { zibId: column._id, type: HideColumn.HIDE }]),
  );
}

/**
 * Taken from the parameter of setTableSort, so the entries built here can't drift from what it
 * accepts.
 */
type Sort = Parameters<typeof setTableSort>[1];
/**
 * Without a table or a stored order this is an empty list. The filter makes a new array and leaves
 * the stored one as it is.
 */
const sortWithout = (block: TableBlock, columnId: string): Sort =>
  (block.notes.table?.[TABLE_SORT] ?? []).filter(({ zibId }) => zibId !== columnId);

/** The rows move at once, also under the selection: it was asked for. */
async function sort(block: TableBlock, entries: Sort): Promise<void> {
  // Awaited, because the query has to run on the order that was just written.
  await block.edits.write("tableSort", (table) => setTableSort(table, entries));
  await block.runQuery();
}

export function showSortMenu(block: TableBlock, anchor: PopupAnchor): void {
  const { notes } = block;
  const { data, table } = notes;
  const current = table?.[TABLE_SORT] ?? [];
  // Hidden columns are not offered, but a sort entry of theirs stays in the list when another
  // column is chosen.
  const entries: MenuEntry[] = (data?.visible ?? []).map((column) => {
    const order = current.find(({ zibId }) => zibId === column._id)?.order;
    // An unsorted column starts ascending, and each further choice turns it round. A single column
    // is not taken out of the order here; only "Don't sort" below empties the whole list.
    const next = order === SortDirection.ASCENDING ? SortDirection.DESCENDING : SortDirection.ASCENDING;
    const name = notes.nameOf(column);
    return {
      label: order ? `${name} ${order === SortDirection.ASCENDING ? "↑" : "↓"}` : name,
      isSelected: order !== undefined,
      action: () =>
        void sort(block, [
          ...sortWithout(block, column._id),
          { zibId: column._id, order: next, id: crypto.randomUUID() },
        ]),
    };
  });
  if (current.length > 0)
    entries.push("divider", { label: translate("Don't sort"), action: () => void sort(block, []) });
  showMenu(anchor, entries);
}

/**
 * The ids must stand in table order without gaps, because only the first and the last of them
 * decide where rows are inserted or moved to.
 */
export function showRowMenu(block: TableBlock, rowIds: readonly string[], anchor: PopupAnchor): void {
  if (block.readOnly) return;
  const { edits, notes } = block;
  // The header row goes by the id of the tag and has no row menu.
  const isHeader = rowIds.includes(notes.data!.tag._id);
  if (isHeader) return;
  const [first, last] = [notes.rows.indexOf(rowIds[0]!), notes.rows.indexOf(rowIds.at(-1)!)];
  const move = (beforeId: string | undefined) => void edits.moveRows(rowIds, beforeId);
  // Left out of the menu while the table is sorted, since the order of the rows then comes from
  // the sort.
  const movable: MenuEntry[] = [
    { label: translate("Move up"), disabled: first === 0, action: () => move(notes.rows[first - 1]) },
    {
      label: translate("Move down"),
      disabled: last === notes.rows.length - 1,
      // The target is the row to stand before, so the row right after the selection has to be
      // skipped. In A, B, C, D with B selected, last is 1 and B goes before D at index 3. With C
      // selected, index 4 gives undefined: there is no row left to stand before.
      action: () => move(notes.rows[last + 2]),
    },
  ];
  const setFill = (color: HighlightColor | undefined) => () =>
    void edits.write("colorRows", async () => {
      // One write covers all the rows, which are updated one after another. An id that is not
      // found is passed over.
      for (const id of rowIds) await notes.find(id)?.update({ [SIMPLE_TABLE_ROW_CELL_FILL_COLOR]: color });
    });
  showMenu(anchor, [
    ...(rowIds.length === 1
      ? [{ label: translate("Open"), action: () => void notes.find(rowIds[0])?.goToZib() }, "divider" as const]
      : []),
    { label: translate("Insert row above"), action: () => void edits.addRow(first) },
    { label: translate("Insert row below"), action: () => void edits.addRow(last + 1) },
    ...(block.isSorted ? [] : movable),
    ...(notes.isSimple ? [{ label: translate("Colour"), options: colorEntries(setFill) }] : []),
    "divider",
    {
      label: rowIds.length > 1 ? translate("Delete {{count}} rows", { count: rowIds.length }) : translate("Delete row"),
      isDangerous: true,
      action: () => void removeRows(block, rowIds),
    },
  ]);
}

async function removeRows(block: TableBlock, rowIds: readonly string[]): Promise<void> {
  // Ids that are not found become empty arrays and so drop out of the list.
  const zibs = rowIds.flatMap((id) => block.notes.find(id) ?? []);
  // Rows may be whole documents: for large ones the user is asked first.
  await block.edits.write("removeTableRows", () => removeZibs(zibs, RemoveReason.EDITOR_REMOVE_IN_RANGE));
}

export function showCellMenu(block: TableBlock, place: CellPlace, anchor: PopupAnchor): void {
  const { notes, range } = block;
  const column = notes.find(place.columnId);
  if (!column || block.readOnly) return;
  // Both ends of the range belong to the selection, hence the + 1: top 1 and bottom 3 give three
  // rows.
  const selected = range ? notes.grid.rows.slice(range.top, range.bottom + 1) : [];
  // The whole selection counts only if the cell lies in its rows; otherwise the menu is about the
  // cell's own row. The header row is taken out, and if nothing is left the "Row" entry is
  // missing.
  const rows = (selected.includes(place.rowId) ? selected : [place.rowId]).filter((id) => id !== notes.data!.tag._id);
  // The next menu opens in a later task, once the handling of this choice has run to its end.
  // Opened directly, it would appear while this menu is still busy with the choice.
  const later = (show: () => void) => () => setTimeout(show);
  showMenu(anchor, [
    ...(rows.length > 0 ? [{ label: translate("Row"), action: later(() => showRowMenu(block, rows, anchor)) }] : []),
    { label: translate("Column"), options: columnEntries(block, column) },
    { label: translate("Table"), action: later(() => showTableMenu(block, anchor)) },
    "divider",
    { label: translate("Clear"), action: () => void block.edits.clear() },
  ]);
}

export function showTableMenu(block: TableBlock, anchor: PopupAnchor): void {
  const { edits, notes } = block;
  const { data, isSimple, table } = notes;
  if (!data || !table) return;
  // There is no separate list of hidden columns: they are those in columns that visible lacks.
  const hidden = data.columns.filter((column) => !data.visible.includes(column));
  // The value is read and reversed inside the write. One that was never stored counts as off, so
  // the first toggle stores true.
  const toggleHeader = () =>
    void edits.write("toggleHeader", () =>
      table.update({ [SIMPLE_TABLE_SHOW_HEADER_ROW]: !table[SIMPLE_TABLE_SHOW_HEADER_ROW] }),
    );
  const show = (column: ZibObject) => () =>
    void edits.write("showColumn", () =>
      table.updateHiddenColumns(table.getTableHiddenColumns().filter(({ zibId }) => zibId !== column._id)),
    );
  showMenu(anchor, [
    ...(isSimple
      ? [{ label: translate("Header row"), isSelected: notes.hasHeaderCells, action: toggleHeader }]
      : [{ label: translate("Rename"), action: () => void renameTable(block) }]),
    { label: translate("Add column"), action: () => void edits.addColumn(data.columns.length) },
    { label: translate("Fit to page"), action: () => void fitToScreen(block) },
    { label: translate("Fit to content"), action: () => void fitColumns(block, notes.grid.columns) },
    ...(hidden.length > 0
      ? [
          {
            label: translate("Hidden columns"),
            options: hidden.map((column) => ({
              label: notes.nameOf(column),
              action: show(column),
            })),
          },
        ]
      : []),
    isSimple
      ? {
          label: translate("Turn into a table with properties"),
          // Passed as it is: write hands the table to its callback, and that is the argument the
          // function takes.
          action: () => void edits.write("turnTable", turnSimpleTableIntoGlobalTagTable),
        }
      : {
          label: translate("Turn into a simple table"),
          action: () => void edits.write("turnTable", turnAdvancedTableIntoSimpleTable),
        },
    "divider",
    {
      label: translate("Delete table"),
      isDangerous: true,
      // The table is removed as a node of the outline around it, not through its own edits. Its
      // node is selected first, then removed.
      action: () => {
        const { outline, place } = block;
        outline.selection.select([place.node]);
        void outline.removeZibs([place.node], RemoveReason.EDITOR_REMOVE_TABLE);
      },
    },
  ]);
}
