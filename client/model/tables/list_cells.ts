import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { removeZibs } from "../removal/removal.ts";
import { createChildZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { KEY, VALUE } = ZibFieldKeys;

/**
 * The text of a cell becomes its first lines: what stands before the caret, and what stands behind it. Answers the second. Lines that
 * are there already stay below them.
 */
export function turnCellIntoList(cell: ZibObject, before: RichText, after: RichText): Promise<ZibObject> {
  return writeGuarantee("turnTableCellIntoList", async () => {
    await cell.update({ [VALUE]: [] });
    const first = before.length > 0 ? await createChildZib(cell, { [KEY]: before }, 0) : undefined;
    const second = await createChildZib(cell, { [KEY]: after }, first ? 1 : 0);
    for (const line of [first, second]) if (line) await cardUpkeep().moveCards(cell, line);
    return second;
  });
}

/** The only line of a cell becomes a part of its text again. More lines, or lines below that one, stay. */
export function turnListIntoText(cell: ZibObject): Promise<void> {
  return writeGuarantee("turnListCellToText", async () => {
    const lines = (await cell.childrenZibAsync()).filter((line) => !line[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
    const [line] = lines;
    if (!line || lines.length > 1 || line.hasChildren() || line.isPortal()) return;
    await cell.update({ [VALUE]: [...(cell.value ?? []), ...(line.key ?? []), ...(line.value ?? [])] });
    await removeZibs([line], RemoveReason.CLEAR_TABLE_CELL, { skipLargeDeletionConfirmation: true });
  });
}
