/*
 * Carries out what can be done with a line that waits for an edit: take the mark away, change its
 * message, or move the line. Changes to the note go through the outline's write queue and look the
 * note up by its id inside the write; moving is left to the command of the editor.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { CommandLookup } from "../../commands/command_lookup.ts";
import { usableAction } from "../../commands/slash_command_controller.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { askForLaterMessage, writeLaterMessage } from "./later_message.tsx";

/** Nothing is to be done about the line any longer. */
export async function finishEditing(outline: HierarchyEditorTreeController, { zibId }: EditorTreeNode): Promise<void> {
  if (outline.readOnly) return;
  await outline.writes.add("setEditLater", async () => findZib(outline, zibId)?.setEditLater(false));
  void recordUsage(Trackables.ToggleEditLaterShortcut);
}

export async function changeMessage(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  badge: HTMLElement,
): Promise<void> {
  if (outline.readOnly) return;
  const { EditLater } = BuiltInPowerupCode;
  const message = await askForLaterMessage({
    anchor: badge.getBoundingClientRect(),
    before: findZib(outline, zibId)?.getPowerupPropertyAsRichText(EditLater, PowerupSlotCodes.EditLater.Message),
  });
  // Undefined means that no answer was given. An emptied message is an empty array, which is
  // truthy, and is still written.
  if (!message) return;
  await outline.writes.add("setEditLaterMessage", async () => {
    // Looked up anew, since the note may have gone while the question was open.
    const zib = findZib(outline, zibId);
    if (zib) await writeLaterMessage(zib, message);
  });
}

export function askWhereToMove(outline: HierarchyEditorTreeController, node: EditorTreeNode): void {
  // The lookup is given the outline and not the node, so the focus has to be set first.
  outline.focus.focusOn(node);
  const lookup = new CommandLookup(outline);
  void usableAction("moveBullet", lookup)?.run(lookup);
}
