import type { ZibObject } from "#client/model/zib/zib_object.ts";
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
  if (!table || !place) return;
  const guarded = (write: () => Promise<unknown>) => () => writeGuarantee("toggleTableCardPractice", write);
  const cellsAround = cellsOfPart(table, place, part);
  const cellIds = new Set(cellsAround.map(({ _id }) => _id));
  const others = queue.allCardsInQueue().filter(({ cardId, q }) => cardId !== item.cardId && cellIds.has(q._id));
  const restoreCells = rememberCards(cellsAround);
  const forget = () => Promise.all(cellsAround.map((cell) => cell.update({ [FORGET]: true })));
  if (part === "cell" || part === "row") {
    const message =
      part === "cell" ? translate("This cell is no longer practiced.") : translate("This row is no longer practiced.");
    await takeOutOfPractice(item, queue, { message, others, write: guarded(forget), undo: guarded(restoreCells) });
    return;
  }

  const columns = table.columns.filter(({ _id }) => part === "table" || _id === place.columnId);
  const before = columns.flatMap((column) => {
    const direction = column[GENERATE_CARDS_FOR_COLUMN];
    return direction ? [{ column, direction }] : [];
  });
  const { root } = item.cluster!;
  await takeOutOfPractice(item, queue, {
    others,
    message:
      part === "column"
        ? translate("This column is no longer practiced.")
        : translate("This table is no longer practiced."),
    write: guarded(async () => {
      for (const { column } of before) await column.setColumnGenerateCardsDirection(undefined);
      if (part === "table") await root.setTableTestShowEntireTable("none");
    }),
    undo: guarded(async () => {
      for (const { column, direction } of before) await column.setColumnGenerateCardsDirection(direction);
      if (part === "table") await root.setTableTestShowEntireTable("show_entire_table");
      // Some may have been off before.
      await restoreCells();
    }),
  });
}

function cellsOfPart({ rows }: ClusterTable, place: { row: number; columnId: string }, part: PartOfTable): ZibObject[] {
  const chosen = part === "cell" || part === "row" ? [rows[place.row]!] : rows;
  return chosen.flatMap(({ cells }) =>
    [...cells].flatMap(([columnId, cell]) =>
      part === "row" || part === "table" || columnId === place.columnId ? cell : [],
    ),
  );
}

/** Answers a function that gives them back what they ask for now. */
function rememberCards(cells: readonly ZibObject[]): () => Promise<unknown> {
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
