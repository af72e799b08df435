/*
 * Builds the menu of a table's column and carries out what is chosen there. columnEntries puts the
 * list together for this menu and for that of a cell, while setUpColumn shows a shorter one after
 * a new column was named. The ticks are worked out when a list is built, and the actions write
 * through block.edits. Changing a type or removing a column also runs the query again, after the
 * write. The column of names is the tag of the table itself, and therefore lacks the entries for
 * type, duplicating and deleting.
 */
import { placeOfProperty } from "#client/model/properties/property_places.ts";
import { isNoteProperty } from "#client/model/properties/property_writing.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import { isDefinition } from "#client/model/tables/table_data.ts";
import {
  cellsOfColumn,
  duplicateTableColumn,
  removeTableColumn,
  setColumnType,
} from "#client/model/tables/table_edits.ts";
import { autofillOptionBudget, optionsForCells } from "#client/model/tables/table_options.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type ColumnKind, columnKinds } from "#client/records/column_kinds.ts";
import {
  FieldLocation,
  FieldType,
  GenerateCards,
  HideColumn,
  SelectSourceType,
  SortDirection,
} from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { TagIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { chooseTag as askForTag } from "../note_question.ts";
import type { TableBlock } from "../table_block.ts";
import { iconOfType } from "../view/type_icons.ts";
import { fillingByAi } from "./ai_filling.ts";
import { formatEntries } from "./format_menu.ts";
import { headOf, nameRowsForCards, renameColumn } from "./names.ts";
import { sortByColumn } from "./sorting.ts";
import { forgetColumn } from "./stored_filter.ts";

const { ENABLE_AI_AUTOFILL_FOR_COLUMN, GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;

/**
 * Shows nothing for a missing column, a table without data or one that is read-only. The default
 * anchor asks for the head whenever its place is needed, so it does not hold on to an old one.
 */
export async function showColumnMenu(
  block: TableBlock,
  columnId: string,
  anchor: PopupAnchor = { getBoundingClientRect: () => headOf(block, columnId) },
): Promise<void> {
  const { notes, readOnly } = block;
  const column = notes.find(columnId);
  if (column && notes.data && !readOnly) showMenu(anchor, await columnEntries(block, column));
}

/** A new column: its name, and then what it holds. */
export async function setUpColumn(block: TableBlock, column: ZibObject): Promise<void> {
  const isHere = () => block.focus?.place.columnId === column._id;
  // A table without rows has no cell to be in.
  const wasHere = isHere();
  // Ends if the question for the name was not answered, or if the focus was in the column and has
  // left it during the question. Where it was not there to begin with, its absence says nothing,
  // and the types are shown.
  if (!(await renameColumn(block, column)) || (wasHere && !isHere())) return;
  showMenu(headOf(block, column._id), [
    { heading: translate("Type") },
    ...typesOf(block, column),
    "divider",
    ...settingsOf(block, column),
  ]);
}

function typesOf(block: TableBlock, column: ZibObject): MenuEntry[] {
  const type = block.notes.typeOf({ rowId: "", columnId: column._id });
  // The column itself is left out, so one that holds the definitions still finds that type in its
  // own list.
  const others = block.notes.data!.columns.filter((other) => other !== column);
  // A note has one definition.
  const isOffered = (each: FieldType) => each !== FieldType.DEFINITION || !others.some(isDefinition);
  const types = (Object.entries(columnKinds) as [FieldType, ColumnKind][]).flatMap(([each, { name }]): MenuEntry[] => {
    // Kinds without a name are not for choosing.
    if (!name || !isOffered(each)) return [];
    const action = async () => {
      // The type before the change is the one read when the list was built, so the comparison
      // below still sees it. The message comes after the change, and only if some cell has
      // something that is now out of sight.
      await changeType(block, column, each);
      // Definitions are those of the rows themselves.
      if (each === FieldType.DEFINITION && type === FieldType.TEXT && (await cellsOfColumn(column)).some(isFilled))
        toast.info(translate("The texts of this column are kept. They come back with the type “Text”."));
    };
    // A column of notes has a type from this list as well, but its tick belongs to one of the
    // entries of noteTypes. Without the second test two entries would be ticked.
    const isSelected = each === type && !isNoteProperty(column);
    return [{ label: translate(name), artwork: iconOfType(each), isSelected, action }];
  });
  return [...types, ...noteTypes(block, column)];
}

async function changeType(block: TableBlock, ...change: Parameters<typeof setColumnType>): Promise<void> {
  // Who goes on typing means a day, and not a text.
  await holdingKeys(() => block.edits.write("setColumnType", () => setColumnType(...change)));
  // A filter may ask for its values.
  await block.runQuery();
}

function settingsOf(block: TableBlock, column: ZibObject): MenuEntry[] {
  return [
    {
      label: translate("Flashcards"),
      options: [...cardEntriesOfColumn(block, column), ...shownWithCards(block, column)],
    },
    { label: translate("Show in notes"), options: placesInNotes(block, column) },
    ...fillingByAi(block, column),
  ];
}

export async function columnEntries(block: TableBlock, column: ZibObject): Promise<MenuEntry[]> {
  const { edits, notes } = block;
  const { columns, tag } = notes.data!;
  const isNames = column._id === tag._id;
  // Counted among all columns, hidden ones included. For a column at 2, inserting before it asks
  // for place 2, and after it for 3.
  const at = columns.findIndex(({ _id }) => _id === column._id);
  const sortBy = (order: SortDirection) => () => void sortByColumn(block, column._id, order);
  const own: MenuEntry[] = [
    { label: translate("Type"), options: typesOf(block, column) },
    ...settingsOf(block, column),
    "divider",
  ];
  // The warning comes first, if there is one. Hiding is disabled once a single column is visible,
  // so that the table cannot lose its last one this way.
  return [
    ...(await warningAboutOptions(column)),
    // In the cells of a header one types.
    ...(notes.hasHeaderCells ? [] : [{ label: translate("Rename"), action: () => void renameColumn(block, column) }]),
    ...(isNames ? cardsOfRows(block, column) : own),
    ...(notes.isSimple ? [{ label: translate("Format"), options: formatEntries(block, "column", [column]) }] : []),
    { label: translate("Sort A to Z"), action: sortBy(SortDirection.ASCENDING) },
    { label: translate("Sort Z to A"), action: sortBy(SortDirection.DESCENDING) },
    "divider",
    { label: translate("Insert column before"), action: () => void edits.addColumn(at) },
    { label: translate("Insert column after"), action: () => void edits.addColumn(at + 1) },
    { label: translate("Move left"), action: () => void edits.moveColumn(column, -1) },
    { label: translate("Move right"), action: () => void edits.moveColumn(column, 1) },
    { label: translate("Fit to content"), action: () => void block.fitting.fitColumn(column._id) },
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

/** Where the outlines of the rows have the values of the column. */
function placesInNotes({ edits }: TableBlock, column: ZibObject): MenuEntry[] {
  const labels: [FieldLocation, string][] = [
    [FieldLocation.BELOW, translate("Below the note")],
    [FieldLocation.RIGHT, translate("Beside the note")],
    [FieldLocation.ONLY_DOCUMENT, translate("On the note's own page")],
    [FieldLocation.ONLY_IN_TABLE, translate("Only in tables")],
  ];
  // The column decides which places it can have, and the labels above decide their order.
  const allowed = column.allowedPropertyLocationsForZib();
  return labels
    .filter(([place]) => allowed.includes(place))
    .map(([place, label]) => ({
      label,
      isSelected: place === placeOfProperty(column),
      action: () => void edits.write("setPropertyLocation", () => column.setPropertyLocation(place)),
    }));
}

async function warningAboutOptions(column: ZibObject): Promise<MenuEntry[]> {
  // The options are loaded only if the column is being filled and the feature is on, which spares
  // other columns the wait before their menu.
  const isFilled = column[ENABLE_AI_AUTOFILL_FOR_COLUMN] && enableAIFeatures(AiFeature.TabTables);
  const budget = isFilled ? autofillOptionBudget(await optionsForCells(column)) : undefined;
  const text =
    "This column has more options than AI autofill can consider at once. Only the first {{sentCount, number}} of {{totalCount, number}} options will be used.";
  // No budget means that there is nothing to warn of. Otherwise its numbers fill the placeholders
  // of the text.
  return budget ? [{ heading: translate(text, budget) }] : [];
}

/** Its values stand elsewhere. */
function noteTypes(block: TableBlock, column: ZibObject): MenuEntry[] {
  // Both entries store the same type and differ in the source of the values, so the source alone
  // tells which is ticked.
  const set = (options: Parameters<typeof setColumnType>[2]) =>
    changeType(block, column, FieldType.MULTI_SELECT, options);
  const chooseTag = async () => {
    // Without a chosen tag the column keeps its type.
    const tag = await askForTag(headOf(block, column._id), true);
    if (tag) await set({ source: SelectSourceType.Relation, tag });
  };
  // Read only for a column of notes, so that neither entry is ticked for another type.
  const source = isNoteProperty(column) ? column[ZibFieldKeys.SELECT_SOURCE_TYPE] : undefined;
  return [
    {
      label: translate("Notes with a tag"),
      artwork: TagIcon,
      isSelected: source === SelectSourceType.Relation,
      // Put off to a later task, so that the menu is done with its click before the question
      // opens.
      action: () => setTimeout(() => void chooseTag()),
    },
    {
      label: translate("Any notes"),
      artwork: TextDocumentIcon,
      isSelected: source === SelectSourceType.AnyZib,
      action: () => void set({ source: SelectSourceType.AnyZib }),
    },
  ];
}

/** Which cards the cells of the column make. */
export function cardEntriesOfColumn(block: TableBlock, column: ZibObject): MenuEntry[] {
  const { columns, tag } = block.notes.data!;
  // The column of names does not count. With the names, A and B in this order, A is the first.
  const isFirst = column._id === columns.find(({ _id }) => _id !== tag._id)?._id;
  const current = column[GENERATE_CARDS_FOR_COLUMN];
  const choices: [GenerateCards | undefined, string][] = [
    [undefined, translate("None")],
    [GenerateCards.FORWARD, translate("Name asks for this")],
    [GenerateCards.BACKWARD, translate("This asks for the name")],
    [GenerateCards.BOTH, translate("Both")],
  ];
  // A stored null counts as undefined here, so None is ticked for it, too.
  return choices.map(([cards, label]) => ({
    label,
    isSelected: (current ?? undefined) === cards,
    action: () =>
      void block.edits.write("setCardsOfColumn", async (table) => {
        // Done before the cards are set, and within the same write. Choosing None skips it, and so
        // does the first column after the names.
        if (cards && !isFirst) await nameRowsForCards(table);
        await table.setCardsOfTableColumn(column, cards);
      }),
  }));
}

/** A note in the table can be a card itself. The rows of a simple one only have cells. */
function cardsOfRows(block: TableBlock, tag: ZibObject): MenuEntry[] {
  const options = block.notes.isSimple ? [] : shownWithCards(block, tag);
  return options.length > 0 ? [{ label: translate("Flashcards"), options }, "divider"] : [];
}

/** Other columns that are seen together with the cards of this one. */
function shownWithCards({ edits, notes }: TableBlock, column: ZibObject): MenuEntry[] {
  const { columns, tag } = notes.data!;
  const others = columns.filter(({ _id }) => _id !== column._id && _id !== tag._id);
  const isNames = column._id === tag._id;
  // A column without cards has nothing to show others with, while the names need no such setting,
  // as their rows can be cards themselves. The setting is read as the menu is built, so the
  // entries appear the next time it opens after cards were turned on.
  if (others.length === 0 || !(isNames || column[GENERATE_CARDS_FOR_COLUMN])) return [];
  const sides = [
    ["front", translate("Also show on the front")],
    ["back", translate("Also show on the back")],
  ] as const;
  const entries = sides.map(([side, label]) => {
    // Front and back have lists of their own, so a column can be shown on one side, on both or on
    // neither.
    const shownIds = getZibIdsFromRichText(column.getExtraSlotsOnCardRichText(side));
    const options = others.map((other) => {
      const isShown = shownIds.includes(other._id);
      // Given as a function of the present list, so the other columns in it are kept as they are
      // when it is called.
      const toggled = (shown: ZibObject[]) =>
        isShown ? shown.filter(({ _id }) => _id !== other._id) : [...shown, other];
      return {
        label: notes.nameOf(other),
        isSelected: isShown,
        isSwitch: true,
        action: () => void edits.write("setExtraSlotsOnCard", () => column.setExtraSlotsOnCard(side, toggled)),
      };
    });
    return { label, options };
  });
  // In a column's own menu these follow the choice of cards and need a divider. For the names they
  // are the whole submenu.
  return isNames ? entries : ["divider", ...entries];
}

/**
 * A cell in list mode counts as filled even if its own value is empty, since what it holds is in
 * its lines.
 */
const isFilled = (cell: ZibObject) => !!cell.value?.length || cell.isCellInListMode();

/** Rows that this table does not show have values for it too. */
async function removeColumn(block: TableBlock, column: ZibObject): Promise<void> {
  const cells = await cellsOfColumn(column);
  const shown = new Set(block.notes.rows);
  // Rows in the table are seen by the user, so only filled cells elsewhere are worth a question.
  // With five cells, three of them in shown rows and one of the other two empty, the count is 1
  // and the question is in the singular.
  const count = cells.filter((cell) => !shown.has(cell.parent ?? "") && isFilled(cell)).length;
  const question =
    count === 1
      ? translate("A note that this table does not show has a value in this column too.")
      : translate("{{count, number}} notes that this table does not show have a value in this column too.", { count });
  // With nothing hidden the column goes without a question. A refusal ends here, before anything
  // is written.
  if (count > 0 && !(await confirmUser(question, { acceptButtonLabel: translate("Delete column") }))) return;
  // The filter lets go of the column before the column is removed, so it is not left asking for
  // something that is gone. Both steps are one edit.
  await block.edits.write("removeTableColumn", async () => {
    await forgetColumn(block.notes.data!.tag, column._id);
    await removeTableColumn(column);
  });
  // A filter may have asked for it.
  await block.runQuery();
}

async function hide(block: TableBlock, column: ZibObject): Promise<void> {
  // The list is written as a whole, so the columns that are hidden already have to be passed
  // along, or they would come back.
  await block.edits.write("hideColumn", (table) =>
    table.updateHiddenColumns([...table.getTableHiddenColumns(), { zibId: column._id, type: HideColumn.HIDE }]),
  );
}
