/*
 * Builds the menu of a whole table and carries out what it offers: showing columns, cell height,
 * flashcards, copies, conversions and deletion. The entries depend on whether the table is simple,
 * is shown on the page of its tag, or is of the old kind. Helpers build the submenus from the
 * state at the moment of opening, and nearly every change runs as a named write of the block.
 * Helpers that read the table's data rely on showTableMenu having made sure that there is some.
 */
import { showBeside } from "#client/editor/outline/editing/portal_lines.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import {
  turnAdvancedTableIntoSimpleTable,
  turnSimpleTableIntoGlobalTagTable,
} from "#client/model/tables/new_tables.ts";
import {
  convertPre119TagTableToStandalone,
  isTableOfOldKind,
  linesBesideTable,
  standsInItsTag,
} from "#client/model/tables/old_tables.ts";
import { addSuggestedColumns, suggestedColumnsOf } from "#client/model/tables/suggested_columns.ts";
import { duplicateTable, type TableCopyKind } from "#client/model/tables/table_copies.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { HideColumn, TableCellListHeight } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { showResultsAsTable } from "#client/search/portals/result_views.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { FitMode } from "../editing/column_fitting.ts";
import type { TableBlock } from "../table_block.ts";
import { cardEntriesOfColumn } from "./column_menu.ts";
import { nameRows, nameRowsForCards, renameTable } from "./names.ts";

const {
  SIMPLE_TABLE_SHOW_HEADER_COLUMN,
  SIMPLE_TABLE_SHOW_HEADER_ROW,
  TABLE_CELL_HEIGHT,
  TABLE_TEST_INDIVIDUAL_CELLS,
  TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT,
} = ZibFieldKeys;

export function showTableMenu(block: TableBlock, anchor: PopupAnchor): void {
  const { edits, notes } = block;
  const { data, isSimple, table } = notes;
  if (!table) return;
  // Its tag has been deleted, with the rows.
  if (!data) {
    showMenu(anchor, [deletion(block)]);
    return;
  }
  const toggleHeader = () =>
    void edits.write("toggleHeader", () =>
      table.update({ [SIMPLE_TABLE_SHOW_HEADER_ROW]: !table[SIMPLE_TABLE_SHOW_HEADER_ROW] }),
    );
  // Gives an action for each kind of copy. The copy is placed beside this table in the same write
  // that makes it.
  const copy = (kind: TableCopyKind) => () =>
    void edits.write("duplicateTable", async () => showBeside(await duplicateTable(table, kind), block.place.node));
  // On the page of its own tag the table can't be opened as a page, shown as a list or deleted
  // from here.
  const isOwnPage = block.isOnPageOfTag;
  showMenu(anchor, [
    ...(isOwnPage ? [] : [{ label: translate("Open as a page"), action: () => void table.zoomIntoZib() }]),
    ...(isSimple
      ? [{ label: translate("Header row"), isSelected: notes.hasHeaderCells, isSwitch: true, action: toggleHeader }]
      : [{ label: translate("Rename"), action: () => void renameTable(block) }]),
    "divider",
    { label: translate("Add column"), action: () => void edits.addColumn(data.columns.length) },
    shownColumns(block, table),
    { label: nameOfFit(block.fitting.mode), action: () => void block.fitting.advance() },
    { label: translate("Height of cells"), options: heights(block, table) },
    { label: translate("Flashcards"), options: cardEntries(block, table) },
    ...(isSimple ? [] : [rowsAsDocuments(block, table), nestedDescendants(block, table)]),
    "divider",
    {
      label: translate("Duplicate"),
      options: [
        { label: translate("With contents"), action: copy("contents") },
        { label: translate("Columns only"), action: copy("structure") },
        ...(isSimple ? [] : [{ label: translate("Another view of these notes"), action: copy("view") }]),
      ],
    },
    ...(enableAIFeatures(AiFeature.TabTables) && suggestedColumnsOf(table)
      ? [{ label: translate("Add suggested columns"), action: () => void addAISuggestedColumnsForTable(block, table) }]
      : []),
    ...(isSimple || isOwnPage
      ? []
      : [{ label: translate("Show as a list"), action: () => void showResultsAsTable(table, false) }]),
    ...conversions(block, table),
    ...(isOwnPage ? [] : (["divider", deletion(block)] satisfies MenuEntry[])),
  ]);
}

/** The user goes on in the first row. */
async function addAISuggestedColumnsForTable(block: TableBlock, table: ZibObject): Promise<void> {
  // Looked up again on the click, since the suggestions may have gone after the menu was built.
  const suggested = suggestedColumnsOf(table);
  if (!suggested) {
    toast.error(translate("No AI suggested columns found."));
    return;
  }
  await holdingKeys(async () => {
    await block.edits.write("addAISuggestedColumnsForTable", () => addSuggestedColumns(table, suggested));
    // Read after the write, so that the grid already has the new columns. A table without rows or
    // columns leaves the cursor where it is.
    const { columns, rows } = block.notes.grid;
    if (rows[0] && columns[0]) block.type({ rowId: rows[0], columnId: columns[0] });
  });
}

