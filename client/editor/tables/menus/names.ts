import { askForText } from "#client/editor/line/text_question.tsx";
import { nameRowsByFirstColumn } from "#client/model/tables/table_edits.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { TableBlock } from "../table_block.ts";
import { forgetColumn } from "./stored_filter.ts";

const { KEY } = ZibFieldKeys;
const { UsedAsTag } = BuiltInPowerupCode;

/** Answers false when the user gives up. */
export async function renameColumn(block: TableBlock, column: ZibObject): Promise<boolean> {
  const { edits, notes } = block;
  const before = column.key?.length || column._id === notes.data?.tag._id ? notes.nameOf(column) : "";
  const name = await askForName(block, translate("Name of the column"), before, column._id);
  // References in it would become words.
  if (name === undefined || name === before) return name !== undefined;
  const text = name ? [name] : [];
  const isNames = column._id === notes.data?.tag._id;
  await edits.write("renameColumn", () =>
    isNames && !notes.isSimple
      ? column.setPowerupProperty(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName, text)
      : column.update({ [KEY]: text }),
  );
  if (!isNames) void recordUsage(Trackables.changePropertyName);
  return true;
}

/** A card asks by the name of its row, and the rows of a pasted table have none. */
export async function nameRowsForCards(table: ZibObject): Promise<void> {
  if (await nameRows(table)) await table.setShowHeaderColumn(true);
}

/** Answers whether they have got names from their first column, which is gone then. */
export async function nameRows(table: ZibObject): Promise<boolean> {
  const column = await nameRowsByFirstColumn(table);
  const tag = column && (await table.getTagForSearchPortalAsync());
  if (tag) await forgetColumn(tag, column._id);
  return column !== undefined;
}

/** A tag that stands in its table has the same name: other notes are tagged by it. */
export async function renameTable(block: TableBlock): Promise<void> {
  const before = block.hasName ? block.name : "";
  const name = await askForName(block, translate("Name of the table"), before);
  if (name === undefined || name === before) return;
  await block.edits.write("renameTable", async (table) => {
    const tag = await table.getTagForSearchPortalAsync();
    const text = name ? [name] : [];
    await table.update({ [KEY]: text });
    if (tag?.parent === table._id) await tag.update({ [KEY]: text });
  });
}

function askForName(block: TableBlock, label: string, before: string, columnId?: string): Promise<string | undefined> {
  return askForText({ anchor: headOf(block, columnId), label, before });
}

/** Where questions about a column stand, or about the table. */
export function headOf({ view: { element } }: TableBlock, columnId?: string): DOMRect {
  const header = columnId && element.querySelector(`.outline-table-header > [data-column="${CSS.escape(columnId)}"]`);
  return (header || element.firstElementChild!).getBoundingClientRect();
}
