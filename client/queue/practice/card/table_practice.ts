/*
 * Takes a cell, its row, its column or the whole table out of practice, and prepares the undo for
 * it. The notes concerned are collected first and their present state is remembered, then
 * takeOutOfPractice receives both the write and the undo as functions. Cells and rows are switched
 * off note by note. Columns and tables lose the setting that makes their cards, and only what is
 * still asked after that is switched off singly. The state must be remembered before anything is
 * written, or the undo would bring back the changed values.
 */
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { isDefinition } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { CardItem, ClusterTable } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { takeOutOfPractice } from "./card_actions.ts";

const { DISABLE_FORWARD_CARD, ENABLE_BACK_SR, FORGET, GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;

export type PartOfTable = "cell" | "row" | "column" | "table";

/** Of a table that is asked as a whole, around the cell on screen. */
export async function toggleTableCardPractice(
  item: CardItem,
  queue: QueueController,
  part: PartOfTable,
): Promise<void> {
  const table = item.cluster?.table;
  const place = table?.cellByZibId.get(item.q._id);
  // Nothing happens for a card outside such a table, or whose note has no place in it.
  if (!table || !place) return;
  const guarded = (write: () => Promise<unknown>) => () => writeGuarantee("toggleTableCardPractice", write);
  const { cells, lines } = notesOfPart(table, place, part, item.q.owner);
  const ids = new Set([...cells, ...lines].map(({ _id }) => _id));
  // Compared by card as well as by note: another card of the same note is among the others, while
  // the one on screen is passed on its own.
  const others = queue.allCardsInQueue().filter(({ cardId, q }) => cardId !== item.cardId && ids.has(q._id));
  const restoreCells = rememberCards([...cells, ...lines]);
  const forget = (zibs: readonly ZibObject[]) => Promise.all(zibs.map((zib) => zib.update({ [FORGET]: true })));
  if (part === "cell" || part === "row") {
    const message =
      part === "cell" ? translate("This cell is no longer practiced.") : translate("This row is no longer practiced.");
    const write = guarded(() => forget([...cells, ...lines]));
    await takeOutOfPractice(item, queue, { message, others, write, undo: guarded(restoreCells) });
    return;
  }

  const { root } = item.cluster!;
  const columnsAround = async () =>
    part === "table" ? table.tag.slotsOfThisTagAsync() : table.columns.filter(({ _id }) => _id === place.columnId);
  // Started now but awaited in both functions, which share the one result. The write waits for it
  // before its first change, so the old directions are read in time.
  const remembered = columnsAround().then((columns) => rememberColumns(columns, table.tag, root));
  await takeOutOfPractice(item, queue, {
    others,
    message:
      part === "column"
        ? translate("This column is no longer practiced.")
        : translate("This table is no longer practiced."),
    write: guarded(async () => {
      // Columns come before the cells: isAsked is evaluated afterwards, and so picks those that
      // have cards even without their column.
      for (const column of (await remembered).columns) await column.setColumnGenerateCardsDirection(undefined);
      if (part === "table") await root.setTableTestShowEntireTable("none");
      // Clozes are asked whatever the column says. Whoever switches it on again has them back.
      await forget([...cells.filter(isAsked), ...lines]);
    }),
    undo: guarded(async () => {
      // Cells come last, so their own flags are what stands in the end, whatever restoring the
      // columns did to them.
      await (await remembered).restore();
      await restoreCells();
    }),
  });
}

/**
 * Those that make cards, with what was chosen for single cells, in all tables. To give a column its cards anew would also make answers
 * of all lines in its cells.
 */
async function rememberColumns(among: readonly ZibObject[], tag: ZibObject, root: ZibObject) {
  // Columns that made no cards are left out, so neither the write nor the undo touches their
  // setting.
  const columns = among.filter((column) => column[GENERATE_CARDS_FOR_COLUMN]);
  const directions = columns.map((column) => column[GENERATE_CARDS_FOR_COLUMN]);
  const clusters = (await root.getAncestorsAsync()).filter((zib) => zib.hasPowerup(BuiltInPowerupCode.CardCluster));
  // The cells of a definition are the tagged notes themselves. For other columns they are the
  // notes that refer to the column and stand for its slot.
  const valuesOf = async (column: ZibObject) =>
    isDefinition(column)
      ? tag.typeChildrenZibAsync()
      : (await column.referenceZibsAsync()).filter((zib) => zib.getSlotThisRepresentsId() === column._id);
  const values = (await Promise.all(columns.map(valuesOf))).flat();
  const below = (await Promise.all(values.map((value) => value.childrenZibAsync()))).flat();
  const answers = below.filter((line) => line.getIsCardItem());
  // They are no longer one when the last of their options is no answer any more.
  const choices = values.filter((value) => value.getIsMultiChoiceCard());
  const restoreValues = rememberCards(values);
  return {
    columns,
    async restore() {
      // Directions are matched to columns by index, so both lists must keep their order. The field
      // is written directly, not through setColumnGenerateCardsDirection.
      for (const [i, column] of columns.entries()) await column.update({ [GENERATE_CARDS_FOR_COLUMN]: directions[i] });
      for (const cluster of clusters) await cluster.addPowerupByCode(BuiltInPowerupCode.CardCluster);
      await restoreValues();
      // Answers are restored before the choices, because a multiple choice depends on having
      // options that are answers.
      for (const answer of answers) await answer.setIsCardItem(true, { dontAllowMoveZib: true });
      for (const choice of choices) await choice.setIsMultiChoiceCard(true);
    },
  };
}

type CellPlace = { row: number; columnId: string };

/** A definition is the cell of a row that is the row itself. Lines in a cell can have cards of their own. */
function notesOfPart({ cellByZibId, rows }: ClusterTable, place: CellPlace, part: PartOfTable, owner: string) {
  // A cell must match in row and column, a row or column in just the one, and a table in neither.
  // From row 2, column "b", the part "column" takes "b" in every row.
  const isOfPart = ({ columnId, row }: CellPlace) =>
    (part === "column" || part === "table" || row === place.row) &&
    (part === "row" || part === "table" || columnId === place.columnId);
  const cells = rows.flatMap(({ cells, row: zib }, row) => {
    const definition = cellByZibId.get(zib._id);
    // Without a definition in the part, the row's own note is left out and just its matching cells
    // are taken.
    const others = [...cells].flatMap(([columnId, cell]) => (isOfPart({ row, columnId }) ? cell : []));
    return definition && isOfPart(definition) ? [zib, ...others] : others;
  });
  const cellIds = new Set(cells.map(({ _id }) => _id));
  // The map also places lines that lie within cells. What remains after the cells are removed are
  // these lines, and of them only those with cards are kept.
  const lineIds = [...cellByZibId].flatMap(([id, at]) => (isOfPart(at) && !cellIds.has(id) ? id : []));
  const lines = getZibCollection(owner).findMany(lineIds, { reactive: false }).filter(isAsked);
  return { cells, lines };
}

const isAsked = (zib: ZibObject) => cardTypesInZib(zib, { ignorePausing: true }).length > 0;

/** Answers a function that gives them back what they ask for now. */
function rememberCards(cells: readonly ZibObject[]): () => Promise<unknown> {
  // Values are copied at this moment, not when the undo runs. An unset flag is kept as false, so
  // that the undo writes a definite value over a true set meanwhile.
  const before = cells.map((cell) => ({
    cell,
    fields: {
      [FORGET]: cell[FORGET] ?? false,
      [ENABLE_BACK_SR]: cell[ENABLE_BACK_SR] ?? false,
      [DISABLE_FORWARD_CARD]: cell[DISABLE_FORWARD_CARD] ?? false,
    },
  }));
  return () => Promise.all(before.map(({ cell, fields }) => cell.update(fields)));
}