/**
 * One entry serves all three modes: the current mode picks the label, and a click only calls
 * advance.
 */
function nameOfFit(mode: FitMode): string {
  const names = {
    fit: translate("Fit columns to the page"),
    expand: translate("Fit columns to their content"),
    stored: translate("Back to my column widths"),
  };
  return names[mode];
}

/** Those that are not ticked stay out of sight. */
function shownColumns({ edits, notes }: TableBlock, table: ZibObject): MenuEntry {
  const { columns, tag, visible } = notes.data!;
  // isShown is the state before the click, so true means that the column is to be hidden.
  const toggle = ({ _id: zibId }: ZibObject, isShown: boolean) => {
    // Taking the column out first keeps it from being listed twice. With a hidden, hiding b stores
    // a and b, and showing a again after that stores only b.
    const others = table.getTableHiddenColumns().filter((hidden) => hidden.zibId !== zibId);
    const hidden = isShown ? [...others, { zibId, type: HideColumn.HIDE }] : others;
    void edits.write("toggleColumn", async () => {
      await table.updateHiddenColumns(hidden);
      // Cards go by it.
      if (notes.isSimple && zibId === tag._id) await table.update({ [SIMPLE_TABLE_SHOW_HEADER_COLUMN]: !isShown });
    });
  };
  // The last visible column can't be switched off, so the table always keeps one. Hidden columns
  // stay in the list, as they could not be brought back otherwise.
  const options = columns.map((column) => {
    const isShown = visible.includes(column);
    return {
      label: notes.nameOf(column),
      isSelected: isShown,
      isSwitch: true,
      disabled: isShown && visible.length < 2,
      action: () => toggle(column, isShown),
    };
  });
  return { label: translate("Columns"), options };
}

/** Of lists and long texts. */
function heights({ edits }: TableBlock, table: ZibObject): MenuEntry[] {
  // A table that has never had a height set counts as showing everything, so that entry is ticked.
  const current = table[TABLE_CELL_HEIGHT] ?? TableCellListHeight.FULL;
  const names = [
    [TableCellListHeight.FULL, translate("Everything")],
    [TableCellListHeight.COMFORTABLE, translate("A few lines")],
    [TableCellListHeight.COMPACT, translate("One line")],
  ] as const;
  return names.map(([height, label]) => ({
    label,
    isSelected: height === current,
    action: () => void edits.write("setCellHeight", () => table.update({ [TABLE_CELL_HEIGHT]: height })),
  }));
}

/** Also those that are added later. */
function rowsAsDocuments({ edits }: TableBlock, table: ZibObject): MenuEntry {
  const areDocuments = table[TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT] === true;
  return {
    label: translate("Every row is a document"),
    isSelected: areDocuments,
    isSwitch: true,
    async action() {
      // Only switching off asks, because only then can rows lose being documents.
      if (areDocuments && !(await mayLoseDocuments(table))) return;
      await edits.write("toggleRowsAsDocuments", () => table.tableSetTurnEveryRowIntoADocument(!areDocuments));
    },
  };
}

/** Rows that were made here stand below the tag. Others may have been documents long before they had it. */
async function mayLoseDocuments(table: ZibObject): Promise<boolean> {
  const tag = await table.getTagForSearchPortalAsync();
  const rows = (await tag?.typeChildrenZibAsync()) ?? [];
  // Counts documents that don't stand directly below the tag. Of 5 rows with 3 documents, 2 of
  // them below the tag, 1 is left and the question is put in the singular.
  const count = rows.filter((row) => row.parent !== tag?._id && row.hasPowerup(BuiltInPowerupCode.Document)).length;
  const question =
    count === 1
      ? translate("One row is a document that lives elsewhere. It would be no document any more, there either.")
      : translate(
          "{{count, number}} rows are documents that live elsewhere. They would be no documents any more, there either.",
          { count },
        );
  // With nothing to lose the answer is yes without a question. That also holds if the table has no
  // tag, as there are no rows to count then.
  return count === 0 || (await confirmUser(question));
}

