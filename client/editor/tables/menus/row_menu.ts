/*
 * Shows the menu for one or more selected rows and carries out their removal. Positions are worked
 * out from the first and last of the given ids in the table's current order, so the ids have to
 * come in that order. Removal asks first if there is something to ask, then either takes the tag
 * off the rows or deletes them, and finally clears them from the table's own records.
 */
import { removeZibs } from "#client/model/removal/removal.ts";
import { forgetRemovedRows } from "#client/model/tables/row_writing.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { translate } from "#client/runtime/translate.ts";
import { holdRows } from "#client/search/portals/portal_rows.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import type { TableBlock } from "../table_block.ts";
import { formatEntries } from "./format_menu.ts";

export function showRowMenu(block: TableBlock, rowIds: readonly string[], anchor: PopupAnchor): void {
  if (block.readOnly) return;
  const { edits, notes } = block;
  // The header row goes by the id of the tag. If it is among the rows there is no menu at all, not
  // even for the others.
  const isHeader = rowIds.includes(notes.data!.tag._id);
  if (isHeader) return;
  const [first, last] = [notes.rows.indexOf(rowIds[0]!), notes.rows.indexOf(rowIds.at(-1)!)];
  const move = (beforeId: string | undefined) => void edits.moveRows(rowIds, beforeId);
  const movable: MenuEntry[] = [
    { label: translate("Move up"), disabled: first === 0, action: () => move(notes.rows[first - 1]) },
    {
      label: translate("Move down"),
      disabled: last === notes.rows.length - 1,
      // Rows are moved in front of the given one, so moving down has to skip the next row. In a,
      // b, c, d with b selected, last is 1 and the target is d, which puts b after c. If only one
      // row follows, the index is past the end and undefined stands for the end of the table.
      action: () => move(notes.rows[last + 2]),
    },
  ];
  const rows = rowIds.flatMap((id) => notes.find(id) ?? []);
  showMenu(anchor, [
    ...(rowIds.length === 1
      ? [{ label: translate("Open"), action: () => void notes.find(rowIds[0])?.zoomIntoZib() }, "divider" as const]
      : []),
    { label: translate("Insert row above"), action: () => void edits.addRow(first) },
    { label: translate("Insert row below"), action: () => void edits.addRow(last + 1) },
    ...(block.isSorted ? [] : movable),
    ...(notes.isSimple ? [{ label: translate("Format"), options: formatEntries(block, "row", rows) }] : []),
    "divider",
    {
      label: rowIds.length > 1 ? translate("Delete {{count}} rows", { count: rowIds.length }) : translate("Delete row"),
      isDangerous: true,
      action: () => void removeRows(block, rowIds),
    },
  ]);
}

export async function removeRows(block: TableBlock, rowIds: readonly string[]): Promise<void> {
  const reason = RemoveReason.EDITOR_REMOVE_IN_RANGE;
  const { node, outline } = block.place;
  const { notes, tree } = outline.controller;
  const tag = block.notes.data!.tag;
  // Rows may be whole documents.
  const shownIn = { portalId: node.zibId, rootId: tree.rootId, tagId: tag._id };
  const ask = await holdingKeys(() => notes.questionBeforeRemoval(rowIds, shownIn, reason));
  // No question to ask counts as consent to remove. An empty answer stops everything before the
  // first write.
  const answer = ask ? await ask() : "remove";
  if (!answer) return;
  const zibs = rowIds.flatMap((id) => block.notes.find(id) ?? []);
  await block.edits.write("removeTableRows", async (table) => {
    // The table would forget their places before they can be noted for undo.
    const release = holdRows(table);
    // The hold has to end even if removing fails, or the table would go on holding its rows.
    try {
      if (answer === "hide") for (const zib of zibs) await zib.removeTypeParent(tag);
      else await removeZibs(zibs, reason, { skipLargeDeletionConfirmation: true });
      // Comes after the removal but still under the hold, while the places of the rows are known.
      // The flag tells rows that only lost the tag from deleted ones.
      await forgetRemovedRows(table, rowIds, { areOnlyUntagged: answer === "hide" });
    } finally {
      release();
    }
  });
}