/** "Novel" has the tag "Book": then novels are rows of the table of books. */
function nestedDescendants(block: TableBlock, table: ZibObject): MenuEntry {
  const { SearchPortal } = BuiltInPowerupCode;
  const { DontIncludeNestedDescendants } = PowerupSlotCodes.SearchPortal;
  // The stored property says the opposite of the label, so the switch is on when it is false. The
  // action writes the negated property: with descendants hidden it stores false, which shows them.
  const areHidden = table.getPowerupPropertyBoolean(SearchPortal, DontIncludeNestedDescendants);
  return {
    label: translate("Show Nested Descendants"),
    isSelected: !areHidden,
    isSwitch: true,
    action: async () => {
      await block.edits.write("showNestedDescendants", () =>
        table.setSearchPortalDontIncludeNestedDescendants(!areHidden),
      );
      // Which rows belong to the table depends on this setting, so the query has to run again
      // after the write.
      await block.runQuery();
    },
  };
}

function cardEntries(block: TableBlock, table: ZibObject): MenuEntry[] {
  const { edits, notes } = block;
  const { columns, tag } = notes.data!;
  // The column of the names is left out, since cards ask by the name of the row.
  const asked = columns.filter((column) => column._id !== tag._id);
  const isWhole = table.hasPowerup(BuiltInPowerupCode.CardCluster);
  // The whole table wins if both settings are present, so exactly one of the three entries is
  // ticked.
  const current = isWhole ? "show_entire_table" : table[TABLE_TEST_INDIVIDUAL_CELLS] ? "test_cells" : "none";
  const names = [
    ["none", translate("None")],
    ["show_entire_table", translate("Within the whole table")],
    ["test_cells", translate("Each cell by itself")],
  ] as const;
  return [
    ...names.map(([mode, label]) => ({
      label,
      isSelected: mode === current,
      action: () =>
        void edits.write("setCardsOfTable", async () => {
          // The rows need names before the cards are set up, and both happen in one write.
          // Switching cards off leaves the names as they are.
          if (mode !== "none") await nameRowsForCards(table);
          await table.setTableTestShowEntireTable(mode);
        }),
    })),
    ...(asked.length > 0 ? [{ heading: translate("Which columns do you want to generate cards for?") }] : []),
    ...asked.map((column) => ({ label: notes.nameOf(column), options: cardEntriesOfColumn(block, column) })),
  ];
}

function conversions(block: TableBlock, table: ZibObject): MenuEntry[] {
  const { edits, notes } = block;
  // Tables of the old kind get two conversions, each with questions of its own, and return early.
  // The others get just the one that leads to the opposite kind.
  if (isTableOfOldKind(table)) {
    const convert = (makeSimple: boolean) => () => void convertOldTable(block, table, makeSimple);
    return [
      { label: translate("Make it a table of its own"), action: convert(false) },
      { label: translate("Turn into a simple table"), action: convert(true) },
    ];
  }
  const [label, convert] = notes.isSimple
    ? [translate("Turn into a table with properties"), turnIntoNotes]
    : [translate("Turn into a simple table"), turnAdvancedTableIntoSimpleTable];
  // Both conversions take just the table, which the write passes to them.
  return [{ label, action: () => void edits.write("turnTable", convert) }];
}

async function turnIntoNotes(table: ZibObject): Promise<void> {
  // Has to come first, so that the first column becomes the names of the rows while the table is
  // still simple. Whether there was such a column makes no difference to the next step.
  await nameRows(table);
  await turnSimpleTableIntoGlobalTagTable(table);
}

async function convertOldTable(block: TableBlock, table: ZibObject, makeSimple: boolean): Promise<void> {
  // Checked before the user is asked anything, since such lines rule out the conversion
  // altogether.
  if ((await linesBesideTable(table)).length > 0) {
    toast.error(
      translate(
        "You have some bullets with text as children of this tag. Move or delete them first so they won't get hidden by the table after conversion. ",
      ),
    );
    return;
  }
  const question = translate("Move the tag into the table to make it standalone? No data will be changed.");
  if (!(await confirmUser(question))) return;
  // A table that stands in its own tag can't stay there once the tag moves into it, so it gets
  // today's document as its new home. In all other cases home is undefined.
  const home = (await standsInItsTag(table)) ? await getTodaysDocument(table.owner) : undefined;
  await block.edits.write("convertTable", () => convertPre119TagTableToStandalone(table, { home, makeSimple }));
  // Without a new home the table stays where it was, and there is nothing to tell. Otherwise the
  // user is told about the move and then taken to the table.
  if (!home) return;
  toast.info(
    translate(
      "We moved this table to today's note for you. The tag and rows are now stored directly in the table, making it standalone. You can move the table if you wish. Or press, ctrl+z on your keyboard to undo if this was unintentional.",
    ),
    { autoClose: false },
  );
  await table.goToZib();
}

function deletion({ outline, place }: TableBlock): MenuEntry {
  return {
    label: translate("Delete table"),
    isDangerous: true,
    // The table is selected first and then removed by the outline as a line of the document, not
    // by a write of the block.
    action: () => {
      outline.selection.select([place.node]);
      void outline.removeZibs([place.node], RemoveReason.EDITOR_REMOVE_TABLE);
    },
  };
}
